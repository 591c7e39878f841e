# The parameter classes are made whenever CMake runs, and a changed schema makes it run. Files that did not
# change keep their time, so only what uses a changed class is compiled again.
find_package(Python3 REQUIRED COMPONENTS Interpreter)
set(parameters ${CMAKE_CURRENT_LIST_DIR})
execute_process(COMMAND ${Python3_EXECUTABLE} -B ${parameters}/generate_parameters.py
  ${parameters}/parameters.schema ${CMAKE_BINARY_DIR}/generated COMMAND_ERROR_IS_FATAL ANY)
file(GLOB made ${CMAKE_BINARY_DIR}/generated/params/*.cpp)
list(APPEND KR_ROOM_SOURCES ${made})
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${parameters}/parameters.schema
  ${parameters}/parse_parameters.py ${parameters}/generate_parameters.py)
install(DIRECTORY ${CMAKE_BINARY_DIR}/generated/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/kr
  FILES_MATCHING PATTERN "*.h")
