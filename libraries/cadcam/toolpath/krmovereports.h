// What the process that made a move reports about it. The engine and the host give the numbers their meaning.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "cadcam/toolpath/krcncmove.h"

namespace cadcam {

struct krMoveSwarfReport {
  std::array<double, 3> values{};
  bool operator==(const krMoveSwarfReport&) const = default;
};
struct krMoveGeodesicReport {
  std::array<double, 2> values{2, 2};
  bool operator==(const krMoveGeodesicReport&) const = default;
};
struct krMoveGrindingReport {
  double value = 0;
  bool operator==(const krMoveGrindingReport&) const = default;
};
struct krMoveExtrusionReport {
  double value = 0;
  bool operator==(const krMoveExtrusionReport&) const = default;
};
struct krMoveEngagementReport {
  double value = 0;
  bool operator==(const krMoveEngagementReport&) const = default;
};
struct krMoveDrillingReport {
  std::array<bool, 4> flags{};
  bool operator==(const krMoveDrillingReport&) const = default;
};
struct krMoveWeldingReport {
  uint32_t value = 0;
  std::array<bool, 8> flags{};
  bool operator==(const krMoveWeldingReport&) const = default;
};
struct krMoveLayerTimeReport {
  bool flag = true;
  bool operator==(const krMoveLayerTimeReport&) const = default;
};
class KR_EXPORT krMoveAdaptiveRoughReport {
 public:
  uint32_t GetDirection() const { return direction_; }
  // Takes 0 and 1; others raise.
  void SetDirection(uint32_t direction);
  bool operator==(const krMoveAdaptiveRoughReport&) const = default;

 private:
  uint32_t direction_ = 0;
};
struct krCutterRadiusCompensationReport {
  uint32_t value = 2;
  bool operator==(const krCutterRadiusCompensationReport&) const = default;
};
struct krMoveThreadTappingReport {
  std::array<bool, 5> flags{};
  bool operator==(const krMoveThreadTappingReport&) const = default;
};
struct krMoveAdditiveFdmReport {
  double value = 0;
  bool flag = false;
  bool operator==(const krMoveAdditiveFdmReport&) const = default;
};

// The reports of one move.
struct krMoveReports {
  std::optional<krMoveSwarfReport> swarf{};
  std::optional<krMoveGeodesicReport> geodesic{};
  std::optional<krMoveGrindingReport> grinding{};
  std::optional<krMoveExtrusionReport> extrusion{};
  std::optional<krMoveEngagementReport> engagement{};
  std::optional<krMoveDrillingReport> drilling{};
  std::optional<krMoveWeldingReport> welding{};
  std::optional<krMoveLayerTimeReport> layerTime{};
  std::optional<krMoveAdaptiveRoughReport> adaptiveRough{};
  std::optional<krCutterRadiusCompensationReport> cutterRadiusCompensation{};
  std::optional<krMoveThreadTappingReport> threadTapping{};
  std::optional<krMoveAdditiveFdmReport> additiveFdm{};
  bool operator==(const krMoveReports&) const = default;
};

// Data of moves, found by the move object: equal moves are different keys. The moves live as long as their
// data.
struct krMoveIdentity {
  size_t operator()(const misc::krAutoPointer<krCNCMove>& move) const noexcept {
    return std::hash<const krCNCMove*>()(move.Get());
  }
  bool operator()(const misc::krAutoPointer<krCNCMove>& a, const misc::krAutoPointer<krCNCMove>& b) const {
    return a.Get() == b.Get();
  }
};
template <class Data>
using krMoveMap = std::unordered_map<misc::krAutoPointer<krCNCMove>, Data, krMoveIdentity, krMoveIdentity>;

// The reports of a toolpath's moves. An empty pointer to a move raises.
class KR_EXPORT krMoveReportsToolPathMapper {
 public:
  using Move = misc::krAutoPointer<krCNCMove>;

  void SetMoveReport(const Move& move, const krMoveReports& reports);
  // A move without reports raises.
  const krMoveReports& GetMoveReport(const Move& move) const;
  // Null for a move without reports.
  const krMoveReports* FindMoveReport(const Move& move) const;
  bool HasMoveReport(const Move& move) const { return FindMoveReport(move); }
  bool IsEmpty() const { return byMove_.empty(); }
  void Clear() { byMove_.clear(); }

 private:
  friend class krToolPath;
  krMoveMap<krMoveReports> byMove_;
};

}  // namespace cadcam
