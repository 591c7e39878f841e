/*
 * Turns the faces, curves and points read from a CAD file into those of a job, scaled by one
 * factor. Faces are built in parallel in the units of the file, then scaled and appended in their
 * order; those that can't be built are counted, and the user is warned. Chains of curves are
 * joined into one spline each, with exact lines and arcs beside it where they lie flat.
 * GetFileUnits and GetUnitFactor give callers the units and the factor to pass in.
 */
#include "cadimport/addcadmodel.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/buildcontours.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "mathdef/krmatrix.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/messagebox.h"

namespace {

using kit::exchange::CurveChain;
using kit::exchange::CurveKind;
using kit::exchange::ModelCurve;
using Contour = cadcam::kr2dContour<double>;
using Point2d = cadcam::krTPoint2d<double>;

// With its loops in the parameter plane; borders in space are dropped onto it, from no farther off than the
// tolerance.
void AddFace(const kit::exchange::ModelFace& face, double tolerance, krSurfArrayInt& surfaces) {
  krSurfaceInt surface(face.surface);
  surface.SetReversed(face.isReversed);
  // Borders in space take precedence over loops if a face has both. A face with neither keeps its
  // whole surface.
  if (!face.borders.empty()) {
    std::vector<std::vector<krCurveInt>> borders;
    for (const std::vector<kit::Curve>& border : face.borders) {
      borders.emplace_back();
      for (const kit::Curve& curve : border) borders.back().emplace_back(curve, krCurveSpace::euclidean3d);
    }
    surfaces.AddTrimmedSurfaceFromPieces(surface, borders, {true, true, true}, tolerance);
  } else if (!face.loops.empty()) {
    std::vector<krCurveInt> loops;
    for (const kit::Curve& loop : face.loops) loops.emplace_back(loop, krCurveSpace::parameterUV);
    surfaces.AddTrimmedSurface(surface, loops, {});
  } else {
    surfaces.AddSurface(surface);
  }
}

bool IsInPlaneOfConstantZ(const ModelCurve& curve) {
  const kit::Interval domain = curve.curve.GetDomain();
  // The ends alone aren't enough: a half circle standing upright on its diameter has both at one
  // height, but its middle is a radius away.
  const double z = kit::Evaluate(curve.curve, 0.5 * (domain.low + domain.high)).z;
  return std::abs(kit::GetStart(curve.curve).z - z) <= 1e-12 &&
         std::abs(kit::GetEnd(curve.curve).z - z) <= 1e-12;
}

Contour::Element MakeElement(const ModelCurve& curve) {
  const kit::Point start = kit::GetStart(curve.curve), end = kit::GetEnd(curve.curve);
  const Point2d from(start.x, start.y), to(end.x, end.y);
  if (curve.kind == CurveKind::Line) return misc::MakeAutoPointer<cadcam::kr2dLine<double>>(from, to);
  const Point2d centre(curve.centre.x, curve.centre.y);
  // An axis that points down means that the arc runs clockwise when seen from above.
  const bool isClockwise = curve.axis.z < 0;
  // Start and end of a full circle coincide and couldn't tell it from an empty arc, so it is given
  // by its sweep.
  if (kit::IsClosed(curve.curve)) {
    return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(centre, (from - centre).Length(), 0.0,
                                                          isClockwise ? -360.0 : 360.0);
  }
  return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(centre, from, to, isClockwise);
}

krCurveInt::Geometry MakePlanarGeometry(const CurveChain& chain) {
  const bool isPlanar = std::all_of(chain.begin(), chain.end(), [](const ModelCurve& curve) {
    return curve.kind != CurveKind::Other && IsInPlaneOfConstantZ(curve);
  });
  if (!isPlanar) return {};
  if (chain.size() == 1) return MakeElement(chain[0]);
  Contour loose;
  for (const ModelCurve& curve : chain) loose.AddGeometry(MakeElement(curve));
  // More than one contour means that the pieces don't meet in the plane; the curve then goes
  // without planar geometry.
  const std::vector<Contour> contours = cadcam::kr2dGeometryUtils::BuildContours(loose, 1e-12);
  if (contours.size() != 1) return {};
  return misc::MakeAutoPointer<const Contour>(contours[0]);
}

krCurveInt MakeCurve(const CurveChain& chain, double factor) {
  std::vector<kit::Curve> pieces;
  for (const ModelCurve& curve : chain) pieces.push_back(curve.curve);
  kit::Curve curve = pieces.size() == 1 ? std::move(pieces[0]) : kit::Join(pieces).value;
  // Scaling the control points scales the whole spline; weights, degree and knots don't depend on
  // its size.
  for (cadcam::krControlPoint& p : curve.points) p = {factor * p.x, factor * p.y, factor * p.z, p.weight};
  // The planar geometry is made from the unscaled chain, so with any other factor it would no
  // longer match the spline.
  return krCurveInt(curve.points, static_cast<short>(curve.degree), curve.knots, krCurveSpace::euclidean3d,
                    factor == 1 ? MakePlanarGeometry(chain) : krCurveInt::Geometry());
}

// What lacks something looks like what was read.
void WarnOfMissingParts(size_t missingFaces, size_t count, const kit::exchange::CadModel& model) {
  if (missingFaces > 0)
    os::ShowWarning(std::to_wstring(missingFaces) + L" of " + std::to_wstring(count) +
                    L" faces could not be converted");
  if (model.emptyBorders > 0)
    os::ShowWarning(std::to_wstring(model.emptyBorders) +
                    L" of the faces' borders have no length in the file: holes may be missing");
  if (model.lostPlacements > 0)
    os::ShowWarning(
        std::to_wstring(model.lostPlacements) +
        L" placements in the assembly could not be read: parts are missing, or not in their place");
}

}  // namespace

size_t AddCadModel(const kit::exchange::CadModel& model, double factor, const krCadGeometry& target) {
  std::vector<krSurfArrayInt> surfaces(model.faces.size());  // one in each, or none
  // Each call writes to its own element alone, so no lock is needed. Appending waits until all are
  // done, which keeps the order of the file.
  misc::krParallelForEach({}, surfaces, [&](auto&, size_t k) {
    const auto add = [&](double tolerance) {
      try {
        // The tolerances are in mm but the face is still in units of the file: for inches, 1e-3
        // becomes 1e-3 / 25.4.
        AddFace(model.faces[k], tolerance / model.unit, surfaces[k]);
        surfaces[k].ScaleSurface(0, factor);
        return true;
      } catch (const misc::krException&) {
        // Clears what a failed attempt may have left. The second attempt starts empty, and an
        // element that stays empty counts as failed below.
        surfaces[k] = {};
        return false;
      }
    };
    // The looser one is tried for borders only, as AddFace doesn't use the tolerance for loops.
    constexpr double kTolerance = 1e-3, kLooseTolerance = 0.05;  // mm
    // Modellers let some fillets end at curves that lie beside them.
    if (!add(kTolerance) && !model.faces[k].borders.empty()) add(kLooseTolerance);
  });
  size_t failed = model.failedFaces;
  for (const krSurfArrayInt& added : surfaces) {
    target.surfaces.Append(added);
    failed += added.Size() == 0;
  }
  // Faces that failed in reading aren't among model.faces: with 98 faces there and 2 failed, the
  // total is 100.
  WarnOfMissingParts(failed, model.faces.size() + model.failedFaces, model);
  for (const CurveChain& chain : model.curves) target.curves.AddCurve(MakeCurve(chain, factor));
  for (const kit::Point& p : model.points) target.points.push_back(factor * p);
  return failed;
}

measures::krUnitsFactory::Units GetFileUnits(const kit::exchange::CadModel& model) {
  // Metric units are powers of ten in mm: 1 gives 0 and 1000 gives 3, while 25.4 gives 1.405 and a
  // foot, 304.8, gives 2.484.
  const double power = std::log10(model.unit);
  return std::abs(power - std::round(power)) < 1e-6 ? measures::krUnitsFactory::Metric
                                                    : measures::krUnitsFactory::Inch;
}

double GetUnitFactor(const kit::exchange::CadModel& model, measures::krUnitsFactory::Units units) {
  // A file in feet that goes to inches gets 304.8 / 25.4 = 12.
  return units == measures::krUnitsFactory::Inch ? model.unit / measures::krUnitsFactory::InchToMetric()
                                                 : model.unit;
}
