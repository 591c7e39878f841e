// What a host gives to cut a mesh with surfaces of revolution, and what it gets.
//
// Each surface is the profile of a floor, moved outwards and turned about an axis. Profiles are given as
// (radius, height). The meshes have the same units, which are also those of the lengths.
#pragma once

#include <optional>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/mesh/krtmesh.h"
#include "meshtools/slicing/krcutpointfactory.h"

namespace meshtools {

class KR_EXPORT krRotarySliceNoToolParams {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  using Contour = misc::krAutoPointer<cadcam::kr2dPolyLine<double>>;
  using Point = cadcam::krTPoint3d<double>;

  // Meshes and contours count as equal when they have the same shape.
  friend KR_EXPORT bool operator==(const krRotarySliceNoToolParams& a, const krRotarySliceNoToolParams& b);

  // A surface of revolution that the profile is taken from when no contour is given.
  const Mesh& GetFloorMesh() const { return floorMesh_; }
  void SetFloorMesh(const Mesh& mesh) { floorMesh_ = mesh; }
  const Contour& GetFloorContour() const { return floorContour_; }
  void SetFloorContour(const Contour& contour) { floorContour_ = contour; }
  const Mesh& GetMeshToBeSliced() const { return meshToBeSliced_; }
  void SetMeshToBeSliced(const Mesh& mesh) { meshToBeSliced_ = mesh; }

  const Point& GetRotaryAxisBasePoint() const { return rotaryAxisBasePoint_; }
  void SetRotaryAxisBasePoint(const Point& point) { rotaryAxisBasePoint_ = point; }
  // Of any length but 0.
  const Point& GetRotaryAxisDirection() const { return rotaryAxisDirection_; }
  void SetRotaryAxisDirection(const Point& direction) { rotaryAxisDirection_ = direction; }

  // Of the first layer from the floor.
  double GetFirstFloorOffset() const { return firstFloorOffset_; }
  void SetFirstFloorOffset(double offset) { firstFloorOffset_ = offset; }
  // Between layers; 0 gives one layer.
  double GetFloorOffsetStep() const { return floorOffsetStep_; }
  void SetFloorOffsetStep(double step) { floorOffsetStep_ = step; }
  // Of arcs in the layers' profiles, which are also lengthened by it at both ends.
  double GetTolerance() const { return tolerance_; }
  void SetTolerance(double tolerance) { tolerance_ = tolerance; }
  // Cuts whose ends are no farther apart are joined.
  double GetLineConnectTolerance() const { return lineConnectTolerance_; }
  void SetLineConnectTolerance(double tolerance) { lineConnectTolerance_ = tolerance; }

 private:
  Mesh floorMesh_;
  Contour floorContour_;
  Mesh meshToBeSliced_;
  Point rotaryAxisBasePoint_, rotaryAxisDirection_;
  double firstFloorOffset_ = 0, floorOffsetStep_ = 0, tolerance_ = 0, lineConnectTolerance_ = 0;
};

struct krRotarySliceNoToolResult {
  // Of closed cuts ClosedOutside runs counter-clockwise in the plane of u and v, ClosedInside clockwise.
  // Those of 360 degrees run once about the axis: Below towards growing angles, Above back. The calculation
  // makes neither Closed nor Deg360.
  enum class CutType : uint32_t {
    Open,
    Closed,
    ClosedInside,
    ClosedOutside,
    Deg360,
    Deg360Below,
    Deg360Above,
  };

  struct Cut {
    CutType Type = CutType::Open;
    // Numbers of other cuts of the layer. A closed cut has the nearest one around it as its parent. The
    // partner of a cut of 360 degrees is the next one of them: with larger v for Below, with smaller v for
    // Above.
    std::optional<uint64_t> Parent, Partner;
    std::vector<CutPoint> Points;  // closed cuts don't repeat the first one
  };

  struct ContourPoint {
    cadcam::krTPoint2d<double> Location;
    double Parametric = 0;  // the length of the profile up to here
  };

  struct Layer {
    // The layer's distance from the floor, or where it lies from floor to shroud.
    double OffsetBlendValue = 0;
    std::vector<Cut> Cuts;
    std::vector<ContourPoint> Contour;
  };

  std::vector<Layer> Layers;
};

}  // namespace meshtools
