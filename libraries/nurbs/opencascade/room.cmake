# Only this room sees Open CASCADE.
find_path(KR_OPENCASCADE_HEADERS Standard_Failure.hxx PATH_SUFFIXES opencascade REQUIRED)
set(tests ${CMAKE_SOURCE_DIR}/${room}/tests)
set_source_files_properties(
  ${KR_ROOM_SOURCES} ${tests}/cadmodel_test.cpp ${tests}/convertshape_test.cpp
  PROPERTIES COMPILE_OPTIONS "-isystem;${KR_OPENCASCADE_HEADERS}")
