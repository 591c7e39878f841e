#include "toolpathstrategies/rotary/narrowgrooves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "mathdef/krangles.h"

namespace rotary {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Seen along the layer: a place on it, and the distance of a layer.
struct Place {
  double along, distance;
};

// How far a mill on the layer comes towards a wall from either side.
struct Stops {
  double fromAbove, fromBelow;
};

// A triangle's corners and, between them, where its sides come nearest to the axis: walls across a shaft may
// have all their corners on its rim.
struct Wall {
  std::array<Place, 6> outline;
  double slope;  // the way along the layer for each unit of distance
};

class WallFinder {
 public:
  explicit WallFinder(const GrooveSettings& settings)
      : settings_(settings),
        sine_(mathdef::FastSin(settings.coneAngle)),
        cosine_(mathdef::FastCos(settings.coneAngle)) {}

  // Those that cross any layer between the two distances, without such that hardly rise from it.
  std::vector<Wall> Find(const cadcam::krTMesh<double>& mesh, double from, double to) const {
    std::vector<Wall> walls;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      const Point corners[]{mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                            mesh.GetTrianglePoint(i, 2)};
      Wall wall;
      for (size_t k = 0; k < 3; ++k) wall.outline[2 * k] = GetPlace(corners[k]);
      const auto isBelow = [=](const Place& place) { return place.distance <= from; };
      if (isBelow(wall.outline[0]) && isBelow(wall.outline[2]) && isBelow(wall.outline[4])) continue;
      for (size_t k = 0; k < 3; ++k)
        wall.outline[2 * k + 1] = GetPlace(GetNearestToAxis(corners[k], corners[(k + 1) % 3]));
      if (std::ranges::min(wall.outline, {}, &Place::distance).distance > to) continue;
      const std::optional<double> slope = GetSlope(corners);
      if (!slope) continue;
      wall.slope = *slope;
      walls.push_back(wall);
    }
    return walls;
  }

  double GetHeight(double along, double distance) const { return along * cosine_ - distance * sine_; }

 private:
  Place GetPlace(const Point& p) const {
    const double height = settings_.axis.GetPosition(p);
    const double radius = Distance(p, settings_.axis.base + settings_.axis.direction * height);
    return {height * cosine_ + radius * sine_, radius * cosine_ - height * sine_};
  }

  Point GetNearestToAxis(const Point& from, const Point& to) const {
    const Point &axis = settings_.axis.direction, way = to - from, fromBase = from - settings_.axis.base;
    const Point across = way - axis * way.Dot(axis);
    const double length = across.SquaredLength();
    return length > 0 ? from + way * std::clamp(-fromBase.Dot(across) / length, 0.0, 1.0) : from;
  }

  std::optional<double> GetSlope(const Point (&corners)[3]) const {
    constexpr double kFlattest = 10;
    const Point &axis = settings_.axis.direction,
                normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
    const Point fromBase = (corners[0] + corners[1] + corners[2]) * (1.0 / 3) - settings_.axis.base;
    const Point outwards = fromBase - axis * fromBase.Dot(axis);
    const double radius = outwards.Length();
    const double axial = normal.Dot(axis), radial = radius > 0 ? normal.Dot(outwards) / radius : 0;
    const double along = axial * cosine_ + radial * sine_, up = radial * cosine_ - axial * sine_;
    if (!(std::abs(up) < kFlattest * std::abs(along))) return {};
    return -up / along;
  }

  const GrooveSettings& settings_;
  const double sine_, cosine_;
};

// How far a mill on a layer comes towards a wall from either side. Nothing if the layer doesn't cut the wall.
std::optional<Stops> FindStops(const Wall& wall, const GrooveSettings& settings, double distance) {
  double low = 1e308, high = -1e308, top = -1e308;  // where the layer cuts the wall, and its highest place
  for (size_t i = 0; i < wall.outline.size(); ++i) {
    const Place &a = wall.outline[i], &b = wall.outline[(i + 1) % wall.outline.size()];
    top = std::max(top, a.distance);
    if ((a.distance <= distance) == (b.distance <= distance)) continue;
    const double along = a.along + (b.along - a.along) * (distance - a.distance) / (b.distance - a.distance);
    low = std::min(low, along), high = std::max(high, along);
  }
  if (low > high) return {};
  // From a wall at the layer to the mill's axis. Walls lean back by so much for each unit of distance; those
  // that lean over the mill hold it off by their top.
  const double flat = settings.flatRadius, corner = settings.cornerRadius, offset = settings.offset;
  const auto getReach = [=](double leaningBack) {
    if (leaningBack < 0) return flat + corner + offset - leaningBack * (top - distance);
    return flat + (corner + offset) * std::hypot(1, leaningBack) - corner * leaningBack;
  };
  return Stops{high + getReach(-wall.slope), low - getReach(wall.slope)};
}

// Facets of one wall stop the mill at almost the same place: the last of each row that has no gap counts.
std::vector<double> JoinRows(std::vector<double> stops, double tolerance) {
  std::ranges::sort(stops);
  std::vector<double> joined;
  for (const double stop : stops) {
    if (!joined.empty() && stop - joined.back() <= tolerance) {
      joined.back() = stop;
    } else {
      joined.push_back(stop);
    }
  }
  return joined;
}

struct Room {
  double middle, play;
};

// Between walls that the layer cuts.
void AddRooms(const std::vector<Wall>& walls, const GrooveSettings& settings, double distance,
              std::vector<Room>& rooms) {
  std::vector<double> lower, upper;  // the upper ones mirrored, so that the last of a row is the lowest
  for (const Wall& wall : walls) {
    const std::optional<Stops> stops = FindStops(wall, settings, distance);
    if (!stops) continue;
    lower.push_back(stops->fromAbove);
    upper.push_back(-stops->fromBelow);
  }
  lower = JoinRows(std::move(lower), settings.tolerance);
  upper = JoinRows(std::move(upper), settings.tolerance);
  std::ranges::reverse(upper);
  for (double& stop : upper) stop = -stop;
  for (const double start : lower) {
    for (auto end = std::ranges::upper_bound(upper, start);
         end != upper.end() && *end <= start + settings.mostPlay; ++end)
      rooms.push_back({(start + *end) / 2, *end - start});
  }
}

}  // namespace

std::vector<NarrowGroove> FindNarrowGrooves(const cadcam::krTMesh<double>& mesh,
                                            const GrooveSettings& settings, double distance) {
  const double corner = settings.cornerRadius;
  const WallFinder finder(settings);
  const std::vector<Wall> walls = finder.Find(mesh, distance, distance + corner);
  std::vector<Room> rooms;
  AddRooms(walls, settings, distance, rooms);
  // Above a hollow floor walls may stand that don't reach down to the layer. A round corner meets them as an
  // end mill would that is as wide as the corner is there.
  for (const double height : {0.5, 1.0}) {
    if (corner == 0) break;
    GrooveSettings higher = settings;
    higher.flatRadius += corner * std::sqrt(1 - (1 - height) * (1 - height));
    higher.cornerRadius = 0;
    AddRooms(walls, higher, distance + height * corner, rooms);
  }
  std::ranges::sort(rooms, {}, [](const Room& room) { return std::pair(room.middle, room.play); });
  std::vector<Room> narrowest;
  for (const Room& room : rooms) {
    if (narrowest.empty() || room.middle - narrowest.back().middle >= settings.mostPlay / 8) {
      narrowest.push_back(room);
    } else if (room.play < narrowest.back().play) {
      narrowest.back() = room;
    }
  }
  std::vector<NarrowGroove> grooves;
  for (const auto& [middle, play] : narrowest)
    grooves.push_back({finder.GetHeight(middle - 0.25 * play, distance),
                       finder.GetHeight(middle + 0.25 * play, distance), play});
  return grooves;
}

}  // namespace rotary
