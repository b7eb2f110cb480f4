# The stand-in for the outside camera SDK, laid out as that is: ORVO_TALVO_SDK_PATH names the folder talvo.
# Of the library it shares what reads settings and what draws pictures.
set(shared core/errors core/library core/log core/settings oslib/eventfd oslib/files oslib/udp)
foreach(name settings patterns places scene view)
  list(APPEND shared devicedriver/simulation/${name})
endforeach()
list(TRANSFORM shared REPLACE "(.+)" "src/\\1.cpp")
file(GLOB own CONFIGURE_DEPENDS sdk/*.cpp)

set(folder talvo/api/lib/x86_64)
add_library(orvo_talvo MODULE ${own} ${shared})
target_include_directories(orvo_talvo PRIVATE include src)
target_link_libraries(orvo_talvo PRIVATE Threads::Threads)
target_link_options(orvo_talvo PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/sdk/exports.map)
target_link_options(orvo_talvo PRIVATE -Wl,-z,nodelete) # what it keeps is never destroyed
if(NOT VEXO_SANITIZE)
  target_link_options(orvo_talvo PRIVATE -Wl,--no-undefined)
endif()
set_target_properties(orvo_talvo PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${folder})
install(TARGETS orvo_talvo DESTINATION ${CMAKE_INSTALL_LIBDIR}/${folder})
