# The stand-ins for the outside camera SDK and its image-processing library, laid out as these are:
# ORVO_TALVO_SDK_PATH names the folder talvo.
function(add_standin name folder)
  add_library(${name} MODULE ${ARGN})
  target_include_directories(${name} PRIVATE include src)
  target_link_libraries(${name} PRIVATE Threads::Threads)
  target_link_options(${name} PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/sdk/exports.map)
  target_link_options(${name} PRIVATE -Wl,-z,nodelete) # what it keeps is never destroyed
  if(NOT VEXO_SANITIZE)
    target_link_options(${name} PRIVATE -Wl,--no-undefined)
  endif()
  set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${folder})
  install(TARGETS ${name} DESTINATION ${CMAKE_INSTALL_LIBDIR}/${folder})
endfunction()

# The stand-in for the SDK shares sources with the library: those that read settings, and those that draw pictures. The
# one for the image-processing library shares none.
set(shared core/errors core/insidecall core/library core/log core/settings oslib/eventfd oslib/files oslib/thread
  oslib/udp oslib/user devicedriver/boards)
foreach(name settings patterns places scene view)
  list(APPEND shared devicedriver/simulation/${name})
endforeach()
list(TRANSFORM shared REPLACE "(.+)" "src/\\1.cpp")
file(GLOB own CONFIGURE_DEPENDS sdk/*.cpp)

add_standin(orvo_talvo talvo/api/lib/x86_64 ${own} ${shared})
add_standin(orvo_talvo_ipl talvo/ipl/lib/x86_64 sdk/ipl/entries.cpp)
add_dependencies(orvo_talvo orvo_talvo_ipl) # building the first builds both
