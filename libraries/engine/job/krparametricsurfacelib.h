// Surfaces that parameters describe, and their meshes.
#pragma once

#include "cadcam/mesh/krmesharray.h"
#include "engine/job/krdynparamstore.h"

// Lengths are in the units that the mesh is asked in.
//
// "Asphere": a lens about the z axis, with its vertex at the origin. "Radius" is that at the vertex, positive
// if the surface rises from there and 0 if it is flat there; "ConicConstant" is 0 for a ball and -1 for a
// paraboloid; "Coefficients" stand before the 4th, 6th, 8th... power of the distance from the axis;
// "Diameter". Its faces look upwards. "Revolved": what "Curve" gives when it turns about the z axis, one mesh
// for each curve. The faces look to the left of the curve, seen with the axis on the left and upright.
// "Group": the surfaces of "Stores".
class KR_EXPORT krParametricSurfaceLib {
 public:
  krParametricSurfaceLib();
  int GetSurfaceDescriptorCount() const { return static_cast<int>(descriptors_.size()); }
  // Unknown ones raise.
  krDynParamDescriptor GetDescriptor(int index) const;
  krDynParamDescriptor GetDescriptor(const misc::krstring& name) const;

  // The tolerance is how far the mesh may be from the surface. What can't be made raises misc::krException.
  misc::krAutoPointer<krMeshArray> CreateMesh(const krDynParamStore& store, const double& tolerance,
                                              const measures::krUnitsFactory::Units& units) const;

 private:
  std::vector<krDynParamDescriptor> descriptors_;
};
