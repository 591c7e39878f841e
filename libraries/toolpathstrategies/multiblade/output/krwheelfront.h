// The end of a wheel to which tools come along its axis, as a mill sees it that goes round that axis.
#pragma once

#include <optional>
#include <vector>

#include "engine/link/krtooloutline.h"
#include "engine/link/krturnedblank.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// Heights are measured towards the tools, at multiples of a step from the axis on.
struct krWheelFront {
  using Point = krContour::Point;  // radius and height in the part

  double up = 1;                        // the tools come from above; -1: from below
  double bladeTop = 0;                  // with what is to stay on the blades
  double bore = 0;                      // its radius: an arbor may stand there
  double innermost = 0, outermost = 0;  // between them the tool's axis passes
  double step = 0;
  std::vector<double> hub{};    // with what is to stay on it
  std::vector<double> floor{};  // of hub and blades: no lower the tools come here

  bool IsAboveFloor(const Point& place) const;
  // Or in its bore.
  bool IsInHub(const Point& place) const;
};

inline constexpr double kSteepestFront = 0.7;  // half a right angle

struct krWheelFrontOptions {
  double toolRadius = 0;
  double hubOffset = 0, bladeOffset = 0;
};

// Tools come to the wheel from there, if they come along its axis: 1 from above, -1 from below.
double GetFacing(const krContour& tips);

// Whether they do. Where the tips face outwards all along, a chuck may hold either end.
bool HasFront(const krContour& tips);

// The hub is given by what the tools see of it: radius and height towards them. It has no bore where its
// surfaces go on to the axis: grooves, rings, recesses and blind holes hold nothing. Holes that are deeper
// than half as wide are left to drills. Empty where the bar has no room for the tool beside the bore.
std::optional<krWheelFront> FindFront(const krContour& tips,
                                      const cadcam::kr2dPolyLine<double>& bladeSilhouette,
                                      const cadcam::kr2dPolyLine<double>& hubTop, const krTurnedBlank& blank,
                                      const krWheelFrontOptions& options);

// How low the tool's tip may stand at each radius. Its axis leans outwards by the angle.
std::vector<double> FindLowestTips(const krWheelFront& front, const krToolOutline& tool, double lean);

}  // namespace RotConfSpace
