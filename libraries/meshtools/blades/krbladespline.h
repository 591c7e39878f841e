// The surfaces of a blade, on which balls are led along it.
#pragma once

#include "meshtools/blades/krsplinesurfacepolylinecalculator.h"
#include "meshtools/blades/wrapsurfacespline.h"
#include "meshtools/krmeshes.h"
#include "misc/streams/krbinstream.h"

namespace meshtools {

class KR_EXPORT krBladeSpline {
 public:
  using Contour = misc::krAutoPointer<cadcam::kr2dPolyLine<double>>;
  using Path = std::vector<krSphereCenterPoint>;
  enum OffsettingType : uint32_t {
    MorphedOffset,   // v goes over from the lowest place of the ball to the shroud
    ConstantOffset,  // v is a distance from there
  };

  // The blade without what lies on one of the contours, such as its top and the hub's part of it. The
  // tolerance is how far it may lie beside them.
  static krMeshPointer PrepareBladeMesh(
      const krMeshes& meshes, const std::vector<misc::krAutoPointer<RotConfSpace::krContour>>& contours,
      const cadcam::krTCylCoordSpace<double>& space, double tolerance);

  // One surface for each blade, or for each side that isn't joined to the other. The mesh is open along hub
  // and shroud. Their profiles, given as (radius, height), run the same way, with the blade to the hub's
  // right. The offset is the ball's radius; from the hub its centre stays farther by the extra distance.
  void Build(const krMeshPointer& blade, const Contour& hub, const Contour& shroud,
             const cadcam::krTCylCoordSpace<double>& space, double offset, double cutTolerance,
             double extraAboveHub = 0);

  // The surfaces are the same to the last bit when they are read again. Whatever fails changes nothing.
  void Serialize(misc::krBinOutputStream& stream) const;
  void Deserialize(misc::krBinInputStream& stream);

  const std::vector<krWrappedSplines>& GetSplines() const { return splines_; }
  // Of all paths; a tenth of the cut tolerance.
  double GetTolerance() const { return tolerance_; }

  // The ball's centres on a surface. Empty before Build; an unknown type raises.
  Path CalcToolCenterPath(size_t spline, double v, OffsettingType type) const;
  // Round the blade and down in turns; see krHelicalUVTransformation.
  Path CalcHelicalToolCenterPath(size_t spline, uint64_t turns, bool startsOpposite, bool isReversed) const;

 private:
  double offset_ = -1, tolerance_ = -1;
  std::vector<krWrappedSplines> splines_;
};

// Lifts the lowest path along a surface of a blade where it runs nearer to the floor than a path along the
// hub does. The result follows at each place the one of both that lies farther from the floor.
KR_EXPORT cadcam::kr3dPolyLine<double> FindLowestSphereContactPath(
    const krBladeSpline& blade, size_t spline, const RotConfSpace::krContour& floor,
    const cadcam::krTCylCoordSpace<double>& space, const cadcam::kr3dPolyLine<double>& hubPath);

}  // namespace meshtools
