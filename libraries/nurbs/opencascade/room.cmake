# Only this room sees Open CASCADE.
find_path(KR_OPENCASCADE_HEADERS Standard_Failure.hxx PATH_SUFFIXES opencascade REQUIRED)
set(${name}_HEADERS ${KR_OPENCASCADE_HEADERS})
