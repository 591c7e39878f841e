#include "shapedepot/jobfile/krbinoutput.h"

#include "cadcam/geometry/krvisitwith.h"
#include "shapedepot/jobfile/jobformat.h"

krBinOutput::krBinOutput(misc::krBinOutputStream& stream) : basic_(stream), objects_(stream) {
  // Characters have two bytes and counts eight.
  CodeAll(kJobMarker, misc::krBinaryVersion::Current, true, true);
}

void krBinOutput::Code(const krMeshArray& meshes) {
  Code(uint64_t{meshes.Size()});
  for (const auto& mesh : meshes) Code(mesh);
}

void krBinOutput::Code(const krCurveInt& curve) {
  const bool isEmpty = !curve.GetCurve();
  Code(isEmpty);
  if (isEmpty) return;
  const std::vector<double> knots = curve.GetKnotVector();
  const auto writeCurve = [&](const auto& points) {
    Code(uint64_t{points.size()});
    basic_.WriteArray<double>(points.data(), points.size());
    Code(uint64_t{knots.size()});
    basic_.WriteArray<double>(knots.data(), knots.size());
  };
  CodeAll(static_cast<int32_t>(curve.GetSpaceModel()), static_cast<uint16_t>(curve.GetDegree()));
  if (curve.GetSpaceModel() != krCurveSpace::euclidean3d) return writeCurve(curve.GetCurveUVNet());
  writeCurve(curve.GetCurveNet());
  if (curve.GetCadCamGeo())
    CodeGeometry(*curve.GetCadCamGeo(), 1);
  else
    Code(JobGeometry::None);
}

void krBinOutput::CodeGeometry(const cadcam::kr2dGeometry<double>& geometry, int depth) {
  RequireShallow(depth);
  cadcam::VisitWith(geometry, cadcam::krOverloaded{
                                  [&](const cadcam::kr2dArc<double>& arc) {
                                    CodeAll(JobGeometry::Arc, arc.GetCenter(), arc.GetRadius(),
                                            arc.GetStartAngle(), arc.GetSweepAngle());
                                  },
                                  [&](const cadcam::kr2dLine<double>& line) {
                                    CodeAll(JobGeometry::Line, line.GetStartPoint(), line.GetEndPoint());
                                  },
                                  [&](const cadcam::kr2dContour<double>& contour) {
                                    Code(JobGeometry::Contour);
                                    List<int32_t>(contour.GetElements(), [&](const auto& element) {
                                      CodeGeometry(*element, depth + 1);
                                    });
                                  },
                                  [](const cadcam::kr2dGeometry<double>&) {
                                    throw misc::krException(0,
                                                            L"WriteGeometryVisitor<double>::DefaultFunction: "
                                                            L"WriteGeometryVisitor(): Unknown geometry type");
                                  }});
}

void krBinOutput::Code(const krCurvArray& curves) {
  Code(uint64_t{curves.Size()});
  for (size_t i = 0; i < curves.Size(); ++i) Code(curves.GetInt().GetAt(i));
}

void krBinOutput::Code(const krSurfaceInt& surface) {
  objects_ << surface.GetSurfaceNet();
  CodeAll(static_cast<uint16_t>(surface.GetDegreeU()), static_cast<uint16_t>(surface.GetDegreeV()));
  objects_ << surface.GetKnotVectors();
  Code(surface.IsTrimmed());
  if (surface.IsTrimmed()) {
    Code(true);
    List(surface.GetTrimLoops(), [&](const krTrimLoopInt& loop) { Code(loop.GetCurve()); });
  }
  Code(surface.HasMesh());
  if (surface.HasMesh()) Code(surface.GetMesh());
  Code(surface.IsReversed());
}

void krBinOutput::Code(const krSurfArray& surfaces) {
  Code(uint64_t{surfaces.Size()});
  for (size_t i = 0; i < surfaces.Size(); ++i) Code(surfaces.GetInt().GetAt(i));
}
