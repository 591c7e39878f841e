#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

#include <algorithm>
#include <cmath>

#include "collision/checking/krcheckcolltool.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

// Seen along an edge of a blade that rises from the hub, a disc of radius 1 is an ellipse. How far does it
// reach towards the edge?
double GetWidth(const Point& axis, const Point& normal, const Point& hubDir) {
  const double lean = axis.Dot(normal);
  const Point edge = hubDir - normal * normal.Dot(hubDir);
  if (edge.SquaredLength() < 1e-6) return std::sqrt(std::max(0.0, 1 - lean * lean));  // above the blade
  const double least = std::abs(axis.Dot(edge.Normalized()));
  const double offEdge = 1 - least * least;  // the square of how far the axis leans off the edge
  const double cosine2 = offEdge > 1e-12 ? std::min(1.0, lean * lean / offEdge) : 0;
  return least / std::sqrt(least * least * (1 - cosine2) + cosine2);
}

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

// Blades are made of flat triangles: the mean of what is this near tells where they are without steps.
void SmoothNormals(krBladeApproach::Contacts& contacts, bool isClosed, double reach) {
  const krBladeApproach::Contacts given = contacts;
  const auto count = static_cast<int>(given.size());
  const double length = given.back().height - given.front().height;
  for (int i = 0; i < count; ++i) {
    Point sum = given[i].normal;
    for (const int step : {-1, 1}) {
      for (int k = i + step; isClosed ? std::abs(k - i) < count : k >= 0 && k < count; k += step) {
        const int turns = k < 0 ? -1 : k >= count ? 1 : 0;
        const krBladeApproach::Contact& other = given[k - turns * count];
        const double way = std::abs(other.height + turns * length - given[i].height);
        if (way >= reach) break;
        sum += other.normal * (1 - way / reach);
      }
    }
    if (sum != Point()) contacts[i].normal = sum.Normalized();
  }
}

krBladeApproach::Contact GetContact(const krBladeApproach::Contacts& contacts, double height) {
  const auto next = std::ranges::lower_bound(contacts, height, {}, &krBladeApproach::Contact::height);
  if (next == contacts.begin()) return contacts.front();
  if (next == contacts.end()) return contacts.back();
  const krBladeApproach::Contact &a = *std::prev(next), &b = *next;
  const double share = (height - a.height) / (b.height - a.height);
  return {height, a.normal * (1 - share) + b.normal * share, std::lerp(a.share, b.share, share)};
}

}  // namespace

double krBladeApproach::GetShare(double gap) const {
  return 1 - std::clamp((gap - tolerance_) / (0.25 * ballDistance_), 0.0, 1.0);
}

krBladeApproach::Contacts krBladeApproach::FindContacts(const krCut& cut,
                                                        const krContactAndNormalFinder& finder) const {
  Contacts contacts;
  for (const auto& position : cut) {
    const Point& center = position->GetSphereCenter();
    const auto place = finder.FindNearestBladePoint(center);
    const Point way = place ? center - *place : Point();
    const double distance = way.Length();
    Contact contact{position->GetHeight(), {}, 0};
    if (distance > 0) contact = {position->GetHeight(), way / distance, GetShare(distance - ballDistance_)};
    if (hubDistance_) {
      const double onHub = GetShare(finder.GetHeightAboveHub(center) - *hubDistance_) * (1 - contact.share);
      contact.normal = contact.normal * contact.share + position->GetHubDir() * onHub;
      contact.share += onHub;
    }
    if (contact.normal.SquaredLength() > 1e-6) {
      contact.normal = contact.normal.Normalized();
      contacts.push_back(contact);
    }
  }
  if (!contacts.empty()) SmoothNormals(contacts, cut.IsClosed(), ballDistance_ / 4);
  return contacts;
}

bool krBladeApproach::MoveToBlade(const krToolPosition& position, const Contacts& contacts,
                                  cc::krStaticPos& tool) const {
  if (contacts.empty()) return true;
  const Contact contact = GetContact(contacts, position.GetHeight());
  if (contact.normal.SquaredLength() < 1e-6) return true;  // between two blades
  const Point towards = contact.normal.Normalized() * -1;
  // Beyond the ends of the blade the tool goes back to where its ball is.
  const double expected =
      discRadius_ * (1 - GetWidth(tool.axis, towards, position.GetHubDir())) * contact.share;
  if (expected < tolerance_ / 10) return true;
  // Surfaces bend; and above the blade's tip there is nothing to touch.
  const double longest = 1.6 * expected + 2 * tolerance_;
  double way = 0;
  for (const double farthest : {1.1 * expected + tolerance_, 2 * longest}) {
    cc::krStaticPos begin = tool;
    begin.point += towards * way;
    const double free = GetFreePart(surfaces_, begin, towards * (farthest - way));
    way = std::lerp(way, farthest, free);
    if (free < 1) break;
  }
  const bool isTouching = way <= longest;
  if (!isTouching) way = std::lerp(longest, expected, way / longest - 1);
  const double free = GetFreePart(obstacles_, tool, towards * way);
  tool.point += towards * (way * free);
  return !isTouching || free == 1 || std::ranges::any_of(grownSurfaces_, [&](const krToolObstacle& surface) {
    return cc::CheckPosition(*surface.mesh, surface.tool->GetPrimitives(), tool);
  });
}

}  // namespace RotConfSpace
