include(CMakePackageConfigHelpers)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/veldris)
install(TARGETS veldris EXPORT veldris)
install(DIRECTORY include/ TYPE INCLUDE)
install(EXPORT veldris NAMESPACE veldris:: FILE veldrisConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(veldrisConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/veldrisConfigVersion.cmake DESTINATION ${package_folder})

# The paths are relative to the file itself, so that it is right under whatever prefix it is installed.
file(RELATIVE_PATH include_from_pkgconfig ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/veldris.pc.in veldris.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/veldris.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
