# Only this room sees Open CASCADE.
find_path(KR_OPENCASCADE_HEADERS Standard_Failure.hxx PATH_SUFFIXES opencascade REQUIRED)
set(${name}_HEADERS ${KR_OPENCASCADE_HEADERS})
foreach(library TKSTEP TKSTEPBase TKIGES TKXSBase TKShHealing TKMesh TKTopAlgo TKBRep TKGeomAlgo TKGeomBase TKG3d TKG2d
    TKMath TKernel)
  string(REGEX REPLACE "^TK(STEP|IGES).*" "TKDE\\1" newer ${library})  # the readers' names since 7.8
  find_library(KR_${library} NAMES ${newer} ${library} NAMES_PER_DIR REQUIRED NO_CACHE)
  list(APPEND KR_DEPENDENCIES ${KR_${library}})
endforeach()
