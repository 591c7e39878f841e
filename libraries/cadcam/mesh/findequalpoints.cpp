#include "cadcam/mesh/findequalpoints.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>
#include <stdexcept>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/pointbits.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

constexpr int32_t kBlockSize = 1 << 14;

// fmod(a, step) for positive numbers, to the last bit and many times as fast: the multiple of the step that
// is taken off is at most one too large, and the difference is exact.
double GetRemainder(double a, double step) {
  const double quotient = a / step;
  if (!(quotient < 0x1p53)) return std::fmod(a, step);
  const double remainder = std::fma(-static_cast<double>(static_cast<int64_t>(quotient)), step, a);
  return remainder < 0 ? remainder + step : remainder;
}

template <class T>
krTPoint3d<T> Round(const krTPoint3d<T>& p, T step) {
  if (step == 0) return p;
  return {RoundCoordinate(p.x, step), RoundCoordinate(p.y, step), RoundCoordinate(p.z, step)};
}

// Sets first for the points that are still their own first ones. Each thread looks after the hashes of one
// range, in a table that nobody else touches.
template <class T>
void FindRoundedPoints(const std::vector<krTPoint3d<T>>& points, T step, std::vector<uint32_t>& first) {
  const auto count = static_cast<int32_t>(points.size());
  constexpr uint32_t kDone = 0xFFFFFFFF;
  // Not a vector: it would fill the memory first, on one thread.
  const auto hashes = std::make_unique_for_overwrite<uint32_t[]>(points.size());
  os::UseLargePages(hashes.get(), points.size() * sizeof(uint32_t));
  misc::krParallelFor({}, 0, count, [&](int32_t i) {
    const bool isFirst = first[i] == static_cast<uint32_t>(i);
    hashes[i] = isFirst ? std::min(HashPoint(Round(points[i], step)), kDone - 1) : kDone;
  });
  const uint64_t tables = count < 10'000 ? 1 : krOpenMPParams::GetWorkerCount();
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(tables), [&](int32_t part) {
    krIndexTable table(points.size() / tables / 4);
    for (int32_t i = 0; i < count; ++i) {
      const uint32_t hash = hashes[i];
      if (hash == kDone || hash * tables >> 32 != static_cast<uint64_t>(part)) continue;
      first[i] = table.FindOrInsert(hash, i, [&](uint32_t other) {
        return HaveEqualBits(Round(points[other], step), Round(points[i], step));
      });
    }
  });
}

}  // namespace

template <class T>
T RoundCoordinate(T value, T step) {
  if (value == 0) return value;
  const T size = std::abs(value);
  const T remainder = static_cast<T>(GetRemainder(size, step));
  const T down = size - remainder, up = step - remainder + size;
  return std::copysign(step * T(0.5) > remainder ? down : up, value);
}

template <class T>
std::vector<uint32_t> FindEqualPoints(const std::vector<krTPoint3d<T>>& points, T step) {
  if (points.size() > kMaxPoints) throw std::length_error("too many points");
  const auto count = static_cast<int32_t>(points.size());
  std::vector<uint32_t> first;
  os::ReserveLarge(first, count);
  first.resize(count);

  // Equal points mostly stand close together: what each block finds alone is cheap, and little is left.
  const auto threads = static_cast<int32_t>(krOpenMPParams::GetWorkerCount());
  misc::krParallelFor({.chunkSize = 1}, 0, threads, [&](int32_t thread) {
    krIndexTable table(kBlockSize);
    for (int64_t begin = int64_t{thread} * kBlockSize; begin < count;
         begin += int64_t{threads} * kBlockSize) {
      const int64_t end = std::min<int64_t>(count, begin + kBlockSize);
      for (auto i = static_cast<uint32_t>(begin); i < end; ++i) {
        first[i] = table.FindOrInsert(
            HashPoint(points[i]), i, [&](uint32_t other) { return HaveEqualBits(points[other], points[i]); });
      }
      table.Clear();
    }
  });
  FindRoundedPoints(points, step, first);
  // Points that are their own first ones aren't written to: others read them.
  misc::krParallelFor({}, 0, count, [&](int32_t i) {
    if (const uint32_t origin = first[first[i]]; origin != first[i]) first[i] = origin;
  });
  return first;
}

// Each point takes one of many more places. Only those that meet another one there are compared.
bool HaveEqualPoints(const std::vector<krTPoint3d<double>>& points) {
  constexpr size_t kPlacesPerPoint = 32;
  const int width = std::bit_width(std::max<size_t>(64, kPlacesPerPoint * points.size()) - 1);
  // Quicker than HashPoint: the coordinates don't wait for each other.
  const auto getPlace = [&](const krTPoint3d<double>& p) {
    uint64_t hash = GetBits(p.x) * 0x9E3779B97F4A7C15 + std::rotl(GetBits(p.y) * 0xBF58476D1CE4E5B9, 21) +
                    std::rotl(GetBits(p.z) * 0x94D049BB133111EB, 42);
    hash = (hash ^ hash >> 32) * 0xD6E8FEB86659FD93;
    return hash >> (64 - width);
  };
  std::vector<uint64_t> taken((size_t{1} << width) / 64);
  std::vector<uint64_t> shared;
  for (const auto& p : points) {
    const uint64_t place = getPlace(p), bit = uint64_t{1} << place % 64;
    if (taken[place / 64] & bit) shared.push_back(place);
    taken[place / 64] |= bit;
  }
  if (shared.empty()) return false;
  std::ranges::fill(taken, 0);
  for (const uint64_t place : shared) taken[place / 64] |= uint64_t{1} << place % 64;
  std::vector<krTPoint3d<double>> suspects;
  for (const auto& p : points) {
    const uint64_t place = getPlace(p);
    if (taken[place / 64] >> place % 64 & 1) suspects.push_back(p);
  }
  const std::vector<uint32_t> first = FindEqualPoints(suspects, 0.0);
  for (uint32_t i = 0; i < first.size(); ++i) {
    if (first[i] != i) return true;
  }
  return false;
}

template double RoundCoordinate(double, double);
template float RoundCoordinate(float, float);
template std::vector<uint32_t> FindEqualPoints(const std::vector<krTPoint3d<double>>&, double);
template std::vector<uint32_t> FindEqualPoints(const std::vector<krTPoint3d<float>>&, float);

}  // namespace cadcam
