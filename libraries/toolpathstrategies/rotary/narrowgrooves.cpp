#include "toolpathstrategies/rotary/narrowgrooves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"
#include "misc/threads/krparallelfor.h"

namespace rotary {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Corners = std::array<Point, 3>;

constexpr double kTurn = 2 * std::numbers::pi, kSectorsInMill = 8;

// Seen along the layer: a place on it, and the distance of a layer.
struct Place {
  double along, distance;
};

// Along the layer.
struct Room {
  double from, to;

  void Add(const Room& other) { from = std::min(from, other.from), to = std::max(to, other.to); }
  double GetPlay() const { return to - from; }
  double GetMiddle() const { return (from + to) / 2; }
};

constexpr Room kNowhere{1e300, -1e300};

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

  // What stands wholly above its round corner meets its full width.
  bool IsBelow(double distance) const { return distance > center_; }
  double GetWidest() const { return flat_ + radius_; }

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
    blocked.Add({place.along - reach, place.along + reach});
  }

  const double flat_, radius_, center_, lowest_;
};

// Looks at the part around the axis.
class AxisView {
 public:
  explicit AxisView(const GrooveSettings& settings)
      : axis_(settings.axis),
        sine_(mathdef::FastSin(settings.coneAngle)),
        cosine_(mathdef::FastCos(settings.coneAngle)),
        space_(settings.axis.base, settings.axis.direction) {}

  Point GetOutwards(const Point& p) const {
    const Point fromBase = p - axis_.base;
    return fromBase - axis_.direction * fromBase.Dot(axis_.direction);
  }
  Place GetPlace(const Point& p) const {
    const double height = axis_.GetPosition(p), radius = GetOutwards(p).Length();
    return {height * cosine_ + radius * sine_, radius * cosine_ - height * sine_};
  }
  double GetHeight(const Place& place) const { return place.along * cosine_ - place.distance * sine_; }

  // Corners and what lies between them.
  std::array<Place, 6> GetOutline(const Corners& corners) const {
    std::array<Place, 6> outline;
    for (int i = 0; i < 3; ++i) {
      outline[2 * i] = GetPlace(corners[i]);
      outline[2 * i + 1] = GetPlace(GetNearestToAxis(corners[i], corners[(i + 1) % 3]));
    }
    return outline;
  }

  // The angles where a triangle begins and ends.
  std::pair<double, double> GetTurn(const Corners& corners) const {
    const Corners outwards{GetOutwards(corners[0]), GetOutwards(corners[1]), GetOutwards(corners[2])};
    const Point first = *std::ranges::max_element(outwards, {}, &Point::SquaredLength),
                aside = axis_.direction.Cross(first);
    double low = 0, high = 0;
    for (const Point& other : outwards) {
      const double angle = std::atan2(other.Dot(aside), other.Dot(first));
      low = std::min(low, angle), high = std::max(high, angle);
    }
    if (high - low >= mathdef::kPi) return {0, kTurn};  // round the axis
    const double start = mathdef::PositiveModulo(
        std::atan2(first.Dot(space_.Get90DegreeVector()), first.Dot(space_.GetZeroDegreeVector())) + low,
        kTurn);
    return {start, start + high - low};
  }

  // Whether a face lies nearly along the layer.
  bool HardlyRises(const Corners& corners, double flattest) const {
    const Point normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]),
                outwards = GetOutwards((corners[0] + corners[1] + corners[2]) * (1.0 / 3));
    const double radius = outwards.Length();
    const double axial = normal.Dot(axis_.direction), radial = radius > 0 ? normal.Dot(outwards) / radius : 0;
    const double along = axial * cosine_ + radial * sine_, up = radial * cosine_ - axial * sine_;
    return !(std::abs(up) < flattest * std::abs(along));
  }

 private:
  // Walls across a shaft may have all their corners on its rim, and come nearer to the axis between them.
  Point GetNearestToAxis(const Point& from, const Point& to) const {
    const Point way = to - from, outwards = GetOutwards(from), across = GetOutwards(axis_.base + way);
    const double length = across.SquaredLength();
    return length > 0 ? from + way * std::clamp(-outwards.Dot(across) / length, 0.0, 1.0) : from;
  }

  const Axis& axis_;
  const double sine_, cosine_;
  const cadcam::krTCylCoordSpace<double> space_;
};

// Where the axis of a mill can be on a layer, by the directions in which it is seen from the part's axis.
class Sectors {
 public:
  Sectors(size_t count, double mostPlay) : rooms_(count), mostPlay_(mostPlay) {}

  // Triangles beside each other mostly block one stretch.
  void Block(size_t first, size_t count, const Room& blocked) {
    for (size_t i = 0; i < count; ++i) {
      std::vector<Room>& sector = rooms_[(first + i) % rooms_.size()];
      if (!sector.empty() && blocked.from <= sector.back().to && sector.back().from <= blocked.to) {
        sector.back().Add(blocked);
      } else {
        sector.push_back(blocked);
      }
    }
  }

  // With little play, along the layer's rays: others cross such rooms that lead elsewhere. Nothing can be
  // blocked after that.
  std::vector<Room> FindNarrowRooms() {
    for (std::vector<Room>& sector : rooms_) sector = GetRooms(std::move(sector));
    std::vector<Room> narrow;
    for (size_t i = 0; i < rooms_.size(); ++i) {
      for (const Room& room : rooms_[i])
        if (IsNarrow(room) && FollowsRay(i, room, 1) && FollowsRay(i, room, rooms_.size() - 1))
          narrow.push_back(room);
    }
    return narrow;
  }

 private:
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

  bool IsNarrow(const Room& room) const { return room.GetPlay() <= mostPlay_; }

  // Up to its end, or as far as the mill is wide.
  bool FollowsRay(size_t sector, const Room& room, size_t step) const {
    Room last = room;
    for (int i = 0; i < kSectorsInMill; ++i) {
      sector = (sector + step) % rooms_.size();
      const auto next = std::ranges::find_if(
          rooms_[sector], [&](const Room& other) { return other.from < last.to && last.from < other.to; });
      if (next == rooms_[sector].end() || !IsNarrow(*next)) return true;
      last = *next;
      if (std::max(std::abs(last.from - room.from), std::abs(last.to - room.to)) > mostPlay_ / 2)
        return false;
    }
    return true;
  }

  std::vector<std::vector<Room>> rooms_;
  const double mostPlay_;
};

Corners GetCorners(const cadcam::krTMesh<double>& mesh, size_t triangle) {
  return {mesh.GetTrianglePoint(triangle, 0), mesh.GetTrianglePoint(triangle, 1),
          mesh.GetTrianglePoint(triangle, 2)};
}

}  // namespace

NarrowGrooveFinder::NarrowGrooveFinder(const cadcam::krTMesh<double>& mesh, const GrooveSettings& settings)
    : mesh_(mesh), settings_(settings), faces_(mesh.GetNumberOfTriangles()) {
  const AxisView view(settings_);
  double radius = 0;
  for (const Point& p : mesh_.GetPoints()) radius = std::max(radius, view.GetOutwards(p).Length());
  const double width = (settings.flatRadius + settings.cornerRadius) / kSectorsInMill;
  sectorCount_ = static_cast<uint32_t>(std::clamp(std::ceil(kTurn * radius / width), 64.0, 1e5));
  misc::krParallelForEach({}, faces_, [&](Face& face, size_t i) {
    const Corners corners = GetCorners(mesh_, i);
    const auto outline = view.GetOutline(corners);
    const auto [from, to] = std::ranges::minmax(outline, {}, &Place::along);
    const auto [start, end] = view.GetTurn(corners);
    const double sector = kTurn / sectorCount_;
    const auto first = static_cast<uint32_t>(start / sector), last = static_cast<uint32_t>(end / sector);
    face = {.lowest = std::ranges::min(outline, {}, &Place::distance).distance,
            .highest = std::max({outline[0].distance, outline[2].distance, outline[4].distance}),
            .from = from.along,
            .to = to.along,
            .firstSector = first,
            .sectorCount = std::min(last - first + 1, sectorCount_)};
  });
}

std::vector<NarrowGroove> NarrowGrooveFinder::Find(double distance) const {
  const AxisView view(settings_);
  const MillEnd mill(settings_, distance);
  // Flats come out of the layer far beside the places where the mill stands on them. Hollow floors rise to
  // walls at this share of a round corner.
  constexpr double kHollow = 0.1;
  const double floor = distance + kHollow * settings_.cornerRadius;
  std::vector<Room> blocked(faces_.size(), kNowhere);
  misc::krParallelForEach({}, faces_, [&](const Face& face, size_t i) {
    if (face.highest <= distance) return;
    if (mill.IsBelow(face.lowest)) {
      blocked[i] = {face.from - mill.GetWidest(), face.to + mill.GetWidest()};
      return;
    }
    const Corners corners = GetCorners(mesh_, i);
    if (face.lowest <= floor && view.HardlyRises(corners, settings_.cornerRadius > 0 ? 2 : 10)) return;
    const auto outline = view.GetOutline(corners);
    for (size_t k = 0; k < outline.size(); ++k)
      mill.AddBlocked(outline[k], outline[(k + 1) % outline.size()], blocked[i]);
  });
  Sectors sectors(sectorCount_, settings_.mostPlay);
  for (size_t i = 0; i < faces_.size(); ++i) {
    if (blocked[i].from <= blocked[i].to)
      sectors.Block(faces_[i].firstSector, faces_[i].sectorCount, blocked[i]);
  }
  std::vector<Room> rooms = sectors.FindNarrowRooms(), narrowest;
  std::ranges::sort(rooms, {}, [](const Room& room) { return std::pair(room.GetMiddle(), room.GetPlay()); });
  for (const Room& room : rooms) {
    if (narrowest.empty() || room.GetMiddle() - narrowest.back().GetMiddle() >= settings_.mostPlay / 8) {
      narrowest.push_back(room);
    } else if (room.GetPlay() < narrowest.back().GetPlay()) {
      narrowest.back() = room;
    }
  }
  std::vector<NarrowGroove> grooves;
  for (const Room& room : narrowest) {
    const double aside = 0.25 * room.GetPlay();
    grooves.push_back({view.GetHeight({room.GetMiddle() - aside, distance}),
                       view.GetHeight({room.GetMiddle() + aside, distance})});
  }
  return grooves;
}

}  // namespace rotary
