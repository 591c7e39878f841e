// What a calculation leaves besides the toolpath: impeller tilts and offsets, the stock, and what was found
// out about gouges, fillets, ports and areas that stay uncut.
//
// A calculation changes only what it has to say, so other values may be those of an earlier one. Copies share
// the meshes and the spine.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krtmesh.h"
#include "engine/job/krimpellertiltdata.h"
#include "params/krorbitranparams.h"

// Mostly a plain holder: setters store what they get without comparing it with other members.
// Values that belong together, such as a flag and the number it speaks of, are therefore the
// caller's to keep in step.
class KR_EXPORT krOnTheFly5axData {
 public:
  // The underlying type is fixed as int, so a cast can store any int here, though only -1 has a
  // name.
  enum class NotifyToolPathTrimmed : int { Unknown = -1 };
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  using Point = cadcam::krTPoint3d<double>;
  using PostSolution = krtpengine::krOrbitranParams::SolutionForStartAngle;
  using Spine = misc::krAutoPointer<cadcam::kr3dPolyLine<double>>;
  // Lists of point lists.
  using Containment = std::vector<std::vector<std::vector<Point>>>;
  using UnmachinedBoundaries = std::vector<std::pair<std::vector<cadcam::kr2dPolyLine<double>>, double>>;

  // The stock is an empty mesh in these units.
  explicit krOnTheFly5axData(measures::krUnitsFactory::Units units);
  // Such data point the directions of ports upwards.
  krOnTheFly5axData(const krImpellerRoughingTiltPositions& roughingTiltPositions,
                    const krImpellerRoughingTiltLines& roughingTiltLines,
                    const krImpellerFinishingTiltPositions& finishingTiltPositions,
                    const krImpellerFinishingTiltLines& finishingTiltLines,
                    measures::krUnitsFactory::Units units);

  // Returns a reference into this object, as the other getters with a const reference do: it shows
  // later changes and must not outlive the object.
  const krImpellerFinishingTiltPositions& GetFinishingTiltPositions() const {
    return finishingTiltPositions_;
  }
  // Replaces the positions only. The finishing lines are a member of their own and stay as they
  // were.
  void SetFinishingTiltPositions(const krImpellerFinishingTiltPositions& value) {
    finishingTiltPositions_ = value;
  }
  const krImpellerFinishingTiltLines& GetFinishingTiltLines() const { return finishingTiltLines_; }
  void SetFinishingTiltLines(const krImpellerFinishingTiltLines& value) { finishingTiltLines_ = value; }
  const krImpellerRoughingTiltPositions& GetRoughingTiltPositions() const { return roughingTiltPositions_; }
  void SetRoughingTiltPositions(const krImpellerRoughingTiltPositions& value) {
    roughingTiltPositions_ = value;
  }
  // Includes the snap flag, which travels with the lines: setting new lines also replaces the
  // flag.
  const krImpellerRoughingTiltLines& GetRoughingTiltLines() const { return roughingTiltLines_; }
  void SetRoughingTiltLines(const krImpellerRoughingTiltLines& value) { roughingTiltLines_ = value; }
  const std::vector<krImpellerOffsetRail>& GetImpellerOffsetRailVec() const { return offsetRails_; }
  // Rails and their offset values are stored apart. Replacing one list leaves the other, so a
  // change of heights needs both setters.
  void SetImpellerOffsetRailVec(const std::vector<krImpellerOffsetRail>& value) { offsetRails_ = value; }
  const std::vector<krImpellerOffsetValues>& GetImpellerOffsetValuesVec() const { return offsetValues_; }
  void SetImpellerOffsetValuesVec(const std::vector<krImpellerOffsetValues>& value) { offsetValues_ = value; }

  // Setting an empty pointer as a mesh raises.
  Mesh GetStockMesh() const { return stockMesh_; }
  // The constructors have already made a mesh and null is refused here, so GetStockMesh has a mesh
  // to give even before the first call.
  void SetStockMesh(Mesh mesh);
  // No constructor makes an offset mesh, so test the pointer before using it. The pointer is
  // returned by value, but the mesh behind it is the one held here.
  Mesh GetOffsetMesh() const { return offsetMesh_; }
  void SetOffsetMesh(Mesh mesh);

  // False until SetGougeParameters has run; till then the point and both z values are only their
  // start values.
  bool GetGougeFlag() const { return gougeFlag_; }
  const Point& GetGougePoint() const { return gougePoint_; }
  double GetGougeZmin() const { return gougeZMin_; }
  double GetGougeZmax() const { return gougeZMax_; }
  // The limits are stored as given: zMin above zMax is neither swapped nor refused.
  void SetGougeParameters(const Point& point, double zMin, double zMax);  // also raises the flag

  // Overwrites both arguments with copies, so what they held before is lost and later changes here
  // don't reach them.
  void GetDirectionsAndContainment(std::vector<Point>& directions, Containment& containment) const;
  // Both are replaced in one call, so new directions never stand beside the containment of an
  // earlier call.
  void SetDirectionsAndContainment(const std::vector<Point>& directions, const Containment& containment);

  uint64_t GetOutsideMeshIndex() const { return outsideMeshIndex_; }
  // The start value is 0 too, so a reader can't tell a stored 0 from an index that was never set.
  void SetOutsideMeshIndex(uint64_t value) { outsideMeshIndex_ = value; }
  bool GetFilletDetected() const { return filletDetected_; }
  // Setting false doesn't clear the cuts, the direction or the points, so these may still be those
  // of an earlier fillet. Read the flag first.
  void SetFilletDetected(bool value) { filletDetected_ = value; }
  int GetFilletCuts() const { return filletCuts_; }
  void SetFilletCuts(int value) { filletCuts_ = value; }
  const Point& GetFilletVisibilityDirection() const { return filletVisibilityDirection_; }
  void SetFilletVisibilityDirection(const Point& value) { filletVisibilityDirection_ = value; }
  // Fills the caller's vector with a copy, replacing its content; if no points were set, the
  // vector ends up empty.
  void GetFilletPoints(std::vector<Point>& points) const { points = filletPoints_; }
  void SetFilletPoints(const std::vector<Point>& value) { filletPoints_ = value; }
  bool GetMaxHeightDefined() const { return maxHeightDefined_; }
  // Doesn't follow from SetMaxHeight: unlike the gouge setter, that one raises no flag, so a
  // height needs both calls to count as defined.
  void SetMaxHeightDefined(bool value) { maxHeightDefined_ = value; }
  double GetMaxHeight() const { return maxHeight_; }
  void SetMaxHeight(double value) { maxHeight_ = value; }
  const Point& GetPortMachinintTopDirection() const { return portTopDirection_; }
  // The vector is stored as given and isn't normalised, nor is the one for the bottom.
  void SetPortMachinintTopDirection(const Point& value) { portTopDirection_ = value; }
  const Point& GetPortMachinintBottomDirection() const { return portBottomDirection_; }
  void SetPortMachinintBottomDirection(const Point& value) { portBottomDirection_ = value; }
  double GetMaxZDifference() const { return maxZDifference_; }
  // This value, the negative difference and the correction are independent. None is updated from
  // another, and no sign is enforced.
  void SetMaxZDifference(double value) { maxZDifference_ = value; }
  double GetMaxNegZDifference() const { return maxNegZDifference_; }
  void SetMaxNegZDifference(double value) { maxNegZDifference_ = value; }
  double GetMaxZCorrection() const { return maxZCorrection_; }
  void SetMaxZCorrection(double value) { maxZCorrection_ = value; }
  const Point& GetOpticTipOffset() const { return opticTipOffset_; }
  void SetOpticTipOffset(const Point& value) { opticTipOffset_ = value; }
  double GetPortTopDepth() const { return portTopDepth_; }
  // The depths and the overlap start at -1 rather than 0, so a 0 read here was set by someone.
  void SetPortTopDepth(double value) { portTopDepth_ = value; }
  double GetPortBottomDepth() const { return portBottomDepth_; }
  void SetPortBottomDepth(double value) { portBottomDepth_ = value; }
  double GetPortOverlap() const { return portOverlap_; }
  void SetPortOverlap(double value) { portOverlap_ = value; }
  const Spine& GetPortAutoSpinePline() const { return portSpine_; }
  // Copies the pointer, not the polyline: changes through the caller's pointer reach this object.
  // Unlike the mesh setters it has no null check.
  void SetPortAutoSpinePline(const Spine& value) { portSpine_ = value; }
  PostSolution GetChosenPostSolution() const { return postSolution_; }
  void SetChosenPostSolution(PostSolution value) { postSolution_ = value; }
  NotifyToolPathTrimmed GetNotifyToolPathTrimmed() const { return toolPathTrimmed_; }
  void SetNotifyToolPathTrimmed(NotifyToolPathTrimmed value) { toolPathTrimmed_ = value; }
  // Each entry couples a group of 2D polylines with one number, and the group may be empty.
  const UnmachinedBoundaries& GetUnmachinedBoundaries() const { return unmachinedBoundaries_; }
  void SetUnmachinedBoundaries(const UnmachinedBoundaries& value) { unmachinedBoundaries_ = value; }
  const std::vector<std::pair<double, double>>& GetUnmachinedPercentage() const {
    return unmachinedPercentage_;
  }
  // Independent of the boundaries: setting one doesn't recompute or clear the other, and the
  // lengths of the two lists aren't compared.
  void SetUnmachinedPercentage(const std::vector<std::pair<double, double>>& value) {
    unmachinedPercentage_ = value;
  }

 private:
  krImpellerFinishingTiltPositions finishingTiltPositions_;
  krImpellerFinishingTiltLines finishingTiltLines_;
  krImpellerRoughingTiltPositions roughingTiltPositions_;
  krImpellerRoughingTiltLines roughingTiltLines_;
  std::vector<krImpellerOffsetRail> offsetRails_;
  std::vector<krImpellerOffsetValues> offsetValues_;
  // Pointers, so copying this object is cheap for meshes but lets a change to a mesh show in each
  // copy.
  Mesh stockMesh_, offsetMesh_;
  uint64_t outsideMeshIndex_ = 0;
  bool gougeFlag_ = false;
  Point gougePoint_;
  double gougeZMin_ = 0, gougeZMax_ = 0;
  bool filletDetected_ = false;
  int filletCuts_ = 0;
  Point filletVisibilityDirection_;
  std::vector<Point> filletPoints_;
  bool maxHeightDefined_ = false;
  double maxHeight_ = 0;
  Point portTopDirection_, portBottomDirection_;
  double maxZDifference_ = 0, maxNegZDifference_ = 0, maxZCorrection_ = 0;
  Point opticTipOffset_;
  double portTopDepth_ = -1, portBottomDepth_ = -1, portOverlap_ = -1;
  Spine portSpine_;
  std::vector<Point> directions_;
  // Three levels deep: containment_[i][j] is one list of points, and lists at each level may be
  // empty.
  Containment containment_;
  // The braces give a defined start value; without them an enum member would be indeterminate.
  PostSolution postSolution_{};
  NotifyToolPathTrimmed toolPathTrimmed_ = NotifyToolPathTrimmed::Unknown;
  UnmachinedBoundaries unmachinedBoundaries_;
  std::vector<std::pair<double, double>> unmachinedPercentage_;
};
