// The mesh slicers in one call each.
#pragma once

#include "shapedepot/slicers/krmeshslicerbyplaneif.h"
#include "shapedepot/slicers/krmeshslicerbyrotationaxisif.h"

// Offers each cut as one static call that sets up a slicer, runs it and returns its answer, so no
// state is kept between calls. Lengths follow each other as plain doubles, and so do points, so
// arguments in the wrong order still compile. The shorter check gives the answer alone, the longer
// one also the profile.
struct KR_EXPORT krMeshSlicingUtilIf {
  using Point = krMeshSlicerBase::Point;
  using Meshes = krMeshSlicerBase::Meshes;
  using Tool = krMeshSlicerBase::Tool;
  using Slices = krMeshSlicerBase::Slices;
  using Profile = krMeshSlicerByRotationAxisIf::Profile;

  static bool CheckFloorIsRotational(const Meshes& floor, Point basePoint, Point direction);
  static bool CheckFloorIsRotational(const Meshes& floor, Point basePoint, Point direction, Profile& profile);
  static bool SliceMeshByPlane(const Tool& tool, double upperClip, const Meshes& walls,
                               const Point& basePoint, const Point& slicingNormal, double tolerance,
                               double wallsOffset, Slices& slices);
  static bool SliceMeshByRotationAxis(const Tool& tool, double upperClip, const Meshes& walls,
                                      const Meshes& floor, const Point& basePoint, const Point& direction,
                                      double tolerance, double wallsOffset, double floorOffset,
                                      Slices& slices);
};
