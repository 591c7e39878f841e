/*
 * Builds the data object and holds the setters that do more than one plain assignment. Both
 * constructors end up creating the stock mesh, the second by delegating to the first. The setters
 * either refuse a null mesh or change several members together, so that readers find values that
 * belong to each other.
 */
#include "engine/job/kronthefly5axdata.h"

namespace {

void RequireMesh(const krOnTheFly5axData::Mesh& mesh) {
  if (!mesh) throw misc::krException(0, L"mesh pointer mustn't be null!");
}

}  // namespace

// Creates the stock mesh only; the offset mesh is left default-constructed.
krOnTheFly5axData::krOnTheFly5axData(measures::krUnitsFactory::Units units)
    : stockMesh_(misc::MakeAutoPointer<cadcam::krTMesh<double>>(units)) {}

krOnTheFly5axData::krOnTheFly5axData(const krImpellerRoughingTiltPositions& roughingTiltPositions,
                                     const krImpellerRoughingTiltLines& roughingTiltLines,
                                     const krImpellerFinishingTiltPositions& finishingTiltPositions,
                                     const krImpellerFinishingTiltLines& finishingTiltLines,
                                     measures::krUnitsFactory::Units units)
    : krOnTheFly5axData(units) {
  finishingTiltPositions_ = finishingTiltPositions;
  finishingTiltLines_ = finishingTiltLines;
  roughingTiltPositions_ = roughingTiltPositions;
  roughingTiltLines_ = roughingTiltLines;
  // Only this constructor sets the directions; after the other one they are default-constructed
  // points.
  portTopDirection_ = portBottomDirection_ = Point(0, 0, 1);
}

void krOnTheFly5axData::SetStockMesh(Mesh mesh) {
  // Checked before the move, so a refused mesh leaves the old one in place.
  RequireMesh(mesh);
  stockMesh_ = std::move(mesh);
}

void krOnTheFly5axData::SetOffsetMesh(Mesh mesh) {
  RequireMesh(mesh);
  offsetMesh_ = std::move(mesh);
}

void krOnTheFly5axData::SetGougeParameters(const Point& point, double zMin, double zMax) {
  gougePoint_ = point;
  gougeZMin_ = zMin;
  gougeZMax_ = zMax;
  // No method lowers the flag again; that takes assigning other data.
  gougeFlag_ = true;
}

void krOnTheFly5axData::GetDirectionsAndContainment(std::vector<Point>& directions,
                                                    Containment& containment) const {
  directions = directions_;
  containment = containment_;
}

void krOnTheFly5axData::SetDirectionsAndContainment(const std::vector<Point>& directions,
                                                    const Containment& containment) {
  directions_ = directions;
  containment_ = containment;
}
