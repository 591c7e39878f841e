// Single curves and surfaces, and how their parameters change on the way. Only sources of this room include
// it.
#pragma once

#include <Geom_Curve.hxx>
#include <TopoDS_Face.hxx>

#include "nurbs/kit/kitcurveonsurface.h"
#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// From the parameters of the modeller to ours, in one direction: angles become those of rational arcs.
class ParameterMap {
 public:
  ParameterMap() = default;  // changes nothing
  // An arc of kit::MakeEllipticArc, from and to these angles in radians. Behind a full turn the next one
  // begins.
  ParameterMap(double start, double end);
  bool IsIdentity() const { return pieces_ == 0; }
  double Apply(double t) const;

 private:
  double start_ = 0, sweep_ = 0;
  int pieces_ = 0;
};

struct ConvertedCurve : ModelCurve {
  ParameterMap parameters;
};
// Raises Standard_Failure for what makes no NURBS curve.
ConvertedCurve ConvertCurve(const Handle(Geom_Curve) & source, const Interval& range);

struct ConvertedSurface {
  Surface surface;
  ParameterMap u, v;
  ParameterPoint Apply(const ParameterPoint& p) const {
    return {surface.GetDomainU().Clamp(u.Apply(p.x)), surface.GetDomainV().Clamp(v.Apply(p.y))};
  }
};

// How far the loops of a face reach; over the whole surface where it has no parameter curves.
struct FaceRange {
  Interval u, v;
  explicit FaceRange(const TopoDS_Face& face);
  // Faces without an area, and planes or cones without an end, are no part of a model.
  bool IsPartOfModel() const;
};

// Over this range. Raises Standard_Failure for what makes no NURBS surface.
ConvertedSurface ConvertSurface(const TopoDS_Face& face, const FaceRange& range);
// Leads a closed surface on past its seams, as far as the ranges go.
Surface ExtendAcrossSeams(Surface surface, const Interval& u, const Interval& v);

}  // namespace kit::exchange
