#include "shapedepot/jobfile/krbininput.h"

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "params/kr5axparamsbinary.h"
#include "shapedepot/jobfile/jobformat.h"
#include "shapedepot/jobfile/joinarcs.h"

krBinInput::krBinInput(misc::krBinInputStream& stream, std::vector<misc::krBILostData>& lostData,
                       bool isVerified)
    : lostData_(lostData),
      basic_(stream),
      version_(ReadHead(isVerified)),
      objects_(stream, {version_, basic_.GetWidths()}, lostData) {}

// Returns the version and sets the widths of values.
uint32_t krBinInput::ReadHead(bool isVerified) {
  if (Read<uint32_t>() != kJobMarker) throw krKRShapeDepotException(2013);
  const auto version = Read<uint32_t>();
  if (version >= 102 && !isVerified)
    throw misc::krException(0, L"Bin file is corrupted, checksum failed.\nCannot process this file");
  using Version = misc::krBinaryVersion;
  const bool isCompactFormat = version >= Version::CompactFormatFirst && version < Version::CompactFormatEnd;
  bool twoByteCharacters = isCompactFormat || (version >= 19 && Read<bool>());
  bool eightByteSizes = version >= 51 && Read<bool>();
  if (version == 437 || version == 438) std::swap(twoByteCharacters, eightByteSizes);
  basic_.SetWidths({false, twoByteCharacters, eightByteSizes});
  return version;
}

void krBinInput::Code(krMeshArray& meshes) {
  for (uint64_t count = ReadCount<uint64_t>(); count > 0; --count)
    meshes.AddMesh(*Read<misc::krAutoPointer<cadcam::krTMesh<double>>>());
}

void krBinInput::Code(krCurveInt& curve) {
  if (IsFrom(2080) && Read<bool>()) return;
  const auto space = static_cast<krCurveSpace>(Read<int32_t>());
  const auto degree = static_cast<short>(Read<uint16_t>());
  std::vector<double> knots;
  const auto readCurve = [&](auto& points) {
    basic_.ReadArray<double>(points, basic_.ReadSize());
    basic_.ReadArray<double>(knots, basic_.ReadSize());
  };
  if (space == krCurveSpace::euclidean3d) {
    std::vector<cadcam::krControlPoint> points;
    readCurve(points);
    krCurveInt::Geometry geometry;
    if (IsFrom(837)) geometry = ReadGeometry(1);
    curve = krCurveInt(points, degree, knots, space, geometry);
  } else if (space == krCurveSpace::nativeSpace || space == krCurveSpace::parameterUV) {
    std::vector<cadcam::krUVControlPoint> points;
    readCurve(points);
    curve = krCurveInt(points, degree, knots);
  }
}

misc::krAutoPointer<cadcam::kr2dGeometry<double>> krBinInput::ReadGeometry(int depth) {
  RequireShallow(depth);
  cadcam::krTPoint2d<double> start, center, end;
  switch (Read<int32_t>()) {
    case JobGeometry::None:
      return {};
    case JobGeometry::Arc: {
      if (!IsFrom(2115)) {
        CodeAll(start, center, end);
        if (start == end)
          return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(center, Distance(start, center), 0., 360.);
        return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(center, start, end, false);
      }
      double radius, startAngle, sweep;
      CodeAll(center, radius, startAngle, sweep);
      return misc::MakeAutoPointer<cadcam::kr2dArc<double>>(center, radius, startAngle, sweep);
    }
    case JobGeometry::Line:
      CodeAll(start, end);
      return misc::MakeAutoPointer<cadcam::kr2dLine<double>>(start, end);
    case JobGeometry::Contour: {
      auto contour = misc::MakeAutoPointer<cadcam::kr2dContour<double>>();
      for (auto count = Read<int32_t>(); count > 0; --count)
        if (const auto element = ReadGeometry(depth + 1)) contour->AddGeometry(element);
      JoinArcs(*contour);
      return contour;
    }
  }
  throw misc::krException(0, L"ReadCadcamGeo: Unknown geometry type");
}

void krBinInput::Code(krCurvArray& curves) {
  for (uint64_t count = ReadCount<uint64_t>(); count > 0; --count)
    curves.ChangeInt().AddCurve(Read<krCurveInt>());
}

void krBinInput::Code(krSurfaceInt& surface) {
  cadcam::kr2dControlMatrix net(1, 1);
  cadcam::krUVKnotVectors knots(1, 1);
  objects_ >> net;
  const auto degreeU = static_cast<short>(Read<uint16_t>()), degreeV = static_cast<short>(Read<uint16_t>());
  objects_ >> knots;
  if (Read<bool>()) {
    Read<bool>();  // says nothing of a surface that is made anew
    krSurfaceInt::Loops loops;
    List(loops, [&](krTrimLoopInt& loop) { loop = krTrimLoopInt(Read<krCurveInt>()); });
    surface = krSurfaceInt(net, degreeU, degreeV, knots, loops, true, true);
  } else {
    surface = krSurfaceInt(net, degreeU, degreeV, knots);
  }
  if (Read<bool>()) {
    if (!IsFrom(21)) Read<double>();
    surface.SetMesh(Read<misc::krAutoPointer<cadcam::krTMesh<double>>>());
  }
  surface.SetReversed(Read<bool>());
}

void krBinInput::Code(krSurfArray& surfaces) {
  for (uint64_t count = ReadCount<uint64_t>(); count > 0; --count)
    surfaces.ChangeInt().AddSurface(Read<krSurfaceInt>());
}

void krBinInput::Code(kr5axParams& params) {
  krBI5axParams4(basic_.GetStream(), lostData_) >> params;
  params_ = misc::MakeAutoPointer<const kr5axParams>(params);
}

void krBinInput::Code(misc::krAutoPointer<cadcam::krToolPath>& toolPath) {
  if (!Read<bool>()) return;
  toolPath = misc::MakeAutoPointer<cadcam::krToolPath>(GetParams().GetUnits());
  objects_ >> *toolPath;
}

void krBinInput::Code(misc::krAutoPointer<cadcam::krTool>& tool) {
  if (Read<bool>()) objects_.ReadTool(tool, GetParams().GetUnits());
}
