/*
 * Turns pieces into contours in the plane of radius and height, and uses them to tell which cut
 * pieces may become whole. GetContour gives the side of one piece; GetProfileContour strings the
 * sides together in the order of the list and closes them over the axis. ReplaceTruncatedByPlain
 * then tests the side of each whole shape against that closed profile.
 */
#include "collision/primitives/piececontour.h"

#include <cmath>

#include "cadcam/contours/kr2dgeometrypolygonizer.h"
#include "cadcam/contours/krpointlocation.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "collision/primitives/krprimitivevector.h"
#include "misc/krexception.h"

namespace cc {

namespace {

using Contour = cadcam::kr2dContour<double>;
using Point = Contour::Point;

Contour::Element MakeLine(const Point& start, const Point& end) {
  return misc::MakeAutoPointer<cadcam::kr2dLine<double>>(start, end);
}

constexpr double kSlack = 1e-12;

}  // namespace

Contour GetContour(const krCollPiece& piece) {
  if (piece.bore) {
    throw misc::krException(0, L"ContourFromPrimitiveGetter -> not implemented for CollisionHollowGeometry");
  }
  RefuseMesh(piece, L"ContourFromPrimitiveGetter -> not implemented for krCollMesh");
  Contour contour;
  const auto arc = piece.GetArc();
  if (!arc) {
    contour.AddGeometry(MakeLine({piece.GetBottomRadius(), piece.z}, {piece.GetTopRadius(), piece.GetTop()}));
    return contour;
  }
  krCollCut range = piece.GetRange();
  if (piece.As<krCollLens>()) range.upper /= 2;
  // The arc counts its heights from the frame, which for a cut piece is the bottom of the whole
  // shape and not piece.z. The centre and both ends need the same shift.
  const Point centre(arc->centreRadius, piece.GetFrameHeight() + arc->centreHeight);
  const auto getEnd = [&](double height) {
    return Point(arc->GetRadiusAt(height), piece.GetFrameHeight() + height);
  };
  contour.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dArc<double>>(centre, getEnd(range.lower),
                                                                     getEnd(range.upper), false));
  return contour;
}

Contour krPrimitiveVector::GetProfileContour() const {
  Contour profile;
  // The slack lets a gap of just the tolerance still get its line. With 0.01, a gap of 0.02 is
  // bridged and one of 0.005 stays open.
  const double widestGap = tolerance_.GetValue() - kSlack;
  for (const krCollPiece& piece : pieces_) {
    const Contour side = GetContour(piece);
    if (!profile.GetElements().empty() &&
        Distance(profile.GetEndPoint(), side.GetStartPoint()) >= widestGap) {
      profile.AddGeometry(MakeLine(profile.GetEndPoint(), side.GetStartPoint()));
    }
    profile.AppendContour(side);
  }
  const Point start = profile.GetStartPoint(), end = profile.GetEndPoint();
  const Point bottom(0, start.y), top(0, end.y);
  auto& elements = profile.GetElements();
  // A cylinder of radius 5 from 0 to 10 becomes (0,0), (5,0), (5,10), (0,10) and back to (0,0). An
  // end that lies on the axis already needs no line.
  if (std::abs(start.x) > kSlack) elements.insert(elements.begin(), MakeLine(bottom, start));
  if (std::abs(end.x) > kSlack) elements.push_back(MakeLine(end, top));
  if (std::abs(end.y - start.y) > kSlack) elements.push_back(MakeLine(top, bottom));
  return profile;
}

void krPrimitiveVector::ReplaceTruncatedByPlain() {
  std::vector<krCollPiece> pieces = pieces_;
  try {
    std::optional<cadcam::krPointLocator> profile;
    for (krCollPiece& piece : pieces) {
      if (!piece.cut) continue;
      // Comes from pieces_, which stays unchanged until the swap, so no piece is measured against
      // one that was replaced before it.
      if (!profile) profile.emplace(GetProfileContour());
      krCollPiece full = piece;
      full.z = piece.GetFrameHeight();
      full.cut.reset();
      full.hasFreeBottomRim = full.hasFreeTopRim = false;
      const double tolerance = tolerance_.GetValue();
      const auto side = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(GetContour(full), tolerance);
      const auto isInside = [&](const Point& point) {
        return profile->GetPointLocation(point, tolerance) != cadcam::PointLocation::Outside;
      };
      if (std::all_of(side.GetPoints().begin(), side.GetPoints().end(), isInside)) piece = full;
    }
  } catch (const misc::krException&) {
    return;  // a profile that can't be told leaves every piece as it is
  }
  pieces_.swap(pieces);
}

}  // namespace cc
