#include "toolpathstrategies/rotary/narrowgrooves.h"

#include <algorithm>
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

class WallFinder {
 public:
  WallFinder(const GrooveSettings& settings, double distance)
      : settings_(settings),
        distance_(distance),
        sine_(mathdef::FastSin(settings.coneAngle)),
        cosine_(mathdef::FastCos(settings.coneAngle)) {}

  // Nothing for triangles that don't cross the layer, or hardly rise from it.
  std::optional<Stops> Find(const Point (&corners)[3]) const {
    Place places[3];
    for (int i = 0; i < 3; ++i) places[i] = GetPlace(corners[i]);
    const auto [lowest, highest] = std::ranges::minmax(places, {}, &Place::distance);
    if (!(lowest.distance <= distance_ && distance_ < highest.distance)) return {};
    double low = 1e308, high = -1e308;  // where the layer cuts the triangle
    for (int i = 0; i < 3; ++i) {
      const Place &a = places[i], &b = places[(i + 1) % 3];
      if ((a.distance <= distance_) == (b.distance <= distance_)) continue;
      const double along =
          a.along + (b.along - a.along) * (distance_ - a.distance) / (b.distance - a.distance);
      low = std::min(low, along), high = std::max(high, along);
    }
    const std::optional<double> slope = GetSlope(corners);
    if (!slope) return {};
    const double top = *slope * (highest.distance - distance_);
    return Stops{high + GetReach(-*slope, top), low - GetReach(*slope, -top)};
  }

  double GetHeight(double along) const { return along * cosine_ - distance_ * sine_; }

 private:
  Place GetPlace(const Point& p) const {
    const double height = settings_.axis.GetPosition(p);
    const double radius = Distance(p, settings_.axis.base + settings_.axis.direction * height);
    return {height * cosine_ + radius * sine_, radius * cosine_ - height * sine_};
  }

  // The way along the layer for each unit of distance.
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

  // From a wall at the layer to the mill's axis. Walls lean back by so much for each unit of distance; those
  // that lean over the mill hold it off by their top.
  double GetReach(double leaningBack, double top) const {
    const double flat = settings_.flatRadius, corner = settings_.cornerRadius, offset = settings_.offset;
    if (leaningBack < 0) return flat + corner + offset + top;
    return flat + (corner + offset) * std::hypot(1, leaningBack) - corner * leaningBack;
  }

  const GrooveSettings& settings_;
  const double distance_, sine_, cosine_;
};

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
std::vector<Room> FindRooms(const cadcam::krTMesh<double>& mesh, const GrooveSettings& settings,
                            double distance) {
  const WallFinder finder(settings, distance);
  std::vector<double> lower, upper;  // the upper ones mirrored, so that the last of a row is the lowest
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const auto stops =
        finder.Find({mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)});
    if (!stops) continue;
    lower.push_back(stops->fromAbove);
    upper.push_back(-stops->fromBelow);
  }
  lower = JoinRows(std::move(lower), settings.tolerance);
  upper = JoinRows(std::move(upper), settings.tolerance);
  std::ranges::reverse(upper);
  for (double& stop : upper) stop = -stop;

  std::vector<Room> rooms;
  for (const double start : lower) {
    for (auto end = std::ranges::upper_bound(upper, start);
         end != upper.end() && *end <= start + settings.mostPlay; ++end)
      rooms.push_back({(start + *end) / 2, *end - start});
  }
  return rooms;
}

}  // namespace

std::vector<NarrowGroove> FindNarrowGrooves(const cadcam::krTMesh<double>& mesh,
                                            const GrooveSettings& settings, double distance) {
  std::vector<Room> rooms = FindRooms(mesh, settings, distance);
  // Above a hollow floor walls may stand that don't reach down to the layer. A round corner meets them as an
  // end mill would that is as wide as the corner is there.
  for (const double height : {0.5, 1.0}) {
    if (settings.cornerRadius == 0) break;
    GrooveSettings higher = settings;
    higher.flatRadius += settings.cornerRadius * std::sqrt(1 - (1 - height) * (1 - height));
    higher.cornerRadius = 0;
    const std::vector<Room> more = FindRooms(mesh, higher, distance + height * settings.cornerRadius);
    rooms.insert(rooms.end(), more.begin(), more.end());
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
  const WallFinder finder(settings, distance);
  std::vector<NarrowGroove> grooves;
  for (const auto& [middle, play] : narrowest)
    grooves.push_back({finder.GetHeight(middle - 0.25 * play), finder.GetHeight(middle + 0.25 * play), play});
  return grooves;
}

}  // namespace rotary
