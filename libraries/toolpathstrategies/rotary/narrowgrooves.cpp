#include "toolpathstrategies/rotary/narrowgrooves.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"

namespace rotary {
namespace {

using Point = cadcam::krTPoint3d<double>;

// Seen along the layer: a place on it, and the distance of a layer.
struct Place {
  double along, distance;
};

// Along the layer.
struct Room {
  double from, to;

  double GetPlay() const { return to - from; }
  double GetMiddle() const { return (from + to) / 2; }
};

// The end of a mill whose tip is on a layer.
class MillEnd {
 public:
  // Facets of hollow floors stand in the way of round corners by up to the tolerance.
  MillEnd(const GrooveSettings& settings, double distance)
      : flat_(settings.flatRadius),
        radius_(settings.cornerRadius + settings.offset -
                (settings.cornerRadius > 0 ? settings.tolerance : 0)),
        center_(distance + settings.cornerRadius),
        lowest_(center_ - std::max(0.0, radius_)) {}

  // Adds where its axis can't be because of a line on the part.
  void AddBlocked(Place a, Place b, Room& blocked) const {
    if (a.distance > b.distance) std::swap(a, b);
    if (b.distance <= lowest_) return;
    const double rise = b.distance - a.distance, slope = rise > 0 ? (b.along - a.along) / rise : 0;
    if (a.distance < lowest_) a = {a.along + slope * (lowest_ - a.distance), lowest_};
    Add(a, blocked);
    Add(b, blocked);
    // Where the line touches the round corner.
    const double height = center_ - radius_ * std::abs(slope) / std::hypot(1, slope);
    if (a.distance < height && height < b.distance)
      Add({a.along + slope * (height - a.distance), height}, blocked);
  }

 private:
  void Add(const Place& place, Room& blocked) const {
    const double below = std::max(0.0, center_ - place.distance);
    const double reach =
        flat_ + (below > 0 ? std::sqrt(std::max(0.0, radius_ * radius_ - below * below)) : radius_);
    blocked.from = std::min(blocked.from, place.along - reach);
    blocked.to = std::max(blocked.to, place.along + reach);
  }

  const double flat_, radius_, center_, lowest_;
};

// What stands above a layer, by the directions in which it is seen from the axis.
class Surroundings {
 public:
  Surroundings(const cadcam::krTMesh<double>& mesh, const GrooveSettings& settings, double distance)
      : settings_(settings),
        sine_(mathdef::FastSin(settings.coneAngle)),
        cosine_(mathdef::FastCos(settings.coneAngle)),
        distance_(distance),
        mill_(settings, distance),
        space_(settings.axis.base, settings.axis.direction) {
    double radius = 0;
    for (const Point& p : mesh.GetPoints()) radius = std::max(radius, GetOutwards(p).Length());
    const double width = (settings.flatRadius + settings.cornerRadius) / kSectorsInMill;
    sectors_.resize(static_cast<size_t>(std::clamp(std::ceil(kTurn * radius / width), 64.0, 1e5)));
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i)
      Add({mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2)});
    for (std::vector<Room>& sector : sectors_) sector = GetRooms(std::move(sector));
  }

  // With little play, along the layer's rays: others cross such rooms that lead elsewhere.
  std::vector<Room> FindNarrowRooms() const {
    std::vector<Room> narrow;
    for (size_t i = 0; i < sectors_.size(); ++i) {
      for (const Room& room : sectors_[i])
        if (IsNarrow(room) && FollowsRay(i, room, 1) && FollowsRay(i, room, sectors_.size() - 1))
          narrow.push_back(room);
    }
    return narrow;
  }

  double GetHeight(double along) const { return along * cosine_ - distance_ * sine_; }

 private:
  static constexpr double kTurn = 2 * std::numbers::pi, kSectorsInMill = 8;

  Point GetOutwards(const Point& p) const {
    const Point fromBase = p - settings_.axis.base;
    return fromBase - settings_.axis.direction * fromBase.Dot(settings_.axis.direction);
  }
  Place GetPlace(const Point& p) const {
    const double height = settings_.axis.GetPosition(p), radius = GetOutwards(p).Length();
    return {height * cosine_ + radius * sine_, radius * cosine_ - height * sine_};
  }

  // Walls across a shaft may have all their corners on its rim, and come nearer to the axis between them.
  Point GetNearestToAxis(const Point& from, const Point& to) const {
    const Point way = to - from, outwards = GetOutwards(from),
                across = GetOutwards(settings_.axis.base + way);
    const double length = across.SquaredLength();
    return length > 0 ? from + way * std::clamp(-outwards.Dot(across) / length, 0.0, 1.0) : from;
  }

  void Add(const Point (&corners)[3]) {
    Place outline[6];
    for (int i = 0; i < 3; ++i) outline[2 * i] = GetPlace(corners[i]);
    if (std::max({outline[0].distance, outline[2].distance, outline[4].distance}) <= distance_) return;
    for (int i = 0; i < 3; ++i)
      outline[2 * i + 1] = GetPlace(GetNearestToAxis(corners[i], corners[(i + 1) % 3]));
    // Flats come out of the layer far beside the places where the mill stands on them. Hollow floors rise to
    // walls at this share of a round corner.
    constexpr double kHollow = 0.1;
    const double floor = distance_ + kHollow * settings_.cornerRadius;
    if (std::ranges::min(outline, {}, &Place::distance).distance <= floor && HardlyRises(corners)) return;
    Room blocked{1e300, -1e300};
    for (int i = 0; i < 6; ++i) mill_.AddBlocked(outline[i], outline[(i + 1) % 6], blocked);
    if (blocked.from > blocked.to) return;
    const auto [first, count] = GetSectors(corners);
    for (size_t i = 0; i < count; ++i) sectors_[(first + i) % sectors_.size()].push_back(blocked);
  }

  bool HardlyRises(const Point (&corners)[3]) const {
    const double flattest = settings_.cornerRadius > 0 ? 2 : 10;
    const Point &axis = settings_.axis.direction,
                normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
    const Point outwards = GetOutwards((corners[0] + corners[1] + corners[2]) * (1.0 / 3));
    const double radius = outwards.Length();
    const double axial = normal.Dot(axis), radial = radius > 0 ? normal.Dot(outwards) / radius : 0;
    const double along = axial * cosine_ + radial * sine_, up = radial * cosine_ - axial * sine_;
    return !(std::abs(up) < flattest * std::abs(along));
  }

  // The first one, and how many.
  std::pair<size_t, size_t> GetSectors(const Point (&corners)[3]) const {
    const Point outwards[]{GetOutwards(corners[0]), GetOutwards(corners[1]), GetOutwards(corners[2])};
    const Point first = *std::ranges::max_element(outwards, {}, &Point::SquaredLength),
                aside = settings_.axis.direction.Cross(first);
    double low = 0, high = 0;
    for (const Point& other : outwards) {
      const double angle = std::atan2(other.Dot(aside), other.Dot(first));
      low = std::min(low, angle), high = std::max(high, angle);
    }
    const double sector = kTurn / static_cast<double>(sectors_.size());
    if (high - low >= mathdef::kPi) return {0, sectors_.size()};  // round the axis
    const double start = mathdef::PositiveModulo(
        std::atan2(first.Dot(space_.Get90DegreeVector()), first.Dot(space_.GetZeroDegreeVector())) + low,
        kTurn);
    const size_t from = static_cast<size_t>(start / sector),
                 to = static_cast<size_t>((start + high - low) / sector);
    return {from, to - from + 1};
  }

  // Between what blocks the mill.
  static std::vector<Room> GetRooms(std::vector<Room> blocked) {
    std::ranges::sort(blocked, {}, &Room::from);
    std::vector<Room> rooms;
    double end = -1e300;
    for (const Room& next : blocked) {
      if (next.from > end) rooms.push_back({end, next.from});
      end = std::max(end, next.to);
    }
    rooms.push_back({end, 1e300});
    return rooms;
  }

  bool IsNarrow(const Room& room) const { return room.GetPlay() <= settings_.mostPlay; }

  // Up to its end, or as far as the mill is wide.
  bool FollowsRay(size_t sector, const Room& room, size_t step) const {
    Room last = room;
    for (int i = 0; i < kSectorsInMill; ++i) {
      sector = (sector + step) % sectors_.size();
      const auto next = std::ranges::find_if(
          sectors_[sector], [&](const Room& other) { return other.from < last.to && last.from < other.to; });
      if (next == sectors_[sector].end() || !IsNarrow(*next)) return true;
      last = *next;
      if (std::max(std::abs(last.from - room.from), std::abs(last.to - room.to)) > settings_.mostPlay / 2)
        return false;
    }
    return true;
  }

  const GrooveSettings& settings_;
  const double sine_, cosine_, distance_;
  const MillEnd mill_;
  const cadcam::krTCylCoordSpace<double> space_;
  std::vector<std::vector<Room>> sectors_;
};

}  // namespace

std::vector<NarrowGroove> FindNarrowGrooves(const cadcam::krTMesh<double>& mesh,
                                            const GrooveSettings& settings, double distance) {
  const Surroundings surroundings(mesh, settings, distance);
  std::vector<Room> rooms = surroundings.FindNarrowRooms(), narrowest;
  std::ranges::sort(rooms, {}, [](const Room& room) { return std::pair(room.GetMiddle(), room.GetPlay()); });
  for (const Room& room : rooms) {
    if (narrowest.empty() || room.GetMiddle() - narrowest.back().GetMiddle() >= settings.mostPlay / 8) {
      narrowest.push_back(room);
    } else if (room.GetPlay() < narrowest.back().GetPlay()) {
      narrowest.back() = room;
    }
  }
  std::vector<NarrowGroove> grooves;
  for (const Room& room : narrowest) {
    const double aside = 0.25 * room.GetPlay();
    grooves.push_back({surroundings.GetHeight(room.GetMiddle() - aside),
                       surroundings.GetHeight(room.GetMiddle() + aside), room.GetPlay()});
  }
  return grooves;
}

}  // namespace rotary
