/*
 * Fills a new slicer with the arguments and asks it once. The slicer lives for one call, so
 * nothing that it works out from the meshes carries over to the next. What has no argument here
 * keeps the slicer's default, and what the slicer raises reaches the caller.
 */
#include "shapedepot/slicers/krmeshslicingutilif.h"

bool krMeshSlicingUtilIf::CheckFloorIsRotational(const Meshes& floor, Point basePoint, Point direction) {
  Profile profile;
  return CheckFloorIsRotational(floor, basePoint, direction, profile);
}

bool krMeshSlicingUtilIf::CheckFloorIsRotational(const Meshes& floor, Point basePoint, Point direction,
                                                 Profile& profile) {
  // The check asks about the floor alone, so tool and walls stay unset.
  krMeshSlicerByRotationAxisIf slicer;
  slicer.SetFloor(floor);
  slicer.SetBasePoint(basePoint);
  slicer.SetDirection(direction);
  return slicer.CheckFloorIsRotational(profile);
}

bool krMeshSlicingUtilIf::SliceMeshByPlane(const Tool& tool, double upperClip, const Meshes& walls,
                                           const Point& basePoint, const Point& slicingNormal,
                                           double tolerance, double wallsOffset, Slices& slices) {
  krMeshSlicerByPlaneIf slicer;
  slicer.SetTool(tool);
  slicer.SetUpperClip(upperClip);
  slicer.SetWalls(walls);
  slicer.SetBasePoint(basePoint);
  slicer.SetSlicingNormal(slicingNormal);
  slicer.SetTolerance(tolerance);
  slicer.SetWallsOffset(wallsOffset);
  return slicer.SliceMesh(slices);
}

bool krMeshSlicingUtilIf::SliceMeshByRotationAxis(const Tool& tool, double upperClip, const Meshes& walls,
                                                  const Meshes& floor, const Point& basePoint,
                                                  const Point& direction, double tolerance,
                                                  double wallsOffset, double floorOffset, Slices& slices) {
  // The side of the floor can't be chosen here, as SetReverseFloor isn't called and the slicer
  // keeps false. A floor that isn't rotational raises here, while the check above answers false.
  krMeshSlicerByRotationAxisIf slicer;
  slicer.SetTool(tool);
  slicer.SetUpperClip(upperClip);
  slicer.SetWalls(walls);
  slicer.SetFloor(floor);
  slicer.SetBasePoint(basePoint);
  slicer.SetDirection(direction);
  slicer.SetTolerance(tolerance);
  slicer.SetWallsOffset(wallsOffset);
  slicer.SetFloorOffset(floorOffset);
  return slicer.SliceMesh(slices);
}
