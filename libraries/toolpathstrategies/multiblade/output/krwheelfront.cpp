/*
 * Turns the end of a wheel that faces the tools into heights, one per step of radius, and derives
 * from them how low a tool may stand. FindFront samples the hub, settles its bore, fills deep
 * holes, thickens what is left and only then lays the blades over it as the floor. FindLowestTips
 * sets the lower side of a leaning tool onto that floor. Cells without a surface hold kNowhere, so
 * low that a maximum with a real height drops it.
 */
#include "toolpathstrategies/multiblade/output/krwheelfront.h"

#include <algorithm>
#include <cmath>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point2d = krContour::Point;  // radius and height
using Heights = std::vector<double>;

constexpr double kNowhere = -1e308;

// How high an outline reaches up to a step beside each radius: no wall stands between two of them.
Heights FindTops(const cadcam::kr2dPolyLine<double>& outline, double up, double step, size_t count) {
  Heights tops(count, kNowhere);
  const auto& points = outline.GetPoints();
  for (size_t k = 1; k < points.size(); ++k) {
    const auto [a, b] =
        std::minmax(points[k - 1], points[k], [](const Point2d& p, const Point2d& q) { return p.x < q.x; });
    const auto getHeight = [&, a = a, b = b](double radius) {
      return up * (b.x > a.x ? std::lerp(a.y, b.y, std::clamp((radius - a.x) / (b.x - a.x), 0.0, 1.0)) : a.y);
    };
    // The first cell whose window reaches the segment. With a step of 0.5, one from radius 1.2 to
    // 2.0 touches cells 2 to 5, at radii 1.0 to 2.5.
    const auto first = static_cast<size_t>(std::max(0.0, std::ceil(a.x / step) - 1));
    for (size_t i = first; i < count && (static_cast<double>(i) - 1) * step <= b.x; ++i) {
      const double radius = static_cast<double>(i) * step;
      // A straight segment is highest at an end of the window, so two heights will do; getHeight
      // clamps them to the segment.
      tops[i] = std::max({tops[i], getHeight(radius - step), getHeight(radius + step)});
      // For an upright segment getHeight knows a's height only.
      if (a.x == b.x) tops[i] = std::max(tops[i], up * b.y);
    }
  }
  return tops;
}

// Of the hub, with the counterbore round it. Where its surfaces end a little beside the axis they close.
double FindBore(Heights& tops, double step) {
  constexpr double kNoBore = 0.03;      // of the profile's length
  constexpr double kCounterbore = 2.5;  // times as wide as the bore at most
  constexpr double kWall = 1.5;         // chamfers are none
  size_t edge = 0;
  while (tops[edge] == kNowhere) ++edge;
  if (edge == 0) return 0;
  double length = 0;
  for (size_t i = edge + 1; i < tops.size(); ++i) length += std::hypot(step, tops[i] - tops[i - 1]);
  // FindTops lets a surface begin up to a step too far inwards, so one step is added to reach its
  // true edge.
  const double radius = static_cast<double>(edge + 1) * step;
  if (radius < kNoBore * length) {
    // The closed cells hold real heights from here on, which FillDeepHoles relies on.
    std::fill(tops.begin(), tops.begin() + static_cast<std::ptrdiff_t>(edge), tops[edge]);
    return 0;
  }
  double bore = radius;
  for (size_t i = edge + 1; i < tops.size() && static_cast<double>(i) * step < kCounterbore * radius; ++i) {
    // A chamfer of 45 degrees rises by one step per cell and passes; a wall rises by more than
    // 1.5.
    if (tops[i] - tops[i - 1] <= kWall * step) continue;
    // A ring falls off again behind its wall.
    const auto wall = tops.begin() + static_cast<std::ptrdiff_t>(i);
    // What is behind the wall must stay high for as many cells as the bore has. With edge 10, a
    // wall at cell 18 counts if cells 18 to 27 all stand more than a step above cell 17.
    const auto width = std::min(static_cast<std::ptrdiff_t>(edge), tops.end() - wall);
    if (*std::min_element(wall, wall + width) > tops[i - 1] + step) bore = static_cast<double>(i + 1) * step;
  }
  return bore;
}

void FillDeepHoles(Heights& tops, double step) {
  double lowest = 1e308;
  for (size_t i = 0; i < tops.size(); ++i) {
    // The cell's radius is half the hole's width. With a step of 1, heights 0, 0, 0, 5 are filled
    // up to 5, as 5 exceeds 3; with 2 at the end they stay.
    if (tops[i] - lowest > static_cast<double>(i) * step) {
      for (size_t k = 0; k < i; ++k) tops[k] = std::max(tops[k], tops[i]);
      lowest = tops[i];
    }
    lowest = std::min(lowest, tops[i]);
  }
}

// So far away from all that stands.
Heights Thicken(const Heights& tops, double step, double distance) {
  if (distance <= 0) return tops;
  Heights thick(tops.size(), kNowhere);
  const auto reach = static_cast<std::ptrdiff_t>(distance / step), count = std::ssize(tops);
  for (std::ptrdiff_t i = 0; i < count; ++i) {
    for (std::ptrdiff_t k = -reach; k <= reach; ++k) {
      // Cells left of the axis mirror those on the right, as the profile is revolved.
      const size_t other = std::abs(i + k);
      const double aside = static_cast<double>(k) * step;
      if (other < tops.size())
        thick[i] = std::max(thick[i], tops[other] + std::sqrt(distance * distance - aside * aside));
    }
  }
  return thick;
}

}  // namespace

bool krWheelFront::IsAboveFloor(const Point2d& place) const {
  const auto i = static_cast<size_t>(std::lround(place.x / step));
  return place.x >= bore && i < floor.size() && place.y * up > floor[i];
}

bool krWheelFront::IsInHub(const Point2d& place) const {
  const auto i = static_cast<size_t>(std::lround(place.x / step));
  return place.x < bore || (i < hub.size() && place.y * up <= hub[i]);
}

double GetFacing(const krContour& tips) {
  // Equal radii count as facing down.
  return tips.GetElements().back().x < tips.GetElements().front().x ? 1 : -1;
}

bool HasFront(const krContour& tips) {
  const double up = GetFacing(tips);
  return std::ranges::any_of(tips.GetElements(), [up](const krContourElement& element) {
    return element.GetUnitNormal().y * up > kSteepestFront;
  });
}

std::optional<krWheelFront> FindFront(const krContour& tips,
                                      const cadcam::kr2dPolyLine<double>& bladeSilhouette,
                                      const cadcam::kr2dPolyLine<double>& hubTop, const krTurnedBlank& blank,
                                      const krWheelFrontOptions& options) {
  if (!HasFront(tips)) return {};
  krWheelFront front{.up = GetFacing(tips), .bladeTop = kNowhere};
  for (const Point2d& p : bladeSilhouette.GetPoints())
    front.bladeTop = std::max(front.bladeTop, p.y * front.up + options.bladeOffset);
  for (const Point2d& p : blank.outline.GetPoints()) front.outermost = std::max(front.outermost, p.x);

  constexpr double kFineness = 1.0 / 64;  // of the tool's radius
  constexpr double kMostSteps = 20000;
  // A tool radius of 8 and a blank of 200 give a step of 0.125. The second term keeps huge blanks
  // to about 20000 cells.
  front.step = std::max(kFineness * options.toolRadius, front.outermost / kMostSteps);
  const size_t count = 2 + static_cast<size_t>(front.outermost / front.step);
  // The hub's heights are already measured towards the tools, so they aren't turned by front.up as
  // those of the blades are.
  Heights tops = FindTops(hubTop, 1, front.step, count);
  while (!tops.empty() && tops.back() == kNowhere) tops.pop_back();
  if (tops.empty()) return {};
  for (size_t i = 1; i < tops.size(); ++i) {
    // Empty cells next to the axis stay empty, since nothing lies further in: by them FindBore
    // knows a hole.
    if (tops[i] == kNowhere) tops[i] = tops[i - 1];  // between two surfaces
  }
  front.bore = FindBore(tops, front.step);
  // Beside a bore of 20 a tool of radius 8 keeps its axis at 28 or more; without a bore it may
  // come in to 2.
  front.innermost = front.bore > 0 ? front.bore + options.toolRadius : options.toolRadius / 4;
  if (front.innermost >= front.outermost) return {};
  // Only without a bore: its empty cells would pass for an endlessly deep hole and be filled.
  if (front.bore == 0) FillDeepHoles(tops, front.step);
  // Comes after FindBore, as thickening spreads the hub into the bore and would make it look
  // narrower.
  front.hub = Thicken(tops, front.step, options.hubOffset);

  // Cuts in the channels take what is below the blades' top. They may lie a little aside.
  const double offEdges = 0.2 * options.toolRadius + options.bladeOffset;
  const Heights blades = FindTops(bladeSilhouette, front.up, front.step, count);
  const auto aside = static_cast<size_t>(offEdges / front.step);
  front.floor = front.hub;
  // Blades and blank may reach further out than the hub, whose own list keeps its length.
  front.floor.resize(count, kNowhere);
  double top = kNowhere;
  // The top never falls again on the way outwards, so the floor stays at least as high as the
  // highest blade further in. It looks ahead by aside cells: with tool radius 10, blade offset 0.5
  // and step 0.15625, by 16.
  for (size_t i = 0, seen = 0; i < count; ++i) {
    while (seen < std::min(count, i + aside + 1)) top = std::max(top, blades[seen++]);
    if (top != kNowhere) front.floor[i] = std::max(front.floor[i], top + options.bladeOffset);
  }
  return front;
}

std::vector<double> FindLowestTips(const krWheelFront& front, const krToolOutline& tool, double lean) {
  // The tool's lower side, from left to right of its tip.
  const double sine = std::sin(lean), cosine = std::cos(lean), length = tool.GetLength();
  // Holds for a lean from zero up to a right angle; the extra cell takes up rounding.
  const auto reach = static_cast<std::ptrdiff_t>(
      std::ceil((tool.GetWidestRadius(length) * cosine + length * sine) / front.step) + 1);
  Heights side(2 * reach + 1, 1e308);
  for (double height = 0, below = 0; height <= length; below = height, height += front.step) {
    const auto wide = static_cast<std::ptrdiff_t>(tool.GetRadius(height) / front.step);
    for (std::ptrdiff_t k = -wide; k <= wide; ++k) {
      const double aside = static_cast<double>(k) * front.step;
      // Each slice is entered at the height of the one before, so a widening tool is taken as
      // slightly too low rather than too high.
      double& lowest = side[reach + std::lround((below * sine + aside * cosine) / front.step)];
      lowest = std::min(lowest, below * cosine - aside * sine);
    }
  }
  const std::ptrdiff_t count = std::ssize(front.floor);
  std::vector<double> tips(front.floor.size(), kNowhere);
  // Each task writes its own tip only and just reads floor and side, so they need no lock.
  misc::krParallelForEach({}, tips, [&](double& tip, size_t i) {
    for (std::ptrdiff_t k = -reach; k <= reach; ++k) {
      const std::ptrdiff_t other = std::abs(static_cast<std::ptrdiff_t>(i) + k);
      if (other < count && static_cast<double>(other) * front.step >= front.bore)
        tip = std::max(tip, front.floor[other] - side[reach + k]);
    }
  });
  return tips;
}

}  // namespace RotConfSpace
