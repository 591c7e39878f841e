// A cut with the ways into the material and out of it.
#pragma once

#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {

struct ValuedPolyline {
  std::vector<Point> points{};
  double value = 1;  // the share of the feed rate
};

struct CutWithLeads {
  ValuedPolyline leadIn, cut, leadOut;  // without leads those are empty

  // A cut without points raises.
  void Validate() const {
    if (cut.points.empty()) {
      throw misc::krException(0, L"kr::Rotary::CutWithLeads::Validate: The cut cannot be empty");
    }
  }
};

// Between angle and length space.
inline CutWithLeads ScaleCutWithLeads(CutWithLeads cut, double factor) {
  cut.Validate();
  for (ValuedPolyline* part : {&cut.leadIn, &cut.cut, &cut.leadOut}) {
    for (Point& p : part->points) p.x *= factor;
  }
  return cut;
}

}  // namespace kr::Rotary
