# Installs the library, builds the README's program against it with find_package and with pkg-config, and compares
# what that prints with what the README says. An example that uses ZEPH is built and run in both ways too. Every
# installed header must also compile on its own, as C and as C++.
function(run)
    execute_process(COMMAND ${ARGN} OUTPUT_VARIABLE output COMMAND_ERROR_IS_FATAL ANY)
    set(output "${output}" PARENT_SCOPE)
endfunction()

function(expect_readme_output)
    run(${ARGN})
    if(NOT output STREQUAL expected)
        message(FATAL_ERROR "${ARGN} printed\n${output}instead of\n${expected}")
    endif()
endfunction()

set(work ${BUILD}/tests/package)
set(prefix ${work}/prefix)
set(zeph_program ${SOURCE}/examples/multigrid.c)
file(REMOVE_RECURSE ${work})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${prefix})

file(READ ${SOURCE}/README.md readme)
string(REGEX MATCH "```c\n([^`]*)```" _ "${readme}")
file(WRITE ${work}/first.c "${CMAKE_MATCH_1}")
string(REGEX MATCH "```text\n([^`]*)```" _ "${readme}")
set(expected "${CMAKE_MATCH_1}")

run(${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -B ${work}/build -G ${GENERATOR} -DCMAKE_PREFIX_PATH=${prefix}
    -DPROGRAM=${work}/first.c -DZEPH_PROGRAM=${zeph_program})
run(${CMAKE_COMMAND} --build ${work}/build)
expect_readme_output(${work}/build/first)
run(${work}/build/with_zeph)

set(ENV{PKG_CONFIG_PATH} ${prefix}/${LIBDIR}/pkgconfig)
run(pkg-config --cflags --libs veldris)
separate_arguments(flags UNIX_COMMAND "${output}")
set(strict -Wall -Wextra -pedantic -Werror)
run(${CC} -std=c99 ${strict} ${work}/first.c ${flags} -o ${work}/first)
run(${CC} -std=c99 ${strict} ${zeph_program} ${flags} -o ${work}/with_zeph)
set(ENV{LD_LIBRARY_PATH} ${prefix}/${LIBDIR})
expect_readme_output(${work}/first)
run(${work}/with_zeph)

file(GLOB_RECURSE headers ${prefix}/include/*.h)
run(${CC} -std=c11 ${strict} -fsyntax-only -I${prefix}/include -x c ${headers})
run(${CXX} -std=c++11 ${strict} -fsyntax-only -I${prefix}/include -x c++ ${headers})
