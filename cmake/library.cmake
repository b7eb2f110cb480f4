# The shared library itself: what it exports, and how an application finds it after installation.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

# Each vx_ function has a twin with the prefix vxs_, which is only a second symbol for it. The functions in this list
# have no such twin; some, as vx_IpConfig, have a vxs_ function with code of its own.
set(without_twin AccessAdapterCfg AccessAdapterCfgByMAC AccessDeviceCfg CalibrateFPN Callback ComportWrite
    FetchRegistryValues FetchTCPIP_Setup Func GetDebugOutMask GetDeviceID IpConfig IsCCDSensor
    RetrievePixelsizeFromColormode_B RetrievePixelsizeFromColormode_b SPIExchangeBuffer SPIExchangeByte
    SetCameraID_Eth SetComportConfig SetDHCP_Status SetDebugOutMask)
file(STRINGS include/vexo.h declarations REGEX "^VX_API int vx_")
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS include/vexo.h)
set(twins "")
foreach(declaration IN LISTS declarations)
  string(REGEX MATCH "vx_([A-Za-z_0-9]+)" _ "${declaration}")
  if(NOT CMAKE_MATCH_1 IN_LIST without_twin)
    string(APPEND twins "--defsym=vxs_${CMAKE_MATCH_1}=vx_${CMAKE_MATCH_1}\n")
  endif()
endforeach()
file(CONFIGURE OUTPUT twins.txt CONTENT "${twins}" @ONLY)

add_library(vexo SHARED)
target_link_libraries(vexo PRIVATE vexo_objects)
target_include_directories(vexo INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>
                                          $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
# Its threads may outlive a dlclose, so it stays loaded.
target_link_options(vexo PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map -Wl,-z,nodelete
                                 -Wl,@${PROJECT_BINARY_DIR}/twins.txt)
set_target_properties(vexo PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR}
                                      LINK_DEPENDS "${PROJECT_SOURCE_DIR}/cmake/exports.map;${PROJECT_BINARY_DIR}/twins.txt")

install(TARGETS vexo EXPORT vexo)
install(FILES include/vexo.h TYPE INCLUDE)
install(EXPORT vexo NAMESPACE vexo:: FILE vexo-config.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/vexo)
write_basic_package_version_file(vexo-config-version.cmake COMPATIBILITY SameMajorVersion)
# Relative, so that the installed folder can be anywhere.
file(RELATIVE_PATH from_pkgconfig_to_prefix /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/vexo.pc.in vexo.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/vexo-config-version.cmake DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/vexo)
install(FILES ${PROJECT_BINARY_DIR}/vexo.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
