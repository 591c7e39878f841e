/*
 * Scales and copies a toolpath whose levels and moves may have other owners, and answers questions
 * about collisions and markers. Scale looks at the owner counts first: if nothing is shared,
 * lengths are multiplied in place; otherwise ScalingCopier builds new levels and moves, markers
 * and reports are keyed to these, and the result replaces this toolpath. An object that occurred
 * at several places is again a single object in the copy. Markers and reports own the moves they
 * are keyed by, and both ways of scaling count on that.
 */
#include "cadcam/toolpath/krtoolpath.h"

#include <algorithm>
#include <tuple>
#include <unordered_set>

namespace cadcam {

namespace {

using misc::krAutoPointer;

bool Collides(const krAutoPointer<krCNCMove>& move) {
  return move->GetMoveFlags() == krCNCMove::kColliding;
}

// Copies the levels and moves of a toolpath, each object once however often it occurs. A level is copied with
// its list of children first, and then these are replaced by their copies.
class ScalingCopier {
 public:
  explicit ScalingCopier(double factor) : factor_(factor) {}

  // The source must stand in the copied list while the original list still holds it, which makes
  // the count of 2. A move with a marker or report has at least 3 owners, so it is entered in
  // copies_, where CopyData finds it.
  template <class T>
  krAutoPointer<T> Copy(const krAutoPointer<T>& source) {
    // Held by its level and by that level's copy alone, it can't occur again.
    if (source.GetRefCount() == 2) return Create(source);
    // The slot stays valid while Create runs, since that only descends to lower levels, which have
    // maps of their own.
    krAutoPointer<T>& copy = std::get<Copies<T>>(copies_)[source.Get()];
    if (!copy) copy = Create(source);
    return copy;
  }

  // The data keyed by the new moves. Those of moves that are no longer in the toolpath stay with them.
  template <class Data>
  krMoveMap<Data> CopyData(const krMoveMap<Data>& map) const {
    const auto& copies = std::get<Copies<krCNCMove>>(copies_);
    krMoveMap<Data> result;
    for (const auto& [move, data] : map) {
      const auto copy = copies.find(move.Get());
      result.emplace(copy == copies.end() ? move : copy->second, data);
    }
    return result;
  }

 private:
  template <class T>
  using Copies = std::unordered_map<const T*, krAutoPointer<T>>;

  krAutoPointer<krCNCMove> Create(const krAutoPointer<krCNCMove>& source) {
    krAutoPointer<krCNCMove> copy = source->Clone();
    copy->Scale(factor_);
    return copy;
  }
  krAutoPointer<krTPSectionFit> Create(const krAutoPointer<krTPSectionFit>& source) {
    krAutoPointer<krTPSectionFit> copy = source->Clone();
    copy->ScaleShape(factor_);
    for (auto move = copy->begin(); !move.IsAtEnd(); ++move) copy->ReplaceMove(move, Copy(*move));
    return copy;
  }
  // Clone keeps a contour a contour and a link a link. This overload wins over the template below,
  // which couldn't construct the abstract section class.
  krAutoPointer<krTPSection> Create(const krAutoPointer<krTPSection>& source) {
    return CopyChildren(source->Clone());
  }
  template <class Level>
  krAutoPointer<Level> Create(const krAutoPointer<Level>& source) {
    return CopyChildren(misc::MakeAutoPointer<Level>(*source));
  }
  template <class Level>
  krAutoPointer<Level> CopyChildren(krAutoPointer<Level> level) {
    for (auto& child : level->GetChildren()) child = Copy(child);
    return level;
  }

  double factor_;
  std::tuple<Copies<krTPPass>, Copies<krTPSlice>, Copies<krTPSection>, Copies<krTPSectionFit>,
             Copies<krCNCMove>>
      copies_;
};

template <class IsMoveShared>
bool IsAnythingShared(const krTPSectionFit& fit, IsMoveShared isMoveShared) {
  return std::any_of(fit.begin(), fit.end(), isMoveShared);
}

// Whether a level or move below has owners besides its place here.
template <class Child, class IsMoveShared>
bool IsAnythingShared(const krMovesAccessor<Child>& level, IsMoveShared isMoveShared) {
  const auto& children = level.GetChildren();
  return std::any_of(children.begin(), children.end(), [&](const krAutoPointer<Child>& child) {
    // A level that occurs twice in this same toolpath counts as shared too, since its lengths
    // would be multiplied twice in place.
    return child.GetRefCount() > 1 || IsAnythingShared(*child, isMoveShared);
  });
}

void ScaleInPlace(krTPSectionFit& fit, double factor) {
  fit.ScaleShape(factor);
  for (const auto& move : fit) move->Scale(factor);
}

template <class Child>
void ScaleInPlace(krMovesAccessor<Child>& level, double factor) {
  for (auto& child : level.GetChildren()) ScaleInPlace(*child, factor);
}

}  // namespace

// Runs before each insertion. A move added to an empty toolpath thus creates a pass, a slice, a
// contour and a polyline on its way down; a slice with sections appends to its last one, even a
// link.
void krTPSlice::EnsureChild() {
  if (GetChildren().empty()) GetChildren().push_back(misc::MakeAutoPointer<krTPContour>());
}

void krTPPass::EnsureChild() {
  if (GetChildren().empty()) GetChildren().push_back(misc::MakeAutoPointer<krTPSlice>());
}

void krToolPath::EnsureChild() {
  if (GetChildren().empty()) GetChildren().push_back(misc::MakeAutoPointer<krTPPass>());
}

void krToolPath::Scale(measures::krUnitsFactory::Units, const double& factor) {
  if (factor == 1.0) return;
  const auto isMoveShared = [&](const Move& move) {
    // The place in the path is one owner, a marker entry and a report entry one each: with both, a
    // count of 3 is unshared and 4 is shared. The move comes by reference, as a copy would raise
    // the count.
    const size_t count = move.GetRefCount();
    return count > 1 && count > 1 + markers_.count(move) + reports_.byMove_.count(move);
  };
  if (!IsAnythingShared(*this, isMoveShared)) return ScaleInPlace(*this, factor);
  *this = CloneScaled(factor);
}

krToolPath krToolPath::CloneScaled(double factor) const {
  ScalingCopier copier(factor);
  krToolPath result(GetUnits());
  // The passes are shared at first, which gives Copy the two owners it expects.
  result.GetChildren() = GetChildren();
  for (auto& pass : result.GetChildren()) pass = copier.Copy(pass);
  result.markers_ = copier.CopyData(markers_);
  result.reports_.byMove_ = copier.CopyData(reports_.byMove_);
  return result;
}

bool krToolPath::Collide() const {
  return std::any_of(begin(), end(), Collides);
}

size_t krToolPath::CountCollisions() const {
  return std::count_if(begin(), end(), Collides);
}

void krToolPath::AddGenericMarker(const Move& move, const krMoveGenericMarker& marker) {
  // This comes first, because operator[] would create an entry for an empty pointer.
  move.GetChecked();
  markers_[move].push_back(marker);
}

bool krToolPath::HasGenericMarkers(const Move& move) const {
  move.GetChecked();
  return markers_.contains(move);
}

const std::vector<krMoveGenericMarker>& krToolPath::GetGenericMarkersAt(const Move& move) const {
  move.GetChecked();
  const auto found = markers_.find(move);
  if (found == markers_.end()) {
    throw misc::krException(0, L"No generic markers are found for the current position");
  }
  return found->second;
}

std::vector<std::pair<krToolPath::Move, std::vector<krMoveGenericMarker>>> krToolPath::GetAllGenericMarkers()
    const {
  std::vector<std::pair<Move, std::vector<krMoveGenericMarker>>> result;
  std::unordered_set<const krCNCMove*> done;
  // The walk ends once every marked move is found: with two of them at places 3 and 8, it stops
  // after the eighth. Marked moves outside the path are left out, and then it runs to the end.
  for (auto move = begin(); !move.IsAtEnd() && result.size() < markers_.size(); ++move) {
    const auto found = markers_.find(*move);
    if (found != markers_.end() && done.insert(move->Get()).second) result.push_back(*found);
  }
  return result;
}

krAutoPointer<misc::krTxtOutputStream>& operator<<(krAutoPointer<misc::krTxtOutputStream>& stream,
                                                   const krToolPath& toolPath) {
  stream << L"class cadcam::krToolPath\n";
  stream << L"GetPassesCount        = " << static_cast<uint32_t>(toolPath.GetPassesCount()) << L"\n";
  stream << L"GetMovesCount         = " << static_cast<uint32_t>(toolPath.GetMovesCount()) << L"\n";
  stream << L"IsEmpty               = " << toolPath.IsEmpty() << L"\n";
  stream << L"Collide               = " << toolPath.Collide() << L"\n";
  return stream << L"CountCollisions       = " << toolPath.CountCollisions() << L"\n";
}

}  // namespace cadcam
