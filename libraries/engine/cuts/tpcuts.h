// The cuts that a toolpath strategy makes: passes of slices of contours of points.
//
// Strategies fill these lists, the stages of TPCreator tilt them and turn every contour into a section of the
// toolpath. One thread fills a contour; nothing here takes a lock.
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <vector>

#include "cadcam/toolpath/krcncmove.h"
#include "cadcam/toolpath/krtpsection.h"
#include "mathdef/krframe3d.h"
#include "misc/krautopointer.h"
#include "platform/os/largepages.h"

// Where the tool stands, and how it gets there from the point before. Positions are those of the tool's tip
// in the job's coordinates; strategies that work in coordinates of their own convert them before the stages
// run.
struct CIntersectionPoint {
  using Point = cadcam::krCNCMove::Point;
  using Vector = cadcam::krCNCMove::Vector;

  static constexpr double kNoContact = -1;

  CIntersectionPoint() = default;
  // The tool axis must have unit length. It is the normal as well.
  CIntersectionPoint(const Point& newPosition, const Vector& newToolAxis, double newFeedRatePercent = 100)
      : position(newPosition),
        toolAxis(newToolAxis),
        normal(newToolAxis),
        feedRatePercent(static_cast<float>(newFeedRatePercent)) {}

  bool HasSideAngle() const { return sideAngle != cadcam::kr6axMove::kNoSideAngle; }
  // The point one unit further along the tool axis.
  Point GetOffsetPoint() const { return position + Point(toolAxis); }

  // Small members last: ten million points are an ordinary path.
  Point position;
  Vector toolAxis{0, 0, 1}, normal{0, 0, 1};
  double u = 0, v = 0;  // parameters on the surface that the point was made from
  double sideAngle = cadcam::kr6axMove::kNoSideAngle;  // radians, as in kr6axMove
  double contactIndex = kNoContact;                    // of the contact that belongs to the point
  float feedRatePercent = 100;
  bool markFlag = false;     // the tool comes here in rapid motion
  bool isColliding = false;  // found to touch what must not be touched, and left so
  bool marker = false;       // set by the strategy to find the point again
};

// Origin at the position, main axis along the tool; the reference axis is the tool's side, or the world x
// axis where the point has no side angle.
cadcam::krFrame3d GetPointFrame(const CIntersectionPoint& point);

// One run of points without a break: a cut, or a link between cuts.
struct CContour : cadcam::krTPGenericAttributes {
  CContour() = default;
  explicit CContour(const cadcam::krTPGenericAttributes& attributes) : krTPGenericAttributes(attributes) {}

  bool IsEmpty() const { return points.empty(); }
  void AddTail(const CIntersectionPoint& point) {
    if (points.size() == points.capacity()) os::ReserveLarge(points, points.size() + 1);
    points.push_back(point);
  }
  // The unit direction of motion at the start or at the end, zero where all points coincide.
  CIntersectionPoint::Vector GetMoveDirUnit(bool atStart) const;

  std::vector<CIntersectionPoint> points;
  // Cuts that belong together have the same tags; the linker chooses its links by them.
  uint64_t groupTag = 0, sequenceTag = 0;
  static constexpr uint32_t kLeadIn = 1, kLeadOut = 4;
  std::optional<uint32_t> sectionKind;  // of leads
  std::optional<double> leadValue;      // scales the feed rate of a lead
  std::optional<uint32_t> linkType;     // as in krTPLink; none: the contour cuts
  bool isConverted = false;             // the points are in the job's coordinates already
};

inline void MakeContourALink(CContour& contour, uint32_t type) {
  contour.linkType = type;
}

// Lists, so that whoever walks them can put links between contours.
using ContourList = std::list<misc::krAutoPointer<CContour>>;

class slice {
 public:
  ContourList& GetContList() { return contours_; }
  const ContourList& GetContList() const { return contours_; }

 private:
  ContourList contours_;
};

class pass {
 public:
  std::list<slice>& GetSliceList() { return slices_; }
  const std::list<slice>& GetSliceList() const { return slices_; }

 private:
  std::list<slice> slices_;
};

class TPCuts {
 public:
  std::list<pass>& GetPassList() { return passes_; }
  const std::list<pass>& GetPassList() const { return passes_; }

 private:
  std::list<pass> passes_;
};

// Calls function(contour) for all contours in their order, also for empty ones. It may change them.
template <class Function>
void ForEachContour(const TPCuts& cuts, const Function& function) {
  for (const pass& cutsPass : cuts.GetPassList()) {
    for (const slice& cutsSlice : cutsPass.GetSliceList()) {
      for (const auto& contour : cutsSlice.GetContList()) function(*contour);
    }
  }
}
