# Only this room sees Open CASCADE.
find_path(KR_OPENCASCADE_HEADERS Standard_Failure.hxx PATH_SUFFIXES opencascade REQUIRED)
set_source_files_properties(
  ${KR_ROOM_SOURCES} ${CMAKE_SOURCE_DIR}/${room}/tests/convertshape_test.cpp PROPERTIES COMPILE_OPTIONS "-isystem;${KR_OPENCASCADE_HEADERS}")
