// The grammar of ASCII STL text as a state machine over bytes.
#pragma once

#include "misc/streams/krfsmspecification.h"

namespace cadcam {

enum class krSTLAction : uint8_t {
  BeginNumber,
  EndNumber,
  SetX,
  SetY,
  SetZ,
  SetNormal,
  SetFirstPoint,
  SetSecondPoint,
  SetThirdPoint,
  OutputTriangle  // at the end of a loop, before the facet's own end
};

struct krSTLGrammar {
  misc::krFSMSpecification machine;
  misc::krFSMSpecification::State complete;    // after a solid, and after a comment outside of solids
  misc::krFSMSpecification::State afterFacet;  // after the line that ends a facet

  static const krSTLGrammar& Get();
};

}  // namespace cadcam
