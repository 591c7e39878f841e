#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

#include <algorithm>
#include <cmath>

#include "collision/checking/krcheckcolltool.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

// The part of the way that is free.
double GetFreePart(const std::vector<krToolObstacle>& obstacles, const cc::krStaticPos& tool,
                   const Point& way) {
  double free = 1;
  for (const krToolObstacle& obstacle : obstacles) {
    free *= cc::GetCollisionFreeFraction(*obstacle.mesh, obstacle.tool->GetPrimitives(),
                                         {tool.point, tool.point + way * free, tool.axis});
  }
  return free;
}

// The way along the direction until the tool is free.
double GetWayOut(const std::vector<krToolObstacle>& obstacles, cc::krStaticPos tool, const Point& direction) {
  double way = 0;
  for (const krToolObstacle& obstacle : obstacles) {
    const double more = obstacle.GetWayOut(tool, direction);
    tool.point += direction * more;
    way += more;
  }
  return way;
}

bool IsTouching(const std::vector<krToolObstacle>& obstacles, const cc::krStaticPos& tool) {
  return std::ranges::any_of(obstacles, [&](const krToolObstacle& obstacle) {
    return cc::CheckPosition(*obstacle.mesh, obstacle.tool->GetPrimitives(), tool);
  });
}

// Blades are made of flat triangles: the mean of what is near tells where they are without steps. Nor may the
// tool slide much farther than its neighbours.
void SmoothContacts(krBladeApproach::Contacts& contacts, bool isClosed, double reach) {
  const krBladeApproach::Contacts given = contacts;
  const auto count = static_cast<int>(given.size());
  const double length = given.back().height - given.front().height;
  for (int i = 0; i < count; ++i) {
    Point sum = given[i].normal;
    double slide = given[i].slide;
    for (const int step : {-1, 1}) {
      for (int k = i + step; isClosed ? std::abs(k - i) < count : k >= 0 && k < count; k += step) {
        const int turns = k < 0 ? -1 : k >= count ? 1 : 0;
        const krBladeApproach::Contact& other = given[k - turns * count];
        const double way = std::abs(other.height + turns * length - given[i].height) / reach;
        if (way >= 1) break;
        sum += other.normal * std::max(0.0, 1 - 4 * way);
        slide = std::min(slide, other.slide + way);
      }
    }
    if (sum != Point()) contacts[i].normal = sum.Normalized();
    contacts[i].slide = slide;
  }
}

// Between two blades, or far from all, nothing is.
bool IsKnown(const krBladeApproach::Contact& contact) {
  return contact.normal.SquaredLength() > 1e-6;
}

krBladeApproach::Contact GetContact(const krBladeApproach::Contacts& contacts, double height) {
  const auto next = std::ranges::lower_bound(contacts, height, {}, &krBladeApproach::Contact::height);
  if (next == contacts.begin()) return contacts.front();
  if (next == contacts.end()) return contacts.back();
  const krBladeApproach::Contact &a = *std::prev(next), &b = *next;
  const double share = (height - a.height) / (b.height - a.height);
  return {height, a.normal * (1 - share) + b.normal * share, std::lerp(a.share, b.share, share),
          std::lerp(a.slide, b.slide, share), a.toHub * (1 - share) + b.toHub * share};
}

}  // namespace

double krBladeApproach::GetShare(double gap) const {
  return 1 - std::clamp((gap - tolerance_) / (0.25 * ballDistance_), 0.0, 1.0);
}

Point krBladeApproach::GetWayAlong(const Point& axis, const Contact& contact) const {
  const Point normal = contact.normal.Normalized();
  const double lean = axis.Dot(normal);
  const Point inDisc = normal - axis * lean;
  const double width = inDisc.Length();
  // A disc that lies on an edge touches it anywhere. Blends seldom meet one, and lean little on the hub.
  const double flat = hubDistance_ ? 0.15 : 0.3;
  const double part = std::clamp(width / flat - 1, 0.0, 1.0);
  const Point down = contact.toHub - normal * normal.Dot(contact.toHub);
  return lean > 0 && part > 0 ? down + (inDisc - normal * (width * width)) * (part * discRadius_ / width)
                              : down;
}

// In fillets it would meet their other side.
double krBladeApproach::FindSlide(const Contact& contact, cc::krStaticPos tool) const {
  const Point along = GetWayAlong(tool.axis, contact);
  const double length = along.Length();
  if (length < tolerance_) return 1;
  if (hubDistance_) return FindSlideInBlend(contact.normal, along, tool);
  tool.point += along;
  const double out = GetWayOut(surfaces_, tool, contact.normal);
  return 1 - std::clamp((out - 5 * tolerance_) / (0.25 * length), 0.0, 1.0);
}

// A tool that stays where its ball is touches the hub a whole disc away from the corner. So it goes on until
// it nearly meets the corner's other side, or its holder meets something: that would stop it in the air.
double krBladeApproach::FindSlideInBlend(const Point& normal, const Point& along,
                                         const cc::krStaticPos& tool) const {
  constexpr double kRise = 0.05;  // surfaces bend
  const double length = along.Length(), margin = 5 * tolerance_;
  const auto getMoved = [&](const Point& way) {
    return cc::krStaticPos(tool.point + way, tool.axis, tool.reference);
  };
  const Point down = normal * (-discRadius_ * GetFreePart(surfaces_, tool, normal * -discRadius_));
  const Point way = along + normal * (kRise * length);
  const double free = std::min(GetFreePart(surfaces_, getMoved(normal * margin), way),
                               GetFreePart(surfaces_, getMoved(down + normal * margin), way));
  const double slide = free < 1 ? std::max(0.0, free - margin / length) : 1;
  if (!IsTouching(obstacles_, getMoved(down + along * slide))) return slide;
  return slide * GetFreePart(obstacles_, getMoved(down), along * slide);
}

krBladeApproach::Contacts krBladeApproach::FindContacts(const krCut& cut, const krStaticPosCreator& creator,
                                                        const krContactAndNormalFinder& finder) const {
  const std::vector<std::shared_ptr<krToolPosition>> positions(cut.begin(), cut.end());
  Contacts contacts(positions.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(positions.size()), [&](int32_t i) {
    const krToolPosition& position = *positions[i];
    const Point& center = position.GetSphereCenter();
    const auto place = finder.FindNearestBladePoint(center);
    const Point way = place ? center - *place : Point();
    const double distance = way.Length();
    Contact& contact = contacts[i];
    contact.height = position.GetHeight();
    if (distance > 0) contact.normal = way / distance, contact.share = GetShare(distance - ballDistance_);
    if (hubDistance_) {
      const double nearHub = GetShare(finder.GetHeightAboveHub(center) - *hubDistance_);
      // Only cuts in the corner itself go down the blade; others would leave their part of it.
      contact.toHub = position.GetHubDir() * (-discRadius_ * std::pow(nearHub * contact.share, 4));
      const double onHub = nearHub * (1 - contact.share);
      contact.normal = contact.normal * contact.share + position.GetHubDir() * onHub;
      contact.share += onHub;
    }
    if (!IsKnown(contact)) return;
    contact.normal = contact.normal.Normalized();
    if (!staysOnLayer_) contact.slide = FindSlide(contact, CreateToolTipFrame(creator, position));
  });
  std::erase_if(contacts, [](const Contact& contact) { return !IsKnown(contact); });
  if (!contacts.empty()) SmoothContacts(contacts, cut.EndsAtStart(), ballDistance_);
  return contacts;
}

bool krBladeApproach::Touch(const Obstacles& surfaces, const Point& normal, const Point& along, double gap,
                            double longest, cc::krStaticPos& tool) const {
  constexpr double kShortest = 0.05, kSteepest = 0.25;
  for (double share = along == Point() ? 0 : 1; share > kShortest; share /= 2) {
    cc::krStaticPos moved = tool;
    moved.point += along * share;
    const double out = GetWayOut(surfaces, moved, normal);
    if (out > 5 * tolerance_ + kSteepest * share * along.Length()) continue;
    tool.point = moved.point + normal * out;
    if (out > 0) return true;
    break;
  }
  return GoUpTo(surfaces, normal, gap, longest, tool);
}

void krBladeApproach::GoOut(const Obstacles& surfaces, const Point& direction, cc::krStaticPos& tool) const {
  const double out = GetWayOut(surfaces, tool, direction);
  if (out == 0) return;
  // What is touched at its foot, as a fillet, is left sooner along the tool.
  const double up = out > 2 * tolerance_ ? GetWayOut(surfaces, tool, tool.axis) : out;
  if (std::min(out, up) > ballDistance_ / 4) return;  // through the blade
  tool.point += up < out ? tool.axis * up : direction * out;
}

bool krBladeApproach::GoUpTo(const Obstacles& surfaces, const Point& normal, double gap, double longest,
                             cc::krStaticPos& tool) const {
  const double free = GetFreePart(surfaces, tool, normal * -longest);
  if (free == 0) {
    // By the tolerance of tilting, or as it was lifted out of a fillet to where the blade leans over.
    GoOut(surfaces, normal, tool);
    return true;
  }
  tool.point -= normal * (free < 1 ? longest * free : gap);
  return free < 1;
}

// A flank that the tool grazes above a fillet may run nearly along the fillet's normal. It is left sooner
// along the hub.
Point krBladeApproach::FindWayOffBlade(const Point& normal, const Point& up,
                                       const cc::krStaticPos& tool) const {
  const double out = GetWayOut(surfaces_, tool, normal);
  const Point aside = normal - up * up.Dot(normal);
  const double width = aside.Length();
  if (out <= 5 * tolerance_ || width < 0.1) return normal * out;
  const double beside = GetWayOut(surfaces_, tool, aside / width);
  return beside < out ? aside * (beside / width) : normal * out;
}

// Up off the hub, and back to the blade that may lean: each time there is less to do, but hardly less where
// the two meet at a sharp angle. At its foot a fillet is as flat as the hub.
std::optional<bool> krBladeApproach::StandOnFloor(const Point& normal, const Point& up, double longest,
                                                  double farthest, bool isTouching,
                                                  cc::krStaticPos& tool) const {
  constexpr int kMostSteps = 100;
  constexpr double kSteep = 0.7, kFlat = 0.95;
  const double shortest = tolerance_ / 10;
  const double steepness = std::clamp((kFlat - normal.Dot(up)) / (kFlat - kSteep), 0.0, 1.0);
  double left = longest * steepness;  // of the ways back
  // To and fro it may go far, and yet end near.
  const Point start = tool.point;
  const auto isTooFar = [&] { return Distance(start, tool.point) > farthest; };
  for (int i = 0; i < kMostSteps; ++i) {
    const double lift = GetWayOut(floor_, tool, up);
    // At the foot of a fillet it touches what it can.
    const bool isAtFoot = i > 0 && left <= shortest && steepness < 1;
    if (lift <= shortest) return isTouching || isAtFoot;
    tool.point += up * lift;
    if (isTooFar()) return {};
    if (i + 1 == kMostSteps) break;
    const Point way = FindWayOffBlade(normal, up, tool);
    const double out = way.Length();
    // So far it was not the blade's foot that it met, but something that it grazes above.
    if (out > 5 * tolerance_ + 4 * lift) return {};
    tool.point += way;
    if (isTooFar()) return {};
    if (out > 0 || left <= shortest) continue;
    const Point before = tool.point;
    isTouching = GoUpTo(surfaces_, normal, left, left, tool);
    left -= Distance(before, tool.point);
  }
  if (GetWayOut(surfaces_, tool, normal) > tolerance_ / 10) return {};
  return steepness < 1;
}

bool krBladeApproach::GoTowards(const Point& end, const Point& normal, cc::krStaticPos& tool) const {
  const Point way = end - tool.point;
  double share = GetFreePart(obstacles_, tool, way);
  // Between the places where it was tilted, the tool may graze something that it leaves on its way.
  if (share == 1 || (share == 0 && !IsTouching(obstacles_, {end, tool.axis, tool.reference}))) {
    tool.point = end;
    return true;
  }
  // The end is free. What lies before it need not be, where blades are twisted.
  constexpr double kShortest = 0.05;
  for (; share > kShortest; share /= 2) {
    const cc::krStaticPos moved(tool.point + way * share, tool.axis, tool.reference);
    if (GetWayOut(surfaces_, moved, normal) > tolerance_ / 10) continue;
    tool.point = moved.point;
    break;
  }
  return false;
}

bool krBladeApproach::KeepOff(const krToolPosition& position, const Contacts& contacts,
                              cc::krStaticPos& tool) const {
  const Contact contact = contacts.empty() ? Contact() : GetContact(contacts, position.GetHeight());
  if (IsKnown(contact)) {
    GoOut(surfaces_, contact.normal.Normalized(), tool);
    GoOut(floor_, position.GetHubDir(), tool);
  }
  const double out = GetWayOut(clamps_, tool, tool.axis);
  tool.point += tool.axis * out;
  return out > 0;
}

bool krBladeApproach::IsFree(const cc::krStaticPos& tool, const cc::krStaticPos& there) const {
  const bool isFree = std::ranges::none_of(obstacles_, [&](const krToolObstacle& obstacle) {
    return IsTouching({obstacle}, tool) && !IsTouching({obstacle}, there);
  });
  return isFree && std::ranges::all_of(floor_, [&](const krToolObstacle& floor) {
           return floor.GetWayOut(tool, tool.axis) <= tolerance_ / 10;
         });
}

bool krBladeApproach::IsWayFree(const cc::krDynamicPos& way) const {
  return std::ranges::none_of(clamps_, [&](const krToolObstacle& clamp) {
    return cc::CheckMove(*clamp.mesh, clamp.tool->GetPrimitives(), way);
  });
}

krBladeApproach::Arrival krBladeApproach::MoveToBlade(const krToolPosition& position,
                                                      const Contacts& contacts, cc::krStaticPos& tool) const {
  if (contacts.empty()) return {};
  const Contact contact = GetContact(contacts, position.GetHeight());
  if (!IsKnown(contact)) return {};
  const Point normal = contact.normal.Normalized();
  const double lean = tool.axis.Dot(normal);  // the sine
  // Beyond the ends of the blade the tool goes back to where its ball is.
  const double disc = discRadius_ * contact.share;
  const double gap = disc * (1 - std::sqrt(std::max(0.0, 1 - lean * lean)));
  const Point along = GetWayAlong(tool.axis, contact) * (contact.share * contact.slide);
  // Surfaces bend, and a tool that stays above the place comes down onto it.
  const double above = std::max(0.0, disc * lean - along.Length());
  const double longest = 1.6 * gap + above + 2 * tolerance_;

  cc::krStaticPos moved = tool;
  bool isTouching = Touch(surfaces_, normal, along, gap, longest, moved);
  const double farthest = longest + Distance(tool.point, moved.point);
  if (const auto isStanding =
          StandOnFloor(normal, position.GetHubDir(), longest, farthest, isTouching, moved)) {
    isTouching = *isStanding;
  } else {  // something above the tip is in the way
    moved = tool;
    Obstacles all = surfaces_;
    all.insert(all.end(), floor_.begin(), floor_.end());
    isTouching = Touch(all, normal, along, gap, longest, moved);
  }
  const cc::krStaticPos start = tool;
  const bool isThere = GoTowards(moved.point, normal, tool);
  return {.isTouching = (isTouching && isThere) || contact.share < 1 || IsTouching(grownSurfaces_, tool),
          .meetsClamp = !isThere && GetFreePart(clamps_, start, moved.point - start.point) < 1};
}

}  // namespace RotConfSpace
