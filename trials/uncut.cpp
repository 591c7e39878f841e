#include <optional>
#include <utility>

#include "mathdef/krangles.h"
#include "trials/judge.h"
#include "trials/stock.h"

namespace trials {
namespace {

// Along the profiles, where a point lies between hub and tips.
double GetDegrees(const Point& point) {
  const PlanePoint p(std::hypot(point.x, point.y), point.z);
  double low = 0, high = 90;
  while (high - low > 0.1) {
    const double middle = (low + high) / 2;
    const PlanePoint hub = Wheel::GetHub(middle), way = Wheel::GetTip(middle) - hub, to = p - hub;
    (way.x * to.y - way.y * to.x > 0 ? low : high) = middle;
  }
  return low;
}

struct Place {
  Point point, normal;
  double left = 0;  // how far from the mill it may stay, between two layers
};
// How far a point lies from a profile, on the left of it.
double GetHeight(PlanePoint (*profile)(double), const Point& point) {
  const PlanePoint p(std::hypot(point.x, point.y), point.z);
  double nearest = 45;
  for (double step = 22.5; step > 1e-4; step /= 2) {
    for (const double degrees : {nearest + step, nearest - step}) {
      if ((profile(degrees) - p).SquaredLength() < (profile(nearest) - p).SquaredLength()) nearest = degrees;
    }
  }
  const PlanePoint along = (profile(nearest + 0.01) - profile(nearest - 0.01)).Normalized();
  return (p - profile(nearest)).Dot(PlanePoint(along.y, -along.x));
}
// How high a layer through the point is, by the way in which the job counts its layers.
double GetLayerHeight(const RandomJob& job, const Point& point) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  if (job.subPattern == SubPattern::IspOffsetFromHub) return GetHeight(Wheel::GetHub, point);
  const double fromTip = GetHeight(Wheel::GetTip, point);
  if (job.subPattern == SubPattern::IspOffsetFromShroud) return fromTip;
  const double fromHub = GetHeight(Wheel::GetHub, point), highest = 35;
  return fromHub / std::max(1.0, fromHub - fromTip) * highest;
}
// What a mill with a flat tip leaves halfway between two cuts more than a ball does. It is most where the tip
// stands on its rim, leaning by half a right angle.
double GetRidge(const Mill& mill, double halfWay) {
  const double corner = mill.corner;
  if (mill.IsBall()) return 0;
  return (halfWay < corner ? std::hypot(halfWay, corner) : (halfWay + corner) * std::sqrt(0.5)) - corner;
}
// The layers' distance is measured away from hub or shroud: on walls that lean, and in fillets, cuts lie
// farther apart. Wherever the layers begin, a place stays no farther from the nearer one of two cuts.
void AllowRidges(const RandomJob& job, std::vector<Place>& column) {
  const double radius = job.mill.radius;
  std::vector<Point> centers;
  std::vector<double> heights;
  for (const Place& place : column) {
    centers.push_back(place.point + place.normal * radius);
    heights.push_back(GetLayerHeight(job, centers.back()));
  }
  const auto getBetween = [&](size_t from, size_t to, double share) {
    return centers[from] + (centers[to] - centers[from]) * share;
  };
  // The lowest cut stands on the hub, where the column may begin a little below it or above.
  const auto getRoom = [&](size_t i) { return Wheel::GetWayFromHub(centers[i]).first - radius; };
  size_t lowest = 0;
  while (lowest + 1 < column.size() && getRoom(lowest) < 0) ++lowest;
  const size_t other = lowest == 0 ? 1 : lowest - 1;
  const double room = getRoom(lowest);
  // Where a fillet begins, the ball rises so little that a hundredth of its height is far aside.
  const bool isThere = lowest == 0 && room < 0.01;
  const Point onHub = getBetween(lowest, other, isThere ? 0 : room / (room - getRoom(other)));
  // The ball's centre on the cut so much higher than at a place.
  const auto findCut = [&](size_t i, double way) -> std::optional<Point> {
    const int step = way > 0 ? 1 : -1;
    size_t k = i;
    while (k + step < column.size() && (heights[k + step] - heights[i]) * step < std::abs(way)) k += step;
    if (k <= lowest && way < 0) return onHub;
    if (k + step >= column.size()) return {};  // there is no more cut
    return getBetween(k, k + step, (heights[i] + way - heights[k]) / (heights[k + step] - heights[k]));
  };
  for (size_t i = 0; i < column.size(); ++i) {
    Place& place = column[i];
    for (double share = 0.05; share < 1; share += 0.1) {
      const auto above = findCut(i, share * job.layers), below = findCut(i, (share - 1) * job.layers);
      if (!above && !below) continue;
      const auto getGap = [&](const std::optional<Point>& center) {
        return center ? cadcam::Distance(*center, place.point) - radius : 1e9;
      };
      const double halfWay = above && below ? cadcam::Distance(*above, *below) / 2
                                            : cadcam::Distance(above ? *above : *below, centers[i]);
      place.left = std::max(place.left, std::min(getGap(above), getGap(below)) + GetRidge(job.mill, halfWay));
    }
  }
}

// Visits directions around a place's normal, the steep ones first, until one does.
template <class Does>
bool HasDirection(const Place& place, double steepest, double step, const Does& does) {
  const Point side = cadcam::GetPerpendicular(place.normal), other = place.normal.Cross(side);
  for (double tilt = 0; tilt <= steepest; tilt += step) {
    const int count = 1 + static_cast<int>(2 * mathdef::kPi * std::sin(tilt) / step);
    for (int i = 0; i < count; ++i) {
      const double turn = 2 * mathdef::kPi * i / count;
      if (does(place.normal * std::cos(tilt) +
               (side * std::cos(turn) + other * std::sin(turn)) * std::sin(tilt)))
        return true;
    }
  }
  return false;
}

// Whether the reference tool, wherever its ball fits, comes near enough.
bool IsLeftToReference(const Scene& scene, const Place& place) {
  constexpr double kNear = 0.15, kSlack = 0.02;
  const double radius = scene.job.reference;
  // Heights take long to find, and change no faster than the place does.
  std::optional<std::pair<Point, double>> known;
  const auto isAboveHub = [&](const Point& center) {
    if (!known || std::abs(known->second) < 1.01 * (center - known->first).Length() + 1e-6)
      known = {center, Wheel::GetWayFromHub(center).first - (radius - kSlack)};
    return known->second > 0;
  };
  return HasDirection(place, 70 * mathdef::kDegToRad, 0.13, [&](const Point& direction) {
    const Point center = place.point + direction * (radius + kNear);
    return isAboveHub(center) && scene.toOpenBlades.GetDistance(center) > radius - kSlack;
  });
}

// Where the ball fits there may be no room for the rest of the mill. Flat tips touch with their corner.
bool IsReached(const Scene& scene, const Place& place) {
  const Mill& mill = scene.job.mill;
  const Point inCorner = place.point + place.normal * (mill.corner + 0.025);
  return HasDirection(place, mathdef::kPi / 2, 0.13, [&](const Point& axis) {
    const Point inwards = place.normal - axis * axis.Dot(place.normal);
    const Point toAxis = inwards.Length() < 1e-6 ? Point() : inwards.Normalized();
    return scene.IsFree(inCorner + (toAxis + axis) * (mill.radius - mill.corner), axis);
  });
}

// The surfaces that the job finishes, where its mill fits.
std::vector<Place> GetPlaces(const Scene& scene) {
  std::vector<Place> places;
  const RandomJob& job = scene.job;
  const double radius = job.mill.radius, slack = 0.02;
  const auto isFree = [&](const Place& place, double r) {
    const Point center = place.point + place.normal * r;
    return Wheel::GetWayFromHub(center).first > r - slack && scene.toWheel.GetDistance(center) > r - slack &&
           !scene.IsInBlade(center);
  };
  const auto add = [&](const Place& place) {
    if (!isFree(place, radius)) return;
    if (job.IsBlend() && IsLeftToReference(scene, place)) return;
    places.push_back(place);
  };
  if (job.kind == Kind::Hub || job.IsBlend()) {
    for (double degrees = job.wheel.from + 4; degrees < job.wheel.to - 4; degrees += 1) {
      const PlanePoint p = Wheel::GetHub(degrees);
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += 1 / p.x) {
        const Point point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
        add({point, Wheel::GetWayFromHub(point).second});
      }
    }
  }
  if (job.kind == Kind::Hub) return places;
  for (int blade = 0; blade < job.wheel.bladeCount; ++blade) {
    const Wheel one = job.GetBlade(blade);
    std::vector<std::vector<Point>> columns;
    for (int place = 0; place < Wheel::kPlaces; ++place) columns.push_back(job.MakeColumn(blade, place));
    for (int place = 0; place < Wheel::kPlaces; ++place) {
      const int part = place % (Wheel::kAlong + Wheel::kRound);
      if (job.kind == Kind::Swarf && (part < 8 || part > Wheel::kAlong - 8)) continue;
      const auto &before = columns[(place + Wheel::kPlaces - 1) % Wheel::kPlaces], &column = columns[place],
                 &after = columns[(place + 1) % Wheel::kPlaces];
      // The first row lies below the hub.
      const auto getNormal = [&](size_t i) {
        return (after[i] - before[i]).Cross(column[i + 1] - column[std::max<size_t>(i - 1, 1)]).Normalized();
      };
      const Point out = one.GetPlace(blade, place, 0.5, 1) - one.GetPlace(blade, place, 0.5, 0);
      const size_t flankEnd = column.size() - (job.shroudFillet > 0 ? Wheel::kArc : 0);
      const double side = getNormal(flankEnd - 5).Dot(out) < 0 ? -1 : 1;
      std::vector<Place> upwards;
      // The mill's side leaves fillets that are wider than its tip.
      const bool hasFillet = job.kind == Kind::Swarf && job.wheel.fillet > 0;
      // The blade's tip is left to the cut above it, and the corner at a shroud by blends.
      const size_t end = job.IsBlend() ? flankEnd : column.size();
      for (size_t i = hasFillet ? Wheel::kArc + 1 : 1; i + 2 < end; ++i)
        upwards.push_back({column[i], getNormal(i) * side});
      if (!job.IsBlend() && job.kind != Kind::Swarf) AllowRidges(job, upwards);
      for (const Place& up : upwards) {
        if (Wheel::GetWayFromHub(up.point).first >= -slack) add(up);
      }
    }
  }
  return places;
}

// Whether a point that the mill has reached on its way from the pose before is far above the layer that it
// cuts, and high up on its flutes.
bool IsFarAboveLayer(const Scene& scene, const Pose& before, const Pose& pose, const Point& p) {
  const double radius = scene.job.mill.radius, most = 1.5 * scene.job.layers;
  const double height = (p - pose.tip).Dot(pose.axis);
  if (height <= std::max(2 * radius, most)) return false;
  // Beside its way, and where it drills, its side takes little.
  const Point beside = pose.tip + pose.axis * height, move = beside - before.tip - before.axis * height;
  const Point level = move - pose.axis * move.Dot(pose.axis);
  if (level.Length() <= move.Length() / 2 || (p - beside).Dot(level.Normalized()) <= radius / 2) return false;
  const Point center = scene.GetCenter(pose);
  const Point lowest = center - Wheel::GetWayFromHub(center).second * radius;
  return GetLayerHeight(scene.job, p) > GetLayerHeight(scene.job, lowest) + most;
}

void MeasureStock(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  const Wheel& wheel = scene.job.wheel;
  Cloud stock = MakeBlank(scene.job);
  CutStock(scene, moves, stock, verdict);
  // The mill's centre fits there, and wasn't.
  const auto isWanted = [&](const Point& p) {
    const double room = scene.job.mill.radius + std::max(scene.job.bladeOffset, scene.job.hubOffset) + 0.05;
    const double degrees = GetDegrees(p);
    return degrees > wheel.from + 2 && degrees < wheel.to - 2 && !Wheel::IsAboveTips(p) &&
           scene.toWheel.GetDistance(p) > room && !scene.IsInBlade(p);
  };
  constexpr size_t kShare = 11;
  size_t all = 0;
  std::vector<uint32_t> left;
  for (size_t i = 0; i < stock.points.size(); i += kShare) all += isWanted(stock.points[i]);
  stock.VisitAll([&](uint32_t i) {
    if (i % kShare == 0 && isWanted(stock.points[i])) left.push_back(i);
  });
  if (left.empty()) return;
  verdict.left = static_cast<double>(left.size()) / static_cast<double>(all);
  // Below a shroud the ball fits where the rest of the mill doesn't.
  constexpr size_t kMostLooks = 300;
  const size_t step = 1 + left.size() / kMostLooks;
  const std::vector<Point> directions = SpreadDirections(1000);
  size_t reached = 0;
  for (size_t i = 0; i < left.size(); i += step) {
    const Point& p = stock.points[left[i]];
    if (std::ranges::none_of(directions, [&](const Point& axis) { return scene.IsFree(p, axis); })) continue;
    reached += step;
    verdict.uncutAt = p;
  }
  verdict.uncut = std::min(1.0, static_cast<double>(reached) / static_cast<double>(all));
}

void MeasureSurfaces(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  const std::vector<Place> places = GetPlaces(scene);
  if (places.empty()) return;
  Cloud cloud;
  for (const Place& place : places) cloud.Add(place.point);
  cloud.Sort();
  const double radius = scene.job.mill.radius;
  const double distance =
      scene.job.kind == Kind::Hub || scene.job.IsBlend() ? scene.job.stepover : scene.job.layers;
  const double ridge = radius - std::sqrt(std::max(0.0, radius * radius - distance * distance / 4));
  const double slack = 0.05 + 3 * scene.job.tolerance;
  const double inBlends = scene.job.IsBlend() ? ridge + GetRidge(scene.job.mill, distance / 2) : 0;
  std::vector<double> allowed;
  for (const Place& place : places) {
    const double left = std::max(place.left, inBlends);
    allowed.push_back(scene.job.kind == Kind::Swarf ? 0.5 : std::max(2 * ridge, 1.25 * left) + slack);
  }
  const double most = *std::ranges::max_element(allowed);
  Follow(moves, 0.6, scene.job.mill.flute, [&](const Pose& pose, size_t i) {
    if (moves[i].isLink) return;
    cloud.VisitNear(pose, scene.tool.cutter, most, [&](uint32_t k) {
      return scene.tool.cutter.GetDistance(pose, cloud.points[k]) > allowed[k];
    });
  });
  std::vector<uint32_t> left;
  cloud.VisitAll([&](uint32_t i) { left.push_back(i); });
  verdict.left = static_cast<double>(left.size()) / static_cast<double>(places.size());
  constexpr size_t kMostLooks = 1000;  // with 200, what is left seemed to be 2 or 4 % by chance
  const size_t step = 1 + left.size() / kMostLooks;
  size_t reached = 0;
  for (size_t i = 0; i < left.size(); i += step) {
    if (!IsReached(scene, places[left[i]])) continue;
    reached += step;
    verdict.uncutAt = places[left[i]].point;
  }
  verdict.uncut = static_cast<double>(reached) / static_cast<double>(places.size());
}

}  // namespace

void CutStock(const Scene& scene, const std::vector<Move>& moves, Cloud& stock, Verdict& verdict) {
  constexpr double kLook = 3;  // holders are so large that looking at each place takes long
  double way = kLook, wayInStock = 0, deepWay = 0;
  Pose last{};
  Follow(moves, 0.6, scene.job.mill.flute, [&](const Pose& pose, size_t i) {
    const auto look = [&](const Body& body, Worst& worst) {
      stock.VisitNear(pose, body, 0, [&](uint32_t k) {
        worst.Update(-body.GetDistance(pose, stock.points[k]), i);
        return true;
      });
    };
    const Tool& tool = scene.tool;
    const Pose before = std::exchange(last, pose);
    if (moves[i].isRapid) {
      for (const Body* body : {&tool.cutter, &tool.upperFlutes, &tool.shank, &tool.holder})
        look(*body, verdict.rapid);
      way = kLook;
      return;
    }
    bool isInStock = false, isDeep = false;
    CutStock(tool, pose, stock, [&](const Point& p) {
      isInStock = true;
      isDeep = isDeep || IsFarAboveLayer(scene, before, pose, p);
    });
    const double step = cadcam::Distance(before.tip, pose.tip);
    if (isInStock) wayInStock += step;
    if (isDeep) deepWay += step;
    way += step;
    if (way < kLook) return;
    way = 0;
    for (const Body* body : {&tool.shank, &tool.holder}) look(*body, verdict.stock);
  });
  if (wayInStock > 0) verdict.deep = deepWay / wayInStock;
}

void MeasureUncutPlaces(const Scene& scene, const std::vector<Move>& moves, Verdict& verdict) {
  (scene.job.IsRoughing() ? MeasureStock : MeasureSurfaces)(scene, moves, verdict);
}

}  // namespace trials
