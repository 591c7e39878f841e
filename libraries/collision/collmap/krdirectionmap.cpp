#include "collision/collmap/krdirectionmap.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"

namespace collMap {
namespace {

using cadcam::krContourArcFitterInternal::AddInterval;
using cadcam::krContourArcFitterInternal::SubtractInterval;
using mathdef::kPi;
using Boundaries = krSweepPolySet::Boundaries;

bool IsFullCircle(const Boundaries& row) {
  return row.front() == -kPi && row.back() == kPi;
}

// Within 3e-8; maps are far coarser, and a quarter of the time that they take is spent here.
inline double FastAcos(double cosine) {
  const double x = std::abs(cosine);
  const double low = 1.5707963050 + x * (-0.2145988016 + x * (0.0889789874 + x * -0.0501743046));
  const double high = 0.0308918810 + x * (-0.0170881256 + x * (0.0066700901 + x * -0.0012624911));
  const double angle = std::sqrt(std::max(0.0, 1 - x)) * (low + x * x * (x * x) * high);
  return cosine < 0 ? kPi - angle : angle;
}

class Cap {
 public:
  Cap(const cadcam::krTPoint3d<double>& axis, double angle) : capCosine_(std::cos(angle)) {
    const double across = std::sqrt(axis.x * axis.x + axis.y * axis.y), length = axis.Length();
    sine_ = across / length;
    cosine_ = axis.z / length;
    polar = FastAcos(cosine_);
    if (across > 0) x = axis.x / across, y = axis.y / across;
    azimuth = std::copysign(FastAcos(x), y);
  }
  // What it covers in the row's middle, to both sides of its azimuth.
  double GetWidth(const krSectorTable::krRow& row) const { return GetWidth(GetWidthCosine(row)); }
  static double GetWidth(double cosine) {
    if (!(cosine < 1)) return 0;
    return cosine > -1 ? FastAcos(cosine) : kPi;
  }
  // Infinite for a cone about z.
  double GetWidthCosine(const krSectorTable::krRow& row) const {
    return (capCosine_ - cosine_ * row.cosine) * row.inverseSine / sine_;
  }

  double polar = 0, azimuth = 0;
  double x = 1, y = 0;  // towards the azimuth

 private:
  double sine_, cosine_, capCosine_;
};

// One end may lie beyond the circle.
void SubtractAzimuths(Boundaries& row, double low, double high) {
  SubtractInterval(row, low, high);
  if (low < -kPi) SubtractInterval(row, low + 2 * kPi, kPi);
  if (high > kPi) SubtractInterval(row, -kPi, high - 2 * kPi);
}

// One end may lie beyond the circle.
bool HasFreeAzimuth(const Boundaries& row, double low, double high) {
  const auto isFreeBetween = [&row](double from, double to) {
    for (size_t i = 0; i < row.size(); i += 2) {
      if (row[i] < to && from < row[i + 1]) return true;
    }
    return false;
  };
  return isFreeBetween(low, high) || (low < -kPi && isFreeBetween(low + 2 * kPi, kPi)) ||
         (high > kPi && isFreeBetween(-kPi, high - 2 * kPi));
}

}  // namespace

krSectorTable::krSectorTable(uint32_t rowCount) : step_(kPi / rowCount) {
  for (uint32_t i = 0; i < rowCount; ++i) {
    const double polar = (i + 0.5) * step_;
    rows_.push_back({std::cos(polar), 1 / std::sin(polar)});
  }
}

krDirectionMap::krDirectionMap(const krSectorTable& table)
    : table_(&table),
      rows_(table.GetRows().size(), Boundaries{-kPi, kPi}),
      gaps_(rows_.size()),
      end_(rows_.size()) {}

krDirectionMap::krDirectionMap(const krSectorTable& table, const krSweepPolySet& region)
    : table_(&table), rows_(table.GetRows().size()), gaps_(rows_.size()), end_(rows_.size()) {
  const double step = table.GetStep();
  const std::vector<krSweepPolySet::krColumn>& columns = region.GetColumns();
  for (size_t i = 0; i + 1 < columns.size(); ++i) {
    const Boundaries& polars = columns[i].boundaries;
    for (size_t j = 0; j < polars.size(); j += 2) {
      const double from = std::max(0.0, polars[j] / step - 0.5);
      const double to = std::min(polars[j + 1] / step + 0.5, static_cast<double>(end_));
      for (auto row = static_cast<size_t>(from); static_cast<double>(row) < to; ++row) {
        AddInterval(rows_[row], columns[i].x, columns[i + 1].x);
      }
    }
  }
  for (size_t row = 0; row < end_; ++row) UpdateGap(row);
  SkipEmptyRows();
}

// Calls visit(row, low, high) with the azimuths that a cone covers in the rows' middles; true ends the walk.
// One end may lie beyond the circle. What is covered all round comes as [-pi, pi]. Rows in which nothing is
// free there may be left out.
template <class Visitor>
bool krDirectionMap::VisitCap(const Point& axis, double angle, const Visitor& visit) const {
  const Cap cap(axis, angle);
  constexpr double kSlack = 1e-6;  // rows beyond the cone have no width
  const double from = std::max(0.0, (cap.polar - angle - kSlack) / table_->GetStep() + 0.5);
  const double to = std::max(0.0, (cap.polar + angle + kSlack) / table_->GetStep() + 0.5);
  const auto count = static_cast<double>(end_);
  const size_t first = std::max(first_, static_cast<size_t>(std::min(from, count)));
  const size_t end = std::min(end_, static_cast<size_t>(std::min(to, count)));
  for (size_t i = first; i < end; ++i) {
    const double cosine = cap.GetWidthCosine(table_->GetRows()[i]);
    const krGap& gap = gaps_[i];
    const double aside = gap.x * cap.x + gap.y * cap.y, across = std::abs(gap.x * cap.y - gap.y * cap.x);
    if (aside >= gap.cosine && cosine >= gap.cosine * aside + gap.sine * across) continue;
    const double width = Cap::GetWidth(cosine);
    if (width == 0 || rows_[i].empty()) continue;
    const bool isAllRound = width == kPi;
    if (visit(i, isAllRound ? -kPi : cap.azimuth - width, isAllRound ? kPi : cap.azimuth + width))
      return true;
  }
  return false;
}

void krDirectionMap::UpdateGap(size_t row) {
  const Boundaries& free = rows_[row];
  if (free.empty()) return;
  double from = free.back() - 2 * kPi, to = free.front();
  for (size_t i = 2; i < free.size(); i += 2)
    if (free[i] - free[i - 1] > to - from) from = free[i - 1], to = free[i];
  // A little more isn't worth the time.
  constexpr double kLeastGrowth = 0.01;
  const double half = (to - from) / 2, middle = (from + to) / 2;
  if (half < gaps_[row].half + kLeastGrowth) return;
  gaps_[row] = {std::cos(middle), std::sin(middle), std::cos(half), std::sin(half), half};
}

void krDirectionMap::SubtractCap(const Point& direction, double angle) {
  VisitCap(direction, angle, [&](size_t i, double low, double high) {
    if (!HasFreeAzimuth(rows_[i], low, high)) return false;  // in most rows
    SubtractAzimuths(rows_[i], low, high);
    UpdateGap(i);
    return false;
  });
  SkipEmptyRows();
}

void krDirectionMap::SubtractTriangle(const std::array<Point, 3>& corners) {
  const auto& [a, b, c] = corners;
  const Point sides[] = {a.Cross(b), b.Cross(c), c.Cross(a)};
  if (std::ranges::find(sides, Point()) != std::end(sides)) return;  // seen from its edge
  const double outwards = sides[0].Dot(c) < 0 ? 1 : -1;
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
    if (!inside.empty()) UpdateGap(i);
  }
  SkipEmptyRows();
}

void krDirectionMap::SkipEmptyRows() {
  while (first_ < end_ && rows_[first_].empty()) ++first_;
  while (first_ < end_ && rows_[end_ - 1].empty()) --end_;
}

bool krDirectionMap::HasFreeDirection(const Point& direction, double angle) const {
  return VisitCap(direction, angle,
                  [&](size_t i, double low, double high) { return HasFreeAzimuth(rows_[i], low, high); });
}

krSweepPolySet krDirectionMap::ToSweepPolySet(double azimuthMargin, double polarMargin) const {
  using cadcam::krContourArcFitterInternal::IntersectIntervals;
  krSweepPolySet set;
  for (size_t i = 0; i < rows_.size(); ++i) {
    Boundaries row = rows_[i];
    if (azimuthMargin > 0 && !row.empty()) {
      const double margin = azimuthMargin * table_->GetRows()[i].inverseSine;
      if (IsFullCircle(row)) {
        // What runs across the seam keeps no distance from it.
        const double low = std::min(-kPi, row[row.size() - 2] - 2 * kPi);
        row.back() = std::max(kPi, row[1] + 2 * kPi);
        row.front() = low;
      }
      Boundaries shrunk;
      for (size_t j = 0; j < row.size(); j += 2) AddInterval(shrunk, row[j] + margin, row[j + 1] - margin);
      IntersectIntervals(shrunk, {-kPi, kPi});
      row = std::move(shrunk);
    }
    set.AddCrossSection(static_cast<double>(i) * table_->GetStep(), std::move(row));
  }
  set.AddCrossSection(kPi, {});
  set = Transpose(set);
  return polarMargin > 0 ? ErodeY(set, polarMargin) : set;
}

}  // namespace collMap
