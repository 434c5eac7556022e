find_package(OpenMP REQUIRED COMPONENTS CXX)

# Makes the target deps::<name> from a library and, if one is given, its header.
function(veldris_dependency name library)
    cmake_parse_arguments(PARSE_ARGV 2 arg "" "HEADER;SUFFIX" "")
    string(TOUPPER ${name} upper)
    find_library(VELDRIS_${upper}_LIBRARY ${library} PATH_SUFFIXES ${arg_SUFFIX} REQUIRED)
    add_library(deps::${name} SHARED IMPORTED)
    set_target_properties(deps::${name} PROPERTIES IMPORTED_LOCATION ${VELDRIS_${upper}_LIBRARY})
    if(arg_HEADER)
        find_path(VELDRIS_${upper}_INCLUDE ${arg_HEADER} PATH_SUFFIXES ${arg_SUFFIX} REQUIRED)
        target_include_directories(deps::${name} INTERFACE ${VELDRIS_${upper}_INCLUDE})
    endif()
endfunction()

# OpenBLAS in its OpenMP variant, whichever variant the system prefers: the serial one returns wrong products when
# several threads call it, the pthread one is many times slower under OpenMP callers.
veldris_dependency(blas openblas SUFFIX openblas-openmp)
veldris_dependency(metis metis HEADER metis.h)
veldris_dependency(amd amd HEADER amd.h SUFFIX suitesparse)
