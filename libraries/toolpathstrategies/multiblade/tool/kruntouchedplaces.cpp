/*
 * Spreads sample places evenly over the surfaces and decides for each whether a tool came close
 * enough to it. AddCut turns the cuts into closely spaced stands; Measure then lets Sampler
 * produce places, hands them in blocks to Judge, and adds up the area that each verdict stands
 * for. Judge looks at the nearest finishing stand to learn what a ball would have left, then
 * compares that with the gap to the real tools nearby. FindRest reduces the result to one number.
 * Measure reads the stands without the lock, so all cuts have to be added before it runs.
 */
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>
#include <utility>

#include "cadcam/spatial/krnearesttree.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

struct Place {
  Point point, normal;  // to either side
  double stock;
};

// Gives each piece of the area a place, whatever the triangles are like.
class Sampler {
 public:
  // Each place stands for an area of one piece. What is left of a triangle's area carries over to
  // the next, also across surfaces: with piece 1, three triangles of 0.4 get one place together,
  // and 0.2 remains.
  explicit Sampler(double piece) : piece_(piece) {}

  // isNear(point, distance) tells whether anything matters so far round a point.
  template <class IsNear, class Visit>
  void Add(const Point& a, const Point& b, const Point& c, const IsNear& isNear, const Visit& visit) {
    constexpr double kMostPlaces = 64;
    const Point normal = (b - a).Cross(c - a);
    const double area = normal.Length() / 2;
    if (area > kMostPlaces * piece_) {
      const double ab = Distance(a, b), bc = Distance(b, c), ca = Distance(c, a);
      // Turns the corners round until ab is the longest side, so that halving it doesn't make ever
      // thinner slivers.
      if (ab < std::max(bc, ca)) return Add(b, c, a, isNear, visit);
      const Point middle = (a + b) / 2;
      // The distance reaches the farthest corner from the middle, so the circle holds the whole
      // triangle and it can be dropped without a look at its parts.
      if (!isNear(middle, std::max(ab / 2, Distance(middle, c)))) return;
      Add(a, middle, c, isNear, visit);
      Add(middle, b, c, isNear, visit);
      return;
    }
    // rest_ is below one piece whenever a triangle begins, so one without area gets no place and
    // the division by its area below isn't reached.
    for (rest_ += area; rest_ >= piece_; rest_ -= piece_) {
      // These steps fill a square most evenly.
      u_ += u_ < 0.2451223337533073 ? 0.7548776662466927 : -0.2451223337533073;
      v_ += v_ < 0.4301597090019468 ? 0.5698402909980532 : -0.4301597090019468;
      // Points beyond the diagonal of the square are mirrored back into the triangle. The first
      // steps give 0.755 and 0.570, whose sum is above 1, so 0.245 and 0.430 are used.
      const auto [u, v] = u_ + v_ > 1 ? std::pair(1 - u_, 1 - v_) : std::pair(u_, v_);
      visit(a + (b - a) * u + (c - a) * v, normal / (2 * area));
    }
  }

 private:
  double piece_, rest_ = 0, u_ = 0, v_ = 0;
};

}  // namespace

class krUntouchedPlaces::Judge {
 public:
  enum class Verdict : uint8_t { NotAskedFor, Finished, Left };

  explicit Judge(const krUntouchedPlaces& job) : job_(job), radius_(job.bullMajor_ + job.bullMinor_) {
    std::vector<cadcam::krNearestTree::Box> boxes;
    for (const Stand& stand : job.stands_) boxes.emplace_back(stand.center, stand.center);
    tree_ = cadcam::krNearestTree(boxes);
    // Copied in the tree's order, so that the numbers the tree passes to its visitors index
    // stands_ directly.
    for (const uint32_t i : tree_.GetOrder()) stands_.push_back(job.stands_[i]);
  }

  // Whether the cuts may ask for places so far round a point.
  bool IsNear(const Point& point, double distance) const {
    return HasStand(point, distance + GetReach(), Finishes);
  }

  // Rules out places that no cut was meant for, then accepts those that some tool comes near
  // enough to, and only then asks whether a ball could have got there at all. The order matters:
  // places without room count neither as finished nor as left.
  Verdict Look(const Place& place) const {
    const auto [nearest, point, normal] = FindTarget(place);
    if (!nearest) return Verdict::NotAskedFor;
    // From the nearest cut to the ball that would touch the place.
    const Point center = point + normal * radius_, way = center - nearest->center;
    const double ahead = way.Dot(nearest->ahead);
    const Point aside = way - nearest->ahead * ahead;
    const double fromCut = aside.Length(), leftByBall = Distance(point, nearest->center) - radius_;
    // Stands of a cut are at most a quarter of the radius apart, so a place farther ahead than
    // that lies past the cut's end. One farther aside than half the spacing belongs to no cut.
    if (std::abs(ahead) > radius_ / 4 || fromCut > job_.spacing_ / 2) return Verdict::NotAskedFor;

    const auto isWithin = [&](double allowed) {
      const auto passes = [&](const Stand& stand) {
        return Passes(stand, point, allowed + 0.02 * radius_ + 2 * job_.tolerance_);
      };
      // All stands count here, also those that only clear, because their tools take material off
      // the surface just the same.
      return passes(*nearest) || HasStand(point, GetReach() + radius_, passes);
    };
    const auto isInFront = [&](const Stand& stand) {
      return Finishes(stand) && normal.Dot(stand.center - point) > 0;
    };
    double spacing = job_.spacing_;
    if (job_.cuts_ == Cuts::OnBlades) {
      // Layers crowd where blades are low, and lie farther apart on walls that lean.
      if (isWithin(GetAllowed(leftByBall, fromCut))) return Verdict::Finished;
      // Looks for the neighbouring cut, more than 60 degrees off the direction of this one. The
      // nearest stand itself drops out, as its distance of 0 fails the strict comparison. The
      // distance found replaces the job's spacing, and becomes 0 where the neighbour only rolls
      // over an edge.
      const Stand* beside = FindNearest(nearest->center, 3 * spacing, [&](const Stand& stand) {
        const Point on = stand.center - nearest->center;
        return std::abs(on.Dot(nearest->ahead)) < on.Length() / 2 && isInFront(stand);
      });
      if (beside) spacing = RollsOverEdge(*beside) ? 0 : Distance(beside->center, nearest->center);
    }
    if (isWithin(GetAllowed(leftByBall, std::max(fromCut, spacing / 2)))) return Verdict::Finished;

    // Beyond the outermost cuts, a rim that touches where it should leaves as much as the way there is long.
    const bool isAmongCuts = HasStand(center, 2 * job_.spacing_, [&](const Stand& stand) {
      const Point on = stand.center - center;
      return on.Dot(aside) > on.Length() * fromCut / 2 && isInFront(stand);
    });
    const bool isLeft = (isAmongCuts || !isWithin(fromCut)) && IsInChannel(point + normal * (radius_ / 8)) &&
                        HasRoom(point, normal);
    return isLeft ? Verdict::Left : Verdict::NotAskedFor;
  }

  // How far all tools stay from a place that is left.
  double GetRest(const Place& place) const {
    // Called for places judged as left, for which a nearest stand is known to exist. The result is
    // capped at the ball's radius.
    const Point point = FindTarget(place).point;
    const double limit = (GetReach() + radius_) * (GetReach() + radius_);
    double rest = radius_;
    tree_.Visit(point, limit, [&](uint32_t i) {
      for (const double share : {0.0, 0.25, 0.5, 0.75})
        rest = std::min(rest, GetGap(point - stands_[i].back * share, stands_[i]));
      return limit;
    });
    return rest;
  }

 private:
  struct Target {
    const Stand* nearest;  // of those that finish; missing if none does
    Point point, normal;   // with the stock, and towards the tool
  };
  Target FindTarget(const Place& place) const {
    const Stand* nearest = FindNearest(place.point, GetReach() + place.stock, Finishes);
    // Triangles may face either way, so the normal is turned to the side on which the nearest ball
    // stands before the stock is added along it.
    const bool isTurned = nearest && place.normal.Dot(nearest->center - place.point) < 0;
    const Point normal = isTurned ? -place.normal : place.normal;
    return {nearest, place.point + normal * place.stock, normal};
  }

  static bool Finishes(const Stand& stand) { return stand.purpose == Purpose::Finishes; }
  double GetReach() const { return radius_ + job_.spacing_; }

  template <class Does>
  bool HasStand(const Point& point, double distance, const Does& does) const {
    bool isFound = false;
    const double limit = distance * distance;
    tree_.Visit(point, limit, [&](uint32_t i) {
      isFound = isFound || ((stands_[i].center - point).SquaredLength() <= limit && does(stands_[i]));
      // The returned value is the squared limit for the rest of the search; no distance can meet
      // -1, so nothing more is found after the first hit.
      return isFound ? -1 : limit;
    });
    return isFound;
  }

  template <class Does>
  const Stand* FindNearest(const Point& point, double distance, const Does& does) const {
    const Stand* found = nullptr;
    double nearest = distance * distance;
    tree_.Visit(point, nearest, [&](uint32_t i) {
      const double squared = (stands_[i].center - point).SquaredLength();
      // The limit shrinks with each hit, which narrows the search. A stand exactly at the given
      // distance isn't found.
      if (squared < nearest && does(stands_[i])) nearest = squared, found = &stands_[i];
      return nearest;
    });
    return found;
  }

  bool IsInChannel(const Point& aboveFloor) const {
    return !job_.channels_ || job_.channels_->IsInside(aboveFloor);
  }

  // To the corner's ring, to the disc in it, or to the flutes above.
  double GetGap(const Point& point, const Stand& stand) const {
    const Point way = point - stand.tip;
    const double height = way.Dot(stand.axis);
    const double below = std::max(0.0, job_.bullMinor_ - height);
    const double off = std::max(0.0, (way - stand.axis * height).Length() - job_.bullMajor_);
    // With bullMajor 4 and bullMinor 1, a point 6 off the axis and 1 above the tip has off 2 and
    // below 0, so its gap is 1.
    return std::sqrt(off * off + below * below) - job_.bullMinor_;
  }

  // On its way from the stand before.
  bool Passes(const Stand& stand, const Point& point, double distance) const {
    const double gap = GetGap(point, stand);
    if (gap <= distance) return true;
    // Shifting the tip changes the gap by no more than the shift, so the places in between are
    // tried only if the way back is longer than what is missing. Moving the point by -back * share
    // is the same as moving the tip by back * share.
    return (gap - distance) * (gap - distance) < stand.back.SquaredLength() &&
           std::ranges::any_of(
               std::array{0.25, 0.5, 0.75},
               [&](double share) { return GetGap(point - stand.back * share, stand) <= distance; });
  }

  // Twice the ridge that a ball leaves between the job's cuts does no harm. A corner leaves most where the
  // tip leans by half a right angle. Blends go through there, and on the hub tips stand nearly upright.
  double GetAllowed(double leftByBall, double half) const {
    const double share = job_.cuts_ == Cuts::InBlends ? 1.2 : job_.cuts_ == Cuts::OnBlades ? 1 : 0.25;
    const double corner = job_.bullMinor_;
    const auto getRidge = [&](double radius) { return std::sqrt(half * half + radius * radius) - radius; };
    // Both forms give 0.414 * corner where half equals corner, so the allowance has no jump. With
    // radius 5, corner 1, half 1 and share 1 the ridges are 0.099 and 0.414, together 0.513.
    const double byCorner = half < corner ? getRidge(corner) : (half + corner) * std::sqrt(0.5) - corner;
    const double ridge = std::max(leftByBall, getRidge(radius_)) + share * byCorner;
    return std::max(job_.spacing_ * job_.spacing_ / (4 * radius_), ridge);
  }

  // What comes nearest to the ball.
  struct Contact {
    double gap;  // below 0 inside the ball
    Point back;  // the direction to the ball's centre
    cc::collTri triangle;
  };
  // Finds the triangle that reaches deepest into the ball, or comes closest to it, provided that
  // its gap is below the given one. Each obstacle's stock enlarges the ball for that obstacle, and
  // gap is shared by all of them, so they compete on equal terms.
  std::optional<Contact> FindContact(const Point& center, double gap) const {
    std::optional<Contact> contact;
    for (const auto& [mesh, stock] : job_.obstacles_) {
      const double radius = radius_ + stock;
      mesh->GetTree().VisitNearest([&](const auto& box) { return std::sqrt(box.GetSquaredDistance(center)); },
                                   [&] { return radius + gap; },
                                   [&](uint32_t, const cc::collTri& triangle) {
                                     const Point way =
                                         center - cadcam::ClosestPointOnTriangle3d(triangle, center);
                                     const double distance = way.Length();
                                     // A centre right on a triangle gives no direction to push the
                                     // ball in, so that triangle is skipped.
                                     if (distance == 0 || distance - radius >= gap) return;
                                     gap = distance - radius;
                                     contact = {gap, way / distance, triangle};
                                   });
    }
    return contact;
  }

  // As over that of a blade's tip, where it touches none of the walls below.
  bool RollsOverEdge(const Stand& stand) const {
    constexpr double kLeastCosine = 0.9;  // facets of a wall turn by less
    const auto contact = FindContact(stand.center, radius_ / 4);
    if (!contact) return false;
    const auto& [p0, p1, p2] = contact->triangle;
    // On the inside of a facet the direction to the centre is the facet's normal and the cosine is
    // 1; on an edge it can lean away. The sign is dropped because the facet may face either way.
    return std::abs((p1 - p0).Cross(p2 - p0).Normalized().Dot(contact->back)) < kLeastCosine;
  }

  // Facets face a little past the middle of a fillet that the ball fills, so the ball may give way a little.
  bool HasRoom(const Point& point, const Point& normal) const {
    constexpr int kMostTries = 5;
    Point toCenter = normal * radius_;
    for (int i = 0; i < kMostTries && toCenter.Length() < 1.1 * radius_; ++i) {
      // Starts with the ball touching the point and pushes it out of whatever it cuts into by more
      // than 0.005 of the radius. The gap is negative then, so subtracting moves the centre away
      // from the contact. For radius 5 the ball may end up less than 5.075 from the point and less
      // than 0.15 to the side.
      const auto contact = FindContact(point + toCenter, -0.005 * radius_);
      if (!contact)
        return toCenter.Length() < 1.015 * radius_ && toCenter.Cross(normal).Length() < 0.03 * radius_;
      toCenter -= contact->back * contact->gap;
    }
    return false;
  }

  const krUntouchedPlaces& job_;
  double radius_;
  cadcam::krNearestTree tree_;  // of the balls' centres
  std::vector<Stand> stands_;   // in its order
};

void krUntouchedPlaces::AddSurfaces(const meshtools::krMeshes& meshes, double stock) {
  for (const auto& mesh : meshes) surfaces_.push_back({mesh, stock});
}

void krUntouchedPlaces::AddObstacle(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double stock) {
  if (mesh) obstacles_.push_back({mesh, stock});
}

void krUntouchedPlaces::AllowSpacing(double spacing) {
  spacing_ = std::max(spacing_, spacing);
}

// Cuts of fewer than two stops add nothing. Several threads may sample at once, as the lock is
// held only to append.
void krUntouchedPlaces::AddCut(const std::vector<krToolStop>& stops, Purpose purpose) {
  const double step = (bullMajor_ + bullMinor_) / 4;
  std::vector<Stand> stands;
  for (size_t i = 1; i < stops.size(); ++i) {
    const cc::krStaticPos &from = stops[i - 1].tool, &to = stops[i].tool;
    const Point start = stops[i - 1].position->GetSphereCenter();
    const Point way = stops[i].position->GetSphereCenter() - start;
    const double length = way.Length();
    const Point ahead = length > 0 ? way / length : way;
    // The longer of the two ways sets the steps, because the tip can swing far while the ball's
    // centre hardly moves.
    const int steps = 1 + static_cast<int>(std::max(length, Distance(from.point, to.point)) / step);
    // Only the first stretch includes its start; later ones would repeat the end of the stretch
    // before.
    for (int k = i == 1 ? 0 : 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      stands.push_back({start + way * share, ahead, from.point + (to.point - from.point) * share,
                        (from.axis + (to.axis - from.axis) * share).Normalized(),
                        k == 0 ? Point() : (from.point - to.point) / steps, purpose});
    }
  }
  const std::lock_guard lock(mutex_);
  stands_.insert(stands_.end(), stands.begin(), stands.end());
}

krUntouchedPlaces::Areas krUntouchedPlaces::Measure(double enough,
                                                    interact::krUpdateHandlerExecutant* progress) const {
  if (stands_.empty()) return {};
  constexpr size_t kBlock = 8192;
  const double radius = bullMajor_ + bullMinor_, piece = radius * radius / 24;
  const Judge judge(*this);
  Areas areas;
  std::vector<std::pair<double, Point>> rests;
  std::vector<Place> places;
  const auto look = [&] {
    if (progress) progress->CheckAbort();
    std::vector<Judge::Verdict> verdicts(places.size());
    // Each verdict goes to its own element, so the threads share nothing that they write.
    misc::krParallelForEach({}, places,
                            [&](const auto& place, size_t i) { verdicts[i] = judge.Look(place); });
    areas.finished += piece * static_cast<double>(std::ranges::count(verdicts, Judge::Verdict::Finished));
    for (size_t i = 0; i < places.size(); ++i)
      if (verdicts[i] == Judge::Verdict::Left) rests.emplace_back(judge.GetRest(places[i]), places[i].point);
    areas.left = piece * static_cast<double>(rests.size());
    places.clear();
  };
  Sampler sampler(piece);
  for (const Surface& surface : surfaces_) {
    const auto isNear = [&](const Point& point, double distance) {
      // Tested while large triangles are split too, so that the search ends soon after enough is
      // left. The count grows only when a block is judged, so it can overshoot.
      return areas.left < enough && judge.IsNear(point, distance + std::max(0.0, surface.stock));
    };
    const auto add = [&](const Point& point, const Point& normal) {
      places.push_back({point, normal, surface.stock});
      if (places.size() == kBlock) look();
    };
    const cadcam::krTMesh<double>& mesh = *surface.mesh;
    for (uint32_t i = 0; i < mesh.GetNumberOfTriangles() && areas.left < enough; ++i) {
      sampler.Add(mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1), mesh.GetTrianglePoint(i, 2),
                  isNear, add);
    }
  }
  // Judges the last block, which is seldom full.
  look();
  if (rests.empty()) return areas;
  // The median: at least half of the places left have this rest or more. Its place goes with it.
  const auto middle = rests.begin() + std::ssize(rests) / 2;
  std::ranges::nth_element(rests, middle);
  std::tie(areas.rest, areas.place) = *middle;
  return areas;
}

double krUntouchedPlaces::FindRest(interact::krUpdateHandlerExecutant* progress,
                                   std::optional<Point>* place) const {
  constexpr double kShare = 0.0014;
  const double radius = bullMajor_ + bullMinor_, much = 16 * radius * radius;  // however large the wheel is
  const Areas areas = Measure(much, progress);
  // With radius 5 and a finished area of 100000, up to 140 may be left before anything is
  // reported; the cap is 400. The caller's place stays untouched when 0 is returned.
  if (areas.left <= std::min(much, kShare * areas.finished)) return 0;
  if (place) *place = areas.place;
  return areas.rest;
}

}  // namespace RotConfSpace
