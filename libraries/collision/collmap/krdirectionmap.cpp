/*
 * Keeps the free azimuths of each row of polar angles while cones and triangles are taken away,
 * and turns what is left into a region. Beside the exact intervals in rows_, arcs_ holds a coarse
 * summary of them in floats, four rows at a time. A cone is first held against these arcs in
 * VisitRowsNear, and only rows that pass are worked out exactly by VisitCap. Whoever changes a row
 * has to call UpdateArcs for it, and SkipEmptyRows once the walk over the rows is over.
 */
#include "collision/collmap/krdirectionmap.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <optional>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace collMap {
namespace {

using cadcam::krContourArcFitterInternal::AddInterval;
using cadcam::krContourArcFitterInternal::SubtractInterval;
using mathdef::kPi;
using Boundaries = krSweepPolySet::Boundaries;

// Also true for rows with gaps, as long as they are free on both sides of the seam at pi. The row
// must not be empty.
bool IsFullCircle(const Boundaries& row) {
  return row.front() == -kPi && row.back() == kPi;
}

// Within 3e-8; maps are far coarser, and a quarter of the time that they take is spent here.
inline double FastAcos(double cosine) {
  const double x = std::abs(cosine);
  const double low = 1.5707963050 + x * (-0.2145988016 + x * (0.0889789874 + x * -0.0501743046));
  const double high = 0.0308918810 + x * (-0.0170881256 + x * (0.0066700901 + x * -0.0012624911));
  // Rounding can bring a cosine just beyond 1, where the root would give no number. Negative ones
  // are mirrored: for -1 the angle here is 0 and the result pi.
  const double angle = std::sqrt(std::max(0.0, 1 - x)) * (low + x * x * (x * x) * high);
  return cosine < 0 ? kPi - angle : angle;
}

// For rows without free azimuths. Its sign bit is set, and stays so in sums and products.
constexpr float kNothingFree = -std::numeric_limits<float>::quiet_NaN();

// Up to a right angle to both sides, within 1e-7 and rounding.
template <class Number, class Factor>
Number FastSine(Number x) {
  // The sine's series up to the eleventh power. The first term left out is about 6e-8 at a right
  // angle and grows fast beyond it, so callers have to bring their angles into this range.
  const Number square = x * x, fourth = square * square;
  const auto getPair = [&](double first, double second) {
    return static_cast<Factor>(first) + square * static_cast<Factor>(second);
  };
  return x * (getPair(1, -1.0 / 6) +
              fourth * (getPair(1.0 / 120, -1.0 / 5040) + fourth * getPair(1.0 / 362880, -1.0 / 39916800)));
}

class Cap {
 public:
  Cap(const cadcam::krTPoint3d<double>& axis, double angle) : capCosine_(std::cos(angle)) {
    // The axis must not be zero: VisitRowsNear and SubtractTriangle turn such ones away before
    // they make a Cap.
    const double across = std::sqrt(axis.x * axis.x + axis.y * axis.y), length = axis.Length();
    sine_ = across / length;
    cosine_ = axis.z / length;
    if (across > 0) azimuth = std::copysign(FastAcos(axis.x / across), axis.y);
  }
  // What it covers in the row's middle, to both sides of its azimuth.
  double GetWidth(const krSectorTable::krRow& row) const {
    // A direction at polar angle p, turned by t from the axis' azimuth, is covered if cos(p) *
    // cosine_ + sin(p) * sine_ * cos(t) is at least capCosine_; this is solved for cos(t). For an
    // axis along x and 60 degrees, the row at the equator gets 0.5, so 60 degrees to both sides.
    const double excess = (capCosine_ - cosine_ * row.cosine) * row.inverseSine;
    if (sine_ == 0) return excess < 0 ? kPi : 0;  // a cone about z
    const double cosine = excess / sine_;
    // At 1 or more the cone doesn't reach the row; at -1 or less it covers the row all round.
    if (!(cosine < 1)) return 0;
    return cosine > -1 ? FastAcos(cosine) : kPi;
  }

  double azimuth = 0;

 private:
  double sine_, cosine_, capCosine_;
};

// One end may lie beyond the circle.
void SubtractAzimuths(Boundaries& row, double low, double high) {
  SubtractInterval(row, low, high);
  // From -3.5 to -3, the part below -pi comes back at the other end as 2.78 to pi.
  if (low < -kPi) SubtractInterval(row, low + 2 * kPi, kPi);
  if (high > kPi) SubtractInterval(row, -kPi, high - 2 * kPi);
}

// One end may lie beyond the circle.
bool HasFreeAzimuth(const Boundaries& row, double low, double high) {
  const auto isFreeBetween = [&row](double from, double to) {
    for (size_t i = 0; i < row.size(); i += 2) {
      // Strictly, so an interval that is merely touched does not count as free.
      if (row[i] < to && from < row[i + 1]) return true;
    }
    return false;
  };
  return isFreeBetween(low, high) || (low < -kPi && isFreeBetween(low + 2 * kPi, kPi)) ||
         (high > kPi && isFreeBetween(-kPi, high - 2 * kPi));
}

}  // namespace

krSectorTable::krSectorTable(uint32_t rowCount) : step_(kPi / rowCount) {
  if (rowCount == 0) throw misc::krException(0, L"A map of directions needs rows");
  for (uint32_t i = 0; i < rowCount; ++i) {
    // Middles never lie on a pole, so the inverse sine stays finite. With 180 rows the first is at
    // half a degree and gets about 115.
    const double polar = (i + 0.5) * step_;
    rows_.push_back({std::cos(polar), 1 / std::sin(polar)});
  }
}

krDirectionMap::krDirectionMap(const krSectorTable& table)
    : table_(&table), rows_(table.GetRows().size(), Boundaries{-kPi, kPi}), end_(rows_.size()) {
  MakeArcs();
}

krDirectionMap::krDirectionMap(const krSectorTable& table, const krSweepPolySet& region)
    : table_(&table), rows_(table.GetRows().size()), end_(rows_.size()) {
  const double step = table.GetStep();
  const std::vector<krSweepPolySet::krColumn>& columns = region.GetColumns();
  for (size_t i = 0; i + 1 < columns.size(); ++i) {
    const Boundaries& polars = columns[i].boundaries;
    for (size_t j = 0; j < polars.size(); j += 2) {
      // Takes the rows whose middles lie within half a row of the interval. With steps of one
      // degree, 10 to 12 degrees become 9.5 to 12.5 and thus the rows 9 to 12.
      const double from = std::max(0.0, polars[j] / step - 0.5);
      const double to = std::min(polars[j + 1] / step + 0.5, static_cast<double>(end_));
      for (auto row = static_cast<size_t>(from); static_cast<double>(row) < to; ++row) {
        AddInterval(rows_[row], columns[i].x, columns[i + 1].x);
      }
    }
  }
  // Runs while end_ still counts all rows, so that each has its place in arcs_.
  MakeArcs();
  SkipEmptyRows();
}

void krDirectionMap::MakeArcs() {
  // Rounded up to whole groups: 10 rows take 3 groups, and the last has two places to spare. These
  // are marked as having nothing free, so that no walk visits rows that don't exist.
  arcs_.resize((end_ + 3) / 4);
  arcs_.back().cosine = Four{kNothingFree, kNothingFree, kNothingFree, kNothingFree};
  for (size_t i = 0; i < end_; ++i) {
    const krSectorTable::krRow& row = table_->GetRows()[i];
    arcs_[i / 4].cosine[i % 4] = static_cast<float>(row.cosine);
    arcs_[i / 4].sine[i % 4] = static_cast<float>(1 / row.inverseSine);
    UpdateArcs(i);
  }
}

void krDirectionMap::krArcs::Set(size_t row, double from, double to) {
  const double half = std::min(kPi, (to - from) / 2);
  // An arc across the seam comes with its end raised by a turn. From 3 to 3.5 the middle 3.25 is
  // brought back to -3.03.
  const double middle = from + half - (from + half > kPi ? 2 * kPi : 0), aside = std::abs(middle);
  // Cosines are taken as sines of the complement, and angles over a right angle are mirrored,
  // which keeps all four within the range of FastSine. The sign of y is put back below.
  const Four sines = FastSine<Four, float>(
      Four{static_cast<float>(kPi / 2 - aside), static_cast<float>(std::min(aside, kPi - aside)),
           static_cast<float>(kPi / 2 - half), static_cast<float>(std::min(half, kPi - half))});
  x[row] = sines[0];
  y[row] = middle < 0 ? -sines[1] : sines[1];
  halfCosine[row] = sines[2];
  halfSine[row] = sines[3];
}

inline krDirectionMap::Four krDirectionMap::krArcs::GetNearest(float toX, float toY, float length) const {
  const Four along = x * toX + y * toY, left = x * toY - y * toX, aside = left > -left ? left : -left;
  // If the vector points into the arc, the product is its full length. Otherwise the nearer end
  // counts, by the cosine of a difference: for half a length of 30 degrees and a vector 90 degrees
  // off the middle, this is half of the vector's length.
  return along > halfCosine * length ? Four{} + length : halfCosine * along + halfSine * aside;
}

// They lie between the two widest gaps.
void krDirectionMap::UpdateArcs(size_t row) {
  // Narrower gaps are swallowed by the arcs, which therefore hold at least what is free: a cone
  // that misses them misses the row.
  const Boundaries& free = rows_[row];
  krFourRows& four = arcs_[row / 4];
  const size_t own = row % 4;
  four.partedRows &= ~(1u << own);
  if (free.empty()) {
    four.cosine[own] = kNothingFree;
    return;
  }
  struct Gap {
    double from = 0, to = 0;
  };
  // The first gap is the one across the seam, begun a turn earlier. It has no width if the row is
  // free on both sides of the seam.
  Gap widest{free.back() - 2 * kPi, free.front()}, next;
  for (size_t i = 2; i < free.size(); i += 2) {
    if (free[i] - free[i - 1] > next.to - next.from) next = {free[i - 1], free[i]};
    // The former widest gap moves to next, which thus always holds the second widest.
    if (next.to - next.from > widest.to - widest.from) std::swap(next, widest);
  }
  const auto set = [&](krArcs& arcs, double from, double to) {
    arcs.Set(own, from, to > from ? to : to + 2 * kPi);
  };
  // With only one gap there is one arc. Free from -pi to -1 and from 1 to pi, the seam's gap is
  // empty and the arc runs from 1 to -1 + 2 pi. A row that is free all round begins and ends at
  // -pi and so gets a whole turn.
  if (next.to > next.from) {
    set(four.first, widest.to, next.from);
    set(four.second, next.to, widest.from);
    four.partedRows |= 1u << own;
    return;
  }
  set(four.first, widest.to, widest.from);
  // Where another row of the group is parted, the second arcs are asked for all four, so here they
  // have to give the same answer.
  for (Four krArcs::* numbers : {&krArcs::x, &krArcs::y, &krArcs::halfCosine, &krArcs::halfSine})
    (four.second.*numbers)[own] = (four.first.*numbers)[own];
}

// Calls visit(row) for the rows whose arcs a cone covers some of, or nearly so; true ends the walk.
template <class Visitor>
bool krDirectionMap::VisitRowsNear(const Point& axis, double angle, const Visitor& visit) const {
  using FourIntegers = int32_t __attribute__((vector_size(4 * sizeof(int32_t))));
  constexpr double kSlack = 3e-6;  // for rounding
  const double squaredAcross = axis.x * axis.x + axis.y * axis.y;
  const double length = std::sqrt(squaredAcross + axis.z * axis.z);
  if (length == 0) return false;
  const double scale = 1 / length;
  const double polar = FastAcos(axis.z * scale), perAngle = 1 / table_->GetStep();
  const auto getRow = [&](double at) {
    return static_cast<size_t>(static_cast<int>(
        std::min(std::max(0.0, at * perAngle + 0.5), static_cast<double>(static_cast<int>(end_)))));
  };
  // Rounding to the nearest number finds the first row whose middle lies at or beyond an angle.
  // With steps of one degree, a cone of 2 around 10 degrees gets the rows 8 to 11, with middles
  // from 8.5 to 11.5.
  const size_t first = std::max(first_, getRow(polar - angle - kSlack)), end = getRow(polar + angle + kSlack);
  if (first >= end) return false;
  const auto x = static_cast<float>(axis.x * scale), y = static_cast<float>(axis.y * scale),
             z = static_cast<float>(axis.z * scale),
             sine = static_cast<float>(std::sqrt(squaredAcross) * scale),
             least = static_cast<float>(FastSine<double, double>(kPi / 2 - std::min(angle, kPi)) - kSlack);
  // Groups are looked at as a whole, so up to three rows before and after the range are tested as
  // well.
  for (size_t i = first / 4; i * 4 < end; ++i) {
    const krFourRows& four = arcs_[i];
    Four nearest = four.first.GetNearest(x, y, sine);
    if (four.partedRows != 0) {
      const Four other = four.second.GetNearest(x, y, sine);
      nearest = nearest > other ? nearest : other;
    }
    // Comparing what is no number could trap: above 0 are those whose bits are a positive integer.
    const auto isNear = std::bit_cast<FourIntegers>(four.cosine * z + four.sine * nearest - least) > 0;
    const auto halves = std::bit_cast<std::array<uint64_t, 2>>(isNear);
    if ((halves[0] | halves[1]) == 0) continue;
    // A true comparison sets all bits of its place, of which one is kept for each row. The mask is
    // complete before any visit, so visit may change the arcs of its row.
    for (unsigned near =
             static_cast<unsigned>((isNear[0] & 1) | (isNear[1] & 2) | (isNear[2] & 4) | (isNear[3] & 8));
         near != 0; near &= near - 1) {
      if (visit(i * 4 + static_cast<size_t>(std::countr_zero(near)))) return true;
    }
  }
  return false;
}

// Calls visit(row, low, high) with the azimuths that a cone covers in the rows' middles, where some of them
// are free; true ends the walk. One end may lie beyond the circle. What is covered all round comes as [-pi,
// pi].
template <class Visitor>
bool krDirectionMap::VisitCap(const Point& axis, double angle, const Visitor& visit) const {
  std::optional<Cap> cap;
  return VisitRowsNear(axis, angle, [&](size_t i) {
    // Made for the first row that is near, as most cones never come so far.
    if (!cap) cap.emplace(axis, angle);
    // A middle of 0 makes full cover come out as exactly [-pi, pi], whatever the azimuth.
    const double width = cap->GetWidth(table_->GetRows()[i]), middle = width == kPi ? 0 : cap->azimuth;
    return width > 0 && HasFreeAzimuth(rows_[i], middle - width, middle + width) &&
           visit(i, middle - width, middle + width);
  });
}

void krDirectionMap::SubtractCap(const Point& direction, double angle) {
  VisitCap(direction, angle, [&](size_t i, double low, double high) {
    SubtractAzimuths(rows_[i], low, high);
    UpdateArcs(i);
    return false;
  });
  SkipEmptyRows();
}

void krDirectionMap::SubtractTriangle(const std::array<Point, 3>& corners) {
  const auto& [a, b, c] = corners;
  const Point sides[] = {a.Cross(b), b.Cross(c), c.Cross(a)};
  if (std::ranges::find(sides, Point()) != std::end(sides)) return;  // seen from its edge
  // The sign tells which way round the corners go, and thus turns the three normals away from the
  // triangle.
  const double outwards = sides[0].Dot(c) < 0 ? 1 : -1;
  // The planes through the origin and one side each bound a half sphere outside the triangle.
  // Whatever none of the three covers leads through it.
  const Cap outside[] = {
      {sides[0] * outwards, kPi / 2}, {sides[1] * outwards, kPi / 2}, {sides[2] * outwards, kPi / 2}};
  Boundaries inside;
  for (size_t i = first_; i < end_; ++i) {
    if (rows_[i].empty()) continue;
    inside = {-kPi, kPi};
    for (const Cap& half : outside) {
      const double width = half.GetWidth(table_->GetRows()[i]);
      if (width == kPi) {
        inside.clear();
      } else if (width > 0) {
        SubtractAzimuths(inside, half.azimuth - width, half.azimuth + width);
      }
    }
    for (size_t j = 0; j < inside.size(); j += 2) SubtractInterval(rows_[i], inside[j], inside[j + 1]);
    if (!inside.empty()) UpdateArcs(i);
  }
  SkipEmptyRows();
}

// Rows lose free azimuths but never gain any, so both ends only move inwards. They meet when
// nothing is free, which is what IsEmpty asks.
void krDirectionMap::SkipEmptyRows() {
  while (first_ < end_ && rows_[first_].empty()) ++first_;
  while (first_ < end_ && rows_[end_ - 1].empty()) --end_;
}

bool krDirectionMap::HasFreeDirection(const Point& direction, double angle) const {
  return VisitCap(direction, angle, [](size_t, double, double) { return true; });
}

// Looks at the arcs alone. It may be true for a cone that falls into one of the narrower gaps they
// leave out.
bool krDirectionMap::MayHaveFreeDirection(const Point& direction, double angle) const {
  return VisitRowsNear(direction, angle, [](size_t) { return true; });
}

krSweepPolySet krDirectionMap::ToSweepPolySet(double azimuthMargin, double polarMargin) const {
  using cadcam::krContourArcFitterInternal::IntersectIntervals;
  krSweepPolySet set;
  for (size_t i = 0; i < rows_.size(); ++i) {
    Boundaries row = rows_[i];
    if (azimuthMargin > 0 && !row.empty()) {
      // Circles of equal polar angle shrink towards the poles, so the same way on the sphere is a
      // wider azimuth: twice as much at 30 degrees.
      const double margin = azimuthMargin * table_->GetRows()[i].inverseSine;
      if (IsFullCircle(row)) {
        // What runs across the seam keeps no distance from it.
        const double low = std::min(-kPi, row[row.size() - 2] - 2 * kPi);
        // Both ends are drawn out to where the free part ends beyond the seam. Free from -pi to -2
        // and from 1 to pi, the row reaches from -5.28 to 4.28, and the margin is taken there
        // instead of at pi.
        row.back() = std::max(kPi, row[1] + 2 * kPi);
        row.front() = low;
      }
      Boundaries shrunk;
      for (size_t j = 0; j < row.size(); j += 2) AddInterval(shrunk, row[j] + margin, row[j + 1] - margin);
      IntersectIntervals(shrunk, {-kPi, kPi});
      row = std::move(shrunk);
    }
    // The sections run along the polar angle here, so Transpose has to swap the axes afterwards.
    set.AddCrossSection(static_cast<double>(i) * table_->GetStep(), std::move(row));
  }
  set.AddCrossSection(kPi, {});
  set = Transpose(set);
  return polarMargin > 0 ? ErodeY(set, polarMargin) : set;
}

}  // namespace collMap
