/*
 * Turns curves and faces of the modeller into NURBS curves and surfaces. Planes, cylinders, cones,
 * spheres, tori and sweeps are built directly from a profile or corner points; splines are copied
 * pole by pole, offsets are followed, and other kinds go through GeomConvert. A surface is then
 * checked and, if it is closed, led on as far as the face reaches. Where the modeller measures in
 * angles, a ParameterMap built from the same snapped angles as the arc goes with the result,
 * because rational arcs run at another speed. Failures leave as Standard_Failure, so no half-built
 * result comes back.
 */
#include "nurbs/opencascade/convertsurface.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box2d.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Cone.hxx>
#include <gp_Cylinder.hxx>
#include <gp_Elips.hxx>
#include <gp_Pln.hxx>
#include <gp_Sphere.hxx>
#include <gp_Torus.hxx>
#include <numbers>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/opencascade/followoffset.h"

namespace kit::exchange {
namespace {

constexpr double kPi = std::numbers::pi;

// Being noreturn, it can end a branch of a function that has to return a value.
[[noreturn]] void Fail(const char* reason) {
  throw Standard_Failure(reason);
}

// Nearly a full turn is one, and what is nearly a quarter turn, too: borders of neighbours then meet exactly.
// No more than one turn: Extend adds the others.
Interval SnapAngles(Interval range) {
  // Within 1e-9 of a multiple of a quarter turn the angle becomes that multiple: 1.5707963268
  // turns into exactly 0.5 * kPi, while 1.57 stays as it is.
  const auto snap = [](double angle) {
    const double quarters = std::round(angle / (0.5 * kPi)) * 0.5 * kPi;
    return std::abs(angle - quarters) < 1e-9 ? quarters : angle;
  };
  // The upper end is limited from the snapped lower one, so {0, 7} gives {0, 2 * kPi}.
  // ParameterMap recognises a full turn by this length and only then counts on into further turns.
  const double low = snap(range.low);
  return {low, std::min(snap(range.high), low + 2 * kPi)};
}

// Around the origin with radius 1. Callers scale and place its points but keep the weights, since
// an affine map of a rational curve changes positions only.
Curve MakeUnitArc(const Interval& angles) {
  constexpr double kDegrees = 180 / kPi;
  Result<Curve> arc = MakeEllipticArc({}, 1, 1, angles.low * kDegrees, angles.high * kDegrees);
  if (arc.status != Status::Success) Fail("a surface without an angle");
  return std::move(arc.value);
}

// Axes of an elementary surface as plain points. The third is stored rather than derived from the
// others, because in a left-handed system it is the opposite of x cross y.
struct AxisSystem {
  Point origin, x, y, z;
  explicit AxisSystem(const gp_Ax3& axes)
      : origin(Get(axes.Location())),
        x(Get(axes.XDirection())),
        y(Get(axes.YDirection())),
        z(Get(axes.Direction())) {}
};

// Only u gets a map here, since only u is an angle in every case. Callers whose profile is an arc
// as well must set v afterwards.
ConvertedSurface Revolve(const Point& origin, const Point& axis, const Interval& angles,
                         const Curve& profile) {
  constexpr double kDegrees = 180 / kPi;
  Result<Surface> surface =
      MakeRevolvedSurface(origin, axis, profile, angles.low * kDegrees, angles.high * kDegrees);
  if (surface.status != Status::Success) Fail("a surface without an angle");
  return {std::move(surface.value), ParameterMap(angles.low, angles.high), {}};
}
// Left-handed systems turn the other way.
ConvertedSurface Revolve(const AxisSystem& system, const Interval& angles, const Curve& profile) {
  // The cross product makes u turn from x towards y, as in the modeller, while the profiles still
  // measure height along z. With z as the axis, a left-handed surface would run backwards in u.
  return Revolve(system.origin, system.x.Cross(system.y), angles, profile);
}

// In the plane of the first and the third axis; its parameter is a length.
Curve MakeStraightProfile(const AxisSystem& system, const Interval& range, double radius, double radiusStep,
                          double heightStep) {
  // For a cone of radius 10 and half angle 30 degrees, v = 4 lies at radius 10 + 4 * 0.5 = 12 and
  // height 4 * 0.866 = 3.46.
  const auto place = [&](double v) {
    return system.origin + (radius + v * radiusStep) * system.x + v * heightStep * system.z;
  };
  Curve line = MakeLine(place(range.low), place(range.high));
  // With the range itself as knots, the parameter of the line equals v of the modeller, and v
  // needs no map.
  line.knots = {range.low, range.low, range.high, range.high};
  return line;
}

// The arc's x leads away from the axis and its y along it. A torus has its major radius as
// distance; a sphere has 0, so that angle 0 lies on the equator.
Curve MakeRoundProfile(const AxisSystem& system, const Interval& angles, double distance, double radius) {
  Curve arc = MakeUnitArc(angles);
  for (cadcam::krControlPoint& p : arc.points) {
    const Point onArc = ToPoint(p);
    p = ToControlPoint(system.origin + (distance + radius * onArc.x) * system.x + radius * onArc.y * system.z,
                       p.weight);
  }
  return arc;
}

// Changes the spline it is given, so it must be the caller's own and not one that a face still
// uses.
Surface ConvertSpline(const Handle(Geom_BSplineSurface) & spline) {
  // A periodic spline lists fewer poles than its knots and degree call for in an ordinary one.
  // This must come before any count below is read.
  if (spline->IsUPeriodic()) spline->SetUNotPeriodic();
  if (spline->IsVPeriodic()) spline->SetVNotPeriodic();
  // Without them the modeller's weights are those of no one.
  const bool hasWeights = spline->IsURational() || spline->IsVRational();
  Surface surface{spline->UDegree(),
                  spline->VDegree(),
                  static_cast<size_t>(spline->NbUPoles()),
                  static_cast<size_t>(spline->NbVPoles()),
                  {},
                  {},
                  {}};
  // The modeller counts from 1. The inner loop runs over v, the order of the net in all surfaces
  // built here.
  for (int i = 1; i <= spline->NbUPoles(); ++i) {
    for (int j = 1; j <= spline->NbVPoles(); ++j) {
      surface.net.push_back(ToControlPoint(Get(spline->Pole(i, j)), hasWeights ? spline->Weight(i, j) : 1));
    }
  }
  // The modeller keeps each knot once with its multiplicity, ours repeats it: 0 and 1, three times
  // each, become 0 0 0 1 1 1.
  for (int i = 1; i <= spline->NbUKnots(); ++i) {
    surface.knotsU.insert(surface.knotsU.end(), static_cast<size_t>(spline->UMultiplicity(i)),
                          spline->UKnot(i));
  }
  for (int i = 1; i <= spline->NbVKnots(); ++i) {
    surface.knotsV.insert(surface.knotsV.end(), static_cast<size_t>(spline->VMultiplicity(i)),
                          spline->VKnot(i));
  }
  return surface;
}

// The piece of the curve that a sweep needs; all of it where that goes on past the seam of a closed spline.
// Borders may end a hair beyond an open one.
ConvertedCurve ConvertProfile(const Handle(Geom_Curve) & source, const Interval& range) {
  const Interval whole{source->FirstParameter(), source->LastParameter()};
  if (!source->IsPeriodic())
    return ConvertCurve(source, {std::max(range.low, whole.low), std::min(range.high, whole.high)});
  // A periodic spline over 0 to 1 and a face from 0.8 to 1.3 give the whole spline;
  // ExtendAcrossSeams adds the rest later. Circles and ellipses take the range as it is, since
  // their arcs can start at any angle.
  const bool crossesSeam = range.low < whole.low || range.high > whole.high;
  const bool isSpline = GeomAdaptor_Curve(source).GetType() == GeomAbs_BSplineCurve;
  return ConvertCurve(source, crossesSeam && isSpline ? whole : range);
}

// Leads a closed surface on past its seam, as far as the face goes.
Surface ExtendU(Surface surface, const Interval& range) {
  // Works on the surface's own parameters, so angles must have gone through their ParameterMap
  // before.
  const Interval domain = surface.GetDomainU();
  // Loops round the whole surface are often a little longer than that.
  const double margin = (range.GetLength() > domain.GetLength() ? 1e-3 : 1e-6) * domain.GetLength();
  // On a domain from 0 to 1, a range of 0 to 1.0005 is longer than the whole and counts as
  // covered; 0.5 to 1.0005 is not, and gets extended.
  if (range.low >= domain.low - margin && range.high <= domain.high + margin) return surface;
  // An open surface has nothing to go on with. It stays as it is, and ConvertedSurface::Apply
  // clamps parameters to its end.
  if (!IsClosedU(surface)) return surface;
  Result<Surface> extended = ExtendAlongU(surface, range);
  if (extended.status != Status::Success) Fail("a face that goes beyond its surface");
  return std::move(extended.value);
}

// Expects a range with finite ends and some length, as FaceRange::IsPartOfModel tests. The result
// is not yet checked and may still end at a seam; ConvertSurface does both.
ConvertedSurface Convert(const Handle(Geom_Surface) & source, const Interval& u, const Interval& v) {
  // The modeller trims surfaces to add a seam.
  if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(source))
    return Convert(trimmed->BasisSurface(), u, v);
  const GeomAdaptor_Surface adaptor(source);
  switch (adaptor.GetType()) {
    case GeomAbs_Plane: {
      const AxisSystem system(adaptor.Plane().Position());
      ConvertedSurface result;
      // Degree 1 both ways with the range as knots, so that u and v remain the lengths of the
      // modeller and both maps stay empty.
      result.surface = {1, 1, 2, 2, {}, {u.low, u.low, u.high, u.high}, {v.low, v.low, v.high, v.high}};
      for (const double x : {u.low, u.high}) {
        for (const double y : {v.low, v.high}) {
          result.surface.net.push_back(ToControlPoint(system.origin + x * system.x + y * system.y));
        }
      }
      return result;
    }
    case GeomAbs_Cylinder: {
      const gp_Cylinder cylinder = adaptor.Cylinder();
      const AxisSystem system(cylinder.Position());
      // No change of radius and one unit of height for each unit of v.
      return Revolve(system, SnapAngles(u), MakeStraightProfile(system, v, cylinder.Radius(), 0, 1));
    }
    case GeomAbs_Cone: {
      const gp_Cone cone = adaptor.Cone();
      const AxisSystem system(cone.Position());
      const double angle = cone.SemiAngle();
      return Revolve(system, SnapAngles(u),
                     MakeStraightProfile(system, v, cone.RefRadius(), std::sin(angle), std::cos(angle)));
    }
    case GeomAbs_Sphere:
    case GeomAbs_Torus: {
      // Here v is an angle too, the one along the profile, and needs the same snapping as u.
      const Interval angles = SnapAngles(v);
      const bool isSphere = adaptor.GetType() == GeomAbs_Sphere;
      const AxisSystem system(isSphere ? adaptor.Sphere().Position() : adaptor.Torus().Position());
      const double distance = isSphere ? 0 : adaptor.Torus().MajorRadius();
      const double radius = isSphere ? adaptor.Sphere().Radius() : adaptor.Torus().MinorRadius();
      ConvertedSurface result =
          Revolve(system, SnapAngles(u), MakeRoundProfile(system, angles, distance, radius));
      // Must be the angles the profile was made from, or border curves would drift off the
      // surface.
      result.v = ParameterMap(angles.low, angles.high);
      return result;
    }
    case GeomAbs_SurfaceOfRevolution: {
      const Handle(Geom_SurfaceOfRevolution) revolved = Handle(Geom_SurfaceOfRevolution)::DownCast(source);
      if (revolved.IsNull()) Fail("a sweep of an unknown class");
      // The curve already lies in its place in space, so no axis system is needed. Its map becomes
      // that of v and changes nothing unless the curve is a circle or an ellipse.
      const ConvertedCurve profile = ConvertProfile(revolved->BasisCurve(), v);
      ConvertedSurface result = Revolve(Get(revolved->Axis().Location()), Get(revolved->Axis().Direction()),
                                        SnapAngles(u), profile.curve);
      result.v = profile.parameters;
      return result;
    }
    case GeomAbs_SurfaceOfExtrusion: {
      const Handle(Geom_SurfaceOfLinearExtrusion) extruded =
          Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(source);
      if (extruded.IsNull()) Fail("a sweep of an unknown class");
      const ConvertedCurve profile = ConvertProfile(extruded->BasisCurve(), u);
      const Point direction = Get(extruded->Direction());
      ConvertedSurface result;
      result.u = profile.parameters;
      // The profile gives degree and knots in u. In v the surface is straight, and its parameter
      // is the length along the unit vector of the direction.
      result.surface = {
          profile.curve.degree,          1, profile.curve.points.size(), 2, {}, profile.curve.knots,
          {v.low, v.low, v.high, v.high}};
      // Each point of the profile yields two of the net, low before high, with the same weight.
      for (const cadcam::krControlPoint& p : profile.curve.points) {
        for (const double height : {v.low, v.high}) {
          result.surface.net.push_back(ToControlPoint(ToPoint(p) + height * direction, p.weight));
        }
      }
      return result;
    }
    case GeomAbs_OffsetSurface: {
      const Handle(Geom_OffsetSurface) offset = Handle(Geom_OffsetSurface)::DownCast(source);
      if (offset.IsNull()) Fail("an offset of an unknown class");
      // That of a cylinder is another one.
      const Handle(Geom_Surface) same = offset->Surface();
      if (!same.IsNull()) return Convert(same, u, v);
      return {FollowOffset(source, u, v), {}, {}};
    }
    default: {
      const Handle(Geom_BSplineSurface) spline = Handle(Geom_BSplineSurface)::DownCast(source);
      if (!spline.IsNull()) {
        // Copied because ConvertSpline may remove the periodicity in place, and this spline
        // belongs to the shape. It is converted whole, whatever the range.
        return {ConvertSpline(Handle(Geom_BSplineSurface)::DownCast(spline->Copy())), {}, {}};
      }
      // Cut first, so that only the range in use is converted. The handle owns the new surface.
      const Handle(Geom_Surface) piece =
          new Geom_RectangularTrimmedSurface(source, u.low, u.high, v.low, v.high);
      return {ConvertSpline(GeomConvert::SurfaceToBSplineSurface(piece)), {}, {}};
    }
  }
}

}  // namespace

// One piece for each quarter turn begun. The 1e-12 keeps rounding from turning a half turn into
// three pieces; a sweep of 0 gives none, which makes the map an identity.
ParameterMap::ParameterMap(double start, double end)
    : start_(start),
      sweep_(std::clamp(end - start, -2 * kPi, 2 * kPi)),
      pieces_(static_cast<int>(std::ceil(std::abs(sweep_) / (0.5 * kPi) - 1e-12))) {}

// Maps the arc to 0 to 1. For an arc from 0 to 90 degrees, 22.5 degrees is a share of 0.25 but
// comes out as 0.26, because a rational arc is not run through evenly; ends and middle of each
// piece stay in place.
double ParameterMap::Apply(double t) const {
  if (pieces_ == 0) return t;
  double share = (t - start_) / sweep_;
  const bool isFullTurn = std::abs(sweep_) > 2 * kPi - 1e-9;
  // Whole turns are split off and added again at the end: a share of 1.5 gives one turn and 0.5,
  // hence 1.5. Exactly 1 counts as the end of the first turn, not the start of the next. Arcs of
  // less than a turn clamp to their ends instead.
  const double turns = isFullTurn ? std::ceil(share) - 1 : 0;
  share = std::clamp(share - turns, 0.0, 1.0) * pieces_;
  // At the very end the share equals the number of pieces; the minimum keeps it in the last one.
  const double piece = std::min(std::floor(share), pieces_ - 1.0);
  // A symmetrical arc from -a to a has the angle w where tan(w / 2) = (2 s - 1) tan(a / 2).
  const double half = 0.5 * sweep_ / pieces_, angle = (2 * (share - piece) - 1) * half;
  return turns + (piece + 0.5 * (1 + std::tan(0.5 * angle) / std::tan(0.5 * half))) / pieces_;
}

ConvertedCurve ConvertCurve(const Handle(Geom_Curve) & source, const Interval& range) {
  const GeomAdaptor_Curve adaptor(source);
  ConvertedCurve result;
  switch (adaptor.GetType()) {
    case GeomAbs_Line:
      result.kind = CurveKind::Line;
      result.curve = MakeLine(Get(adaptor.Value(range.low)), Get(adaptor.Value(range.high)));
      // The parameter stays that of the modeller, as in MakeStraightProfile, so the map remains
      // empty.
      result.curve.knots = {range.low, range.low, range.high, range.high};
      return result;
    case GeomAbs_Circle:
    case GeomAbs_Ellipse: {
      const bool isCircle = adaptor.GetType() == GeomAbs_Circle;
      const gp_Ax2 axes = isCircle ? adaptor.Circle().Position() : adaptor.Ellipse().Position();
      const Interval angles = SnapAngles(range);
      const double radius = isCircle ? adaptor.Circle().Radius() : adaptor.Ellipse().MajorRadius();
      const double minorRadius = isCircle ? radius : adaptor.Ellipse().MinorRadius();
      const Point origin = Get(axes.Location()), x = Get(axes.XDirection()), y = Get(axes.YDirection());
      result.curve = MakeUnitArc(angles);
      for (cadcam::krControlPoint& p : result.curve.points) {
        const Point onArc = ToPoint(p);
        // A circle uses its radius twice, an ellipse one for each axis.
        p = ToControlPoint(origin + radius * onArc.x * x + minorRadius * onArc.y * y, p.weight);
      }
      result.parameters = ParameterMap(angles.low, angles.high);
      result.kind = isCircle ? CurveKind::Circle : CurveKind::Other;
      result.centre = origin;
      result.axis = Get(axes.Direction());
      return result;
    }
    case GeomAbs_OffsetCurve:
      result.curve = FollowOffset(source, range);
      return result;
    default: {
      // Trimming and conversion keep the parameters, so the map stays empty here too.
      const Handle(Geom_BSplineCurve) spline =
          GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(source, range.low, range.high));
      if (spline->IsPeriodic()) spline->SetNotPeriodic();
      result.curve.degree = spline->Degree();
      for (int i = 1; i <= spline->NbPoles(); ++i) {
        result.curve.points.push_back(ToControlPoint(Get(spline->Pole(i)), spline->Weight(i)));
      }
      for (int i = 1; i <= spline->NbKnots(); ++i) {
        result.curve.knots.insert(result.curve.knots.end(), static_cast<size_t>(spline->Multiplicity(i)),
                                  spline->Knot(i));
      }
      // In this branch degree, poles and knots come straight from the modeller's spline, hence the
      // test.
      if (CheckCurve(result.curve) != Status::Success) Fail("not a NURBS curve");
      return result;
    }
  }
}

FaceRange::FaceRange(const TopoDS_Face& face) {
  Bnd_Box2d box;
  // Leaves the box void if no edge has a parameter curve on the face.
  BRepTools::AddUVBounds(face, box);
  if (box.IsVoid()) {
    BRep_Tool::Surface(face)->Bounds(u.low, u.high, v.low, v.high);
  } else {
    // The box gives both lower ends first, whereas Bounds gives both ends of u and then those of
    // v.
    box.Get(u.low, v.low, u.high, v.high);
  }
}

bool FaceRange::IsPartOfModel() const {
  constexpr double kEndless = 1e99;  // the modeller says 1e100 or 2e100
  // One endless or empty direction is enough to rule a face out. A length that is not a number
  // fails both comparisons as well.
  const double lengths[] = {u.GetLength(), v.GetLength()};
  return std::all_of(std::begin(lengths), std::end(lengths),
                     [](double length) { return length > 0 && length < kEndless; });
}

ConvertedSurface ConvertSurface(const TopoDS_Face& face, const FaceRange& range) {
  const auto& [u, v] = range;
  // BRep_Tool::Surface already applies the location of the face, so the points lie in the space of
  // the shape.
  ConvertedSurface result = Convert(BRep_Tool::Surface(face), u, v);
  Result<Surface> checked = MakeSurface(std::move(result.surface));
  if (checked.status != Status::Success) Fail("not a NURBS surface");
  // The maps are called directly and not through result.Apply: the surface has just been moved
  // out, and clamping to its domain would hide how far the face passes the seam. On a cylinder, 0
  // to 3 * kPi becomes 0 to 1.5.
  const Interval rangeU{result.u.Apply(u.low), result.u.Apply(u.high)},
      rangeV{result.v.Apply(v.low), result.v.Apply(v.high)};
  result.surface = ExtendAcrossSeams(std::move(checked.value), rangeU, rangeV);
  return result;
}

Surface ExtendAcrossSeams(Surface surface, const Interval& u, const Interval& v) {
  // Swapping the directions lets ExtendU serve v too; the second swap restores the order.
  return Transpose(ExtendU(Transpose(ExtendU(std::move(surface), u)), v));
}

}  // namespace kit::exchange
