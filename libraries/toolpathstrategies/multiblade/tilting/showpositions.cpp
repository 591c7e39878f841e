/*
 * Draws cuts, slices, blades and maps of free directions through the visualizer, whose current
 * group and colour are shared state: Begin sets both, and what is added afterwards goes there.
 * Areas and blades are passed down to ShowSlice, which spreads its drawings over subgroups. Maps
 * are cut into triangles by ForEachTriangle, either flat or bent onto a sphere. Functions that
 * draw return early when their stage isn't shown, before they collect points.
 */
#include "toolpathstrategies/multiblade/tilting/showpositions.h"

#include <cmath>
#include <optional>
#include <vector>

#include "engine/job/visualizer.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {
namespace {

using glimpse::Visualizer;
using mathdef::kDegToRad;
using mathdef::kPi;
using Point = krToolPosition::Point;
using Points = std::vector<Point>;

void AddLine(const Point& from, const Point& to) {
  Visualizer::AddPolyline(Points{from, to});
}

// Where the slice passes the blade's system point: the first two lie on the flank on which a
// counter-clockwise slice rises in t.
std::optional<Point> FindSystemPoint(const krBlade& blade, double t, size_t index) {
  // Kept from one cut to the next, so that a system point in the gap between two cuts is found on
  // the straight line across it.
  const krToolPosition* last = nullptr;
  for (const auto& slice : blade) {
    // For indices 0 and 1 a counter-clockwise slice has to rise and a clockwise one to fall; from
    // 2 on it is the other way round.
    const bool isFalling = slice->IsCounterClockwise() == (index >= 2);
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        const double from = last ? last->GetT() : 0, way = position->GetT() - from;
        // Steps without a change in t are left out, as the fraction would divide by zero.
        if (last && way != 0 && (way < 0) == isFalling) {
          const double fraction = (t - from) / way;
          const Point& start = last->GetSphereCenter();
          // The first step that contains t wins: with t = 0.5 between 0.4 and 0.6, the point lies
          // halfway between the two centres.
          if (fraction >= 0 && fraction <= 1) {
            return start + (position->GetSphereCenter() - start) * fraction;
          }
        }
        last = position.get();
      }
    }
  }
  return {};
}

// Calls draw(corner, corner, corner) for both halves of each rectangle, which are no larger than the step.
template <class Draw>
void ForEachTriangle(const collMap::krSweepPolySet& map, double step, const Draw& draw) {
  const auto& columns = map.GetColumns();
  // Each column reaches to the x of the next one, so the last only closes the one before it.
  for (size_t i = 0; i + 1 < columns.size(); ++i) {
    const double width = columns[i + 1].x - columns[i].x;
    // Rounded up, so that pieces never exceed the step: a width of 25 degrees with a step of 10
    // gives three strips of 8.3 degrees.
    const int across = static_cast<int>(std::ceil(width / step));
    // Boundaries come in pairs, the lower and the upper end of an interval. One without height
    // gets no pieces, so nothing is divided by zero in corner.
    for (size_t j = 0; j < columns[i].boundaries.size(); j += 2) {
      const double low = columns[i].boundaries[j], height = columns[i].boundaries[j + 1] - low;
      const int up = static_cast<int>(std::ceil(height / step));
      const auto corner = [&](int x, int y) {
        return krAnglePair(columns[i].x + width * x / across, low + height * y / up);
      };
      for (int x = 0; x < across; ++x) {
        for (int y = 0; y < up; ++y) {
          draw(corner(x, y), corner(x + 1, y), corner(x + 1, y + 1));
          draw(corner(x, y), corner(x + 1, y + 1), corner(x, y + 1));
        }
      }
    }
  }
}

}  // namespace

// Has to be called again before drawing whenever the group or the colour changes.
void krDebugGroup::Begin(float red, float green, float blue) const {
  Visualizer::SetGroupVisibilityOnce(krMultibladeDebugVisualizer::GetGroupFolder(stage) + name, isVisible);
  Visualizer::SetColour(red, green, blue);
}

void ShowCutPositions(const krDebugGroup& group, const krCut& cut) {
  if (!group.IsShown()) return;
  for (const auto& position : cut) {
    // The colour may change with each position, so the group is begun anew for each.
    if (position->isColliding) {
      group.Begin(0.2F, 0.3F, 0.7F);
    } else {
      group.Begin(0.3F, 0.8F, 0.3F);
    }
    const Point& center = position->GetSphereCenter();
    Visualizer::AddPoints({&center, 1});
    AddLine(center, center + position->GetToolDir());
  }
}

void ShowSlice(const krDebugGroup& group, const krSlice& slice) {
  if (!group.IsShown()) return;
  for (const auto& cut : slice) {
    Points centers;
    for (const auto& position : *cut) centers.push_back(position->GetSphereCenter());
    (group / "SphereCenter").Begin(0, 1, 0);
    Visualizer::AddPolyline(centers);
    for (const auto& position : *cut) {
      const Point& center = position->GetSphereCenter();
      (group / "BladePosValues").Begin(1, 1, 0);
      Visualizer::AddLabel(std::to_string(position->GetBladePosition()), center);
      // Without a contact only the label is drawn; the direction of the hub is left out as well.
      if (!position->referencePoint) continue;
      const Point& contact = *position->referencePoint;
      (group / "ContactPoint").Begin(0.5F, 1, 0.2F);
      AddLine(center, contact);
      if (position->referenceNormal) {
        (group / "ContactNormal").Begin(0, 0.7F, 0.8F);
        AddLine(contact, contact + *position->referenceNormal);
      }
      (group / "HubNormal").Begin(1, 0.2F, 0);
      AddLine(center, center + position->GetHubDir());
    }
  }
}

void ShowDirRoughingArea(const krDebugGroup& group, const krDirRoughingArea& area) {
  if (!group.IsShown()) return;
  // Each slice gets a subgroup named after its key in the area.
  for (const auto& [place, slice] : area) ShowSlice(group / std::to_string(place), *slice);
}

// Needs no check of its own, since ShowDirRoughingArea makes it for each direction. Slices with
// the same key in different areas share a group.
void ShowRoughingAreas(const krDebugGroup& group, const krRoughingAreas& areas) {
  for (const auto& area : areas) {
    if (area->first) ShowDirRoughingArea(group / "firstDir", *area->first);
    if (area->second) ShowDirRoughingArea(group / "secondDir", *area->second);
  }
}

void ShowBlades(const krDebugGroup& group, const krBlades& blades) {
  if (!group.IsShown()) return;
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) ShowSlice(group, *slice);
    for (size_t i = 0; i < blade->GetSysPtTVals().size(); ++i) {
      // The index chooses the flank, so it must be the value's place in the list. Values that no
      // slice passes are skipped.
      const auto point = FindSystemPoint(*blade, blade->GetSysPtTVals()[i], i);
      if (!point) continue;
      (group / "SystemPoints").Begin(1, 1, 1);
      Visualizer::AddPoints({&*point, 1});
      Visualizer::AddLabel(std::to_string(i), *point);
    }
  }
}

void ShowMap(const krDebugGroup& group, const collMap::krSweepPolySet& map) {
  if (!group.IsShown() || map.IsEmpty()) return;
  Points corners;
  // No map is wider than a full turn, so this step leaves each rectangle whole: flat ones need no
  // more than two triangles.
  ForEachTriangle(map, 2 * kPi, [&](const krAnglePair& a, const krAnglePair& b, const krAnglePair& c) {
    for (const krAnglePair& angles : {a, b, c}) corners.emplace_back(angles.x, angles.y, 0);
  });
  group.Begin(1, 1, 1);
  Visualizer::AddTriangles(corners);
}

void ShowMapOnSphere(const krDebugGroup& group, const collMap::krSweepPolySet& map,
                     const collMap::krVirtualRotator& frame, const Point& center) {
  // An empty map draws nothing at all, not even a ball that is red all over.
  if (!group.IsShown() || map.IsEmpty()) return;
  const auto show = [&](const collMap::krSweepPolySet& part) {
    Points corners;
    // Triangles are flat, so large ones would cut through the ball. An edge of 10 degrees dips by
    // 1 - cos(5°), about 0.4 % of the radius.
    ForEachTriangle(part, 10 * kDegToRad,
                    [&](const krAnglePair& a, const krAnglePair& b, const krAnglePair& c) {
                      for (const krAnglePair& angles : {a, b, c}) {
                        corners.push_back(center + DirectionFromAngles(frame, angles));
                      }
                    });
    Visualizer::AddTriangles(corners);
  };
  group.Begin(0, 1, 0);
  show(map);
  group.Begin(1, 0, 0);
  // The rectangle is given by half its sizes and its middle: azimuths from -pi to pi and polar
  // angles from 0 to pi, which is the whole sphere.
  show(Subtract(collMap::MakeRectangle(kPi, kPi / 2, {0, kPi / 2}), map));
}

}  // namespace RotConfSpace
