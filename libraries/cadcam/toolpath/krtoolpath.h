// The calculated toolpath: passes of slices of sections of fits of moves.
#pragma once

#include <utility>
#include <vector>

#include "cadcam/toolpath/krmovereports.h"
#include "cadcam/toolpath/krtpsection.h"
#include "mathdef/krunits.h"
#include "misc/streams/krtxtoutputstream.h"

namespace cadcam {

class KR_EXPORT krTPSlice : public krMovesAccessor<krTPSection> {
 protected:
  void EnsureChild() override;
};

class KR_EXPORT krTPPass : public krMovesAccessor<krTPSlice> {
 protected:
  void EnsureChild() override;
};

// A tag on a move. Files leave out those of type 4.
struct krMoveGenericMarker {
  uint64_t id = 0;
  uint32_t type = 1;
  bool operator==(const krMoveGenericMarker&) const = default;
};

// Copies share the passes and all that is below them: a move changed in one is changed in the others. Markers
// and reports are each copy's own. Only a change of units with conversion gives a toolpath passes of its own.
class KR_EXPORT krToolPath : public krMovesAccessor<krTPPass>, public measures::krMeasurable {
 public:
  explicit krToolPath(measures::krUnitsFactory::Units units) : krMeasurable(units) {}
  krToolPath(const krToolPath&) = default;
  krToolPath(krToolPath&&) = default;
  // Keeps the old toolpath whole when the copy fails.
  krToolPath& operator=(const krToolPath& other) { return *this = krToolPath(other); }
  krToolPath& operator=(krToolPath&&) = default;
  // A copy that shares nothing with this toolpath.
  krToolPath Clone() const { return CloneScaled(1); }

  // Feeds stay, also in new units. Ends all positions in a toolpath that shares anything with others.
  void Scale(measures::krUnitsFactory::Units units, const double& factor) override;

  size_t GetPassesCount() const { return GetChildren().size(); }
  // Passes, slices, sections and fits without moves don't count.
  bool IsEmpty() const { return begin().IsAtEnd(); }
  bool Collide() const;
  size_t CountCollisions() const;

  // Markers in the order in which they were added. An empty pointer to a move raises.
  void AddGenericMarker(const Move& move, const krMoveGenericMarker& marker);
  bool HasGenericMarkers(const Move& move) const;
  // A move without markers raises.
  const std::vector<krMoveGenericMarker>& GetGenericMarkersAt(const Move& move) const;
  // Every move with markers once, in path order.
  std::vector<std::pair<Move, std::vector<krMoveGenericMarker>>> GetAllGenericMarkers() const;

  krMoveReportsToolPathMapper& GetMoveReportsMapper() { return reports_; }
  const krMoveReportsToolPathMapper& GetMoveReportsMapper() const { return reports_; }

 protected:
  void EnsureChild() override;

 private:
  krToolPath CloneScaled(double factor) const;

  krMoveMap<std::vector<krMoveGenericMarker>> markers_;
  krMoveReportsToolPathMapper reports_;
};

// A summary for the job's dump.
KR_EXPORT misc::krAutoPointer<misc::krTxtOutputStream>& operator<<(
    misc::krAutoPointer<misc::krTxtOutputStream>& stream, const krToolPath& toolPath);

}  // namespace cadcam
