#include "meshtools/sectiongrid.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>
#include <tuple>

#include "meshtools/cutmeshbyplanes.h"
#include "meshtools/orientmesh.h"

namespace meshtools {

// Joins the ends of lines over all planes, the nearest first. Each joint is a straight way in its plane that
// goes through planes of the other axes. There it adds a point, which is to be joined to both sides in turn:
// so all three directions close a hole in the same way.
//
// Tests every pair of ends in a plane.
class krSectionGrid::GapCloser {
 public:
  explicit GapCloser(krSectionGrid& grid)
      : grid_(grid),
        limit_(grid.options_.gapTolerance * grid.options_.gapTolerance),
        addedLimit_(std::max(limit_, 3 * grid.options_.distance * grid.options_.distance)) {}

  void Run() {
    for (int axis = 0; axis < 3; ++axis) {
      for (uint32_t plane = 0; plane < grid_.axes_[axis].sections.size(); ++plane) Queue(axis, plane);
    }
    while (!queue_.empty()) {
      const auto [distance, axis, plane, from, to] = *queue_.begin();
      queue_.erase(queue_.begin());
      Section& section = grid_.axes_[axis].sections[plane];
      Link(section, from, to);
      std::erase_if(grid_.axes_[axis].ends[plane], [&](uint32_t end) { return !section[end].IsEnd(); });
      Queue(axis, plane);
      AddToOtherAxes(axis, Point(section[from].point), Point(section[to].point));
    }
  }

 private:
  struct Gap {
    double distance;  // squared
    uint32_t from = kNone, to = kNone;
  };
  using Entry = std::tuple<double, int, uint32_t, uint32_t, uint32_t>;  // distance, axis, plane, both ends

  void Queue(int axis, uint32_t plane) {
    const Gap gap = FindNearest(axis, plane);
    if (gap.from != kNone) queue_.emplace(gap.distance, axis, plane, gap.from, gap.to);
  }

  Gap FindNearest(int axis, uint32_t plane) const {
    const Section& section = grid_.axes_[axis].sections[plane];
    const std::vector<uint32_t>& ends = grid_.axes_[axis].ends[plane];
    const size_t cutCount = grid_.axes_[axis].cutCounts[plane];
    const bool keepDirection = grid_.options_.keepDirection;
    // Splinters at the rim of a hole aren't closed to rings of their own.
    const double flat = 0.1 * grid_.options_.distance;
    Gap nearest{addedLimit_};
    for (const uint32_t from : ends) {
      if (keepDirection && section[from].next != kNone && !CanTurn(section, from, cutCount)) continue;
      for (const uint32_t to : ends) {
        if (from == to) continue;
        if (keepDirection && section[to].previous != kNone && !CanTurn(section, to, cutCount)) continue;
        const double distance = SquaredDistance(section[from].point, section[to].point);
        if (distance >= nearest.distance) continue;
        if (distance >= limit_ && from < cutCount && to < cutCount) continue;
        // A line without a point of the mesh lies in a hole: its ends belong to what is around.
        const auto isAdded = [&](uint32_t point) { return point >= cutCount; };
        if (!IsStraightLine(section, from, to, flat) && !LeadsTo(section, from, to, isAdded))
          nearest = {distance, from, to};
      }
    }
    return nearest;
  }

  // A line gets its direction from the mesh: one without a point of it may run either way.
  static bool CanTurn(const Section& section, uint32_t end, size_t cutCount) {
    uint32_t cameFrom = kNone, at = end;
    while (at != kNone && at >= cutCount) {
      const uint32_t next = section[at].GetNextFrom(cameFrom);
      cameFrom = at;
      at = next;
    }
    return at == kNone;
  }

  static void Turn(Section& section, uint32_t end) {
    uint32_t cameFrom = kNone;
    for (uint32_t at = end; at != kNone;) {
      const uint32_t next = section[at].GetNextFrom(cameFrom);
      std::swap(section[at].previous, section[at].next);
      cameFrom = at;
      at = next;
    }
  }

  void Link(Section& section, uint32_t from, uint32_t to) const {
    const auto addNeighbour = [&](uint32_t point, uint32_t neighbour) {
      krLinkedPoint& linked = section[point];
      (linked.previous == kNone ? linked.previous : linked.next) = neighbour;
    };
    if (grid_.options_.keepDirection) {
      if (section[from].next != kNone) Turn(section, from);
      if (section[to].previous != kNone) Turn(section, to);
      section[from].next = to;
      section[to].previous = from;
    } else {
      addNeighbour(from, to);
      addNeighbour(to, from);
    }
  }

  void AddToOtherAxes(int axis, const Point& a, const Point& b) {
    constexpr double kBeside = 1e-6;  // ends that lie in a plane are no way through it
    for (int other = 0; other < 3; ++other) {
      if (other == axis) continue;
      const Point &low = a[other] < b[other] ? a : b, &high = a[other] < b[other] ? b : a;
      const uint32_t end = grid_.FindSlab(other, high[other] - kBeside);
      for (uint32_t plane = grid_.FindSlab(other, low[other] + kBeside); plane < end; ++plane) {
        const double part = (grid_.GetPlace(other, plane) - low[other]) / (high[other] - low[other]);
        Section& section = grid_.axes_[other].sections[plane];
        grid_.axes_[other].ends[plane].push_back(static_cast<uint32_t>(section.size()));
        section.push_back({low + (high - low) * part});
        std::erase_if(queue_, [&](const Entry& entry) {
          return std::get<1>(entry) == other && std::get<2>(entry) == plane;
        });
        Queue(other, plane);
      }
    }
  }

  krSectionGrid& grid_;
  const double limit_, addedLimit_;  // squared; the larger one for points that were added
  std::set<Entry> queue_;            // one for each plane at most
};

krSectionGrid::krSectionGrid(cadcam::krTMesh<double> mesh, const krRebuildOptions& options)
    : options_(options) {
  const double distance = options.distance;
  if (!(distance > 0)) throw misc::krException(0, L"The distance of the planes must be positive");
  mesh = MendMesh(std::move(mesh));
  if (std::as_const(mesh).GetTriangles().empty()) return;
  const cadcam::kr3dBoundingBox<double> box = mesh.GetBoundingBox();
  // Parts have whole measures and faces at 45 degrees. From round starts these would go exactly through lines
  // in which planes cross, and rounding would tell the sections of both planes different things.
  const double starts[] = {std::numbers::sqrt2, std::numbers::phi, std::numbers::sqrt3};
  for (int axis = 0; axis < 3; ++axis) {
    Point start, normal;
    start[axis] = axes_[axis].start = box.min[axis] - starts[axis] * distance;
    normal[axis] = 1;
    const double count = std::ceil((box.max[axis] - box.min[axis]) / distance) + 4;
    if (!(count <= 100'000)) throw misc::krException(0, L"The distance of the planes is too small");
    CutMeshByPlanes(mesh, normal, start, distance, static_cast<uint32_t>(count),
                    [&](uint32_t, Section& section) {
                      std::vector<uint32_t>& ends = axes_[axis].ends.emplace_back();
                      for (uint32_t i = 0; i < section.size(); ++i) {
                        if (section[i].IsEnd()) ends.push_back(i);
                      }
                      axes_[axis].cutCounts.push_back(section.size());
                      axes_[axis].sections.push_back(std::move(section));
                    });
  }
  GapCloser(*this).Run();
}

uint32_t krSectionGrid::FindSlab(int axis, double coordinate) const {
  const double slab = std::ceil((coordinate - axes_[axis].start) / options_.distance);
  return static_cast<uint32_t>(std::clamp<double>(slab, 0, static_cast<double>(axes_[axis].sections.size())));
}

}  // namespace meshtools
