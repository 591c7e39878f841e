/*
 * Finds the point nearest to a given one on the triangles of several meshes. The constructor
 * gathers the usable triangles of all meshes in one array, and SortIntoTree then puts them in the
 * order of a search tree. FindClosest measures one triangle to get a bound, lets the tree offer
 * others, and translates the winner's place back into a triangle number and a mesh key. Each
 * thread remembers its last answer as the start for its next query.
 */
#include "cadcam/mesh/krdisttoolmeshpoint.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/spatial/krnearesttree.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace distTool {

namespace {

using Point = krDistToolMeshPoint::Point;
using Box = cadcam::kr3dBoundingBox<double>;
using Triangle = cadcam::krTriangleCorners;

constexpr double kZero = 1e-12;  // distances up to here count as 0

Box GetBox(const Triangle& triangle) {
  Box box(triangle.p0, triangle.p0);
  box.Extend(triangle.p1);
  box.Extend(triangle.p2);
  return box;
}

Point GetNormal(const Triangle& triangle) {
  return (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
}

// Corners at 0, 1 and 2 on a line are well apart but enclose no area, so both tests are needed.
// Infinite areas fail the last comparison, and NaN fails them all.
bool IsUsable(const Triangle& t) {
  const double area = GetNormal(t).Length() / 2;
  return Distance(t.p0, t.p1) > kZero && Distance(t.p1, t.p2) > kZero && Distance(t.p0, t.p2) > kZero &&
         area > kZero && area < HUGE_VAL;
}

// Numbers start at 1, so the 0 in a new thread's lastAnswer matches no tool. Unlike an address, a
// number doesn't come back when a tool is destroyed.
std::atomic<uint64_t> lastNumber{0};

// The triangle that this thread found last: its distance is a good bound for the next query.
thread_local struct {
  uint64_t tool = 0;
  uint32_t place = 0;
} lastAnswer;

}  // namespace

struct krDistToolMeshPoint::Data {
  struct Mesh {
    int key;
    size_t firstTriangle;
  };

  const uint64_t number = ++lastNumber;
  // Triangles are known outside by their number in the meshes; here they stand in the order of the tree.
  std::vector<Mesh> meshes;
  std::vector<Triangle> triangles;
  // Inverse to each other: if the tree's order is 2, 0, 1, then numbers[0] is 2 and places[2] is
  // 0.
  std::vector<uint32_t> numbers, places;
  cadcam::krNearestTree tree;
  Result reference{0, {}, {}, 0, -1};

  void SortIntoTree() {
    const auto count = static_cast<int32_t>(triangles.size());
    std::vector<Box> boxes;
    os::ReserveLarge(boxes, count);
    boxes.resize(count);
    misc::krParallelFor({}, 0, count, [&](int32_t i) { boxes[i] = GetBox(triangles[i]); });
    tree = cadcam::krNearestTree(boxes);
    numbers = tree.GetOrder();
    places.resize(count);
    std::vector<Triangle> sorted;
    os::ReserveLarge(sorted, count);
    sorted.resize(count);
    misc::krParallelFor({}, 0, count, [&](int32_t place) {
      sorted[place] = triangles[numbers[place]];
      places[numbers[place]] = place;
    });
    triangles.swap(sorted);
  }
};

krDistToolMeshPoint::krDistToolMeshPoint(const std::map<int, const cadcam::krTMesh<double>*>& meshes)
    : data_(std::make_unique<Data>()) {
  for (const auto& [key, mesh] : meshes) {
    KR_ASSERT(mesh);
    data_->meshes.push_back({key, data_->triangles.size()});
    const size_t count = mesh->GetNumberOfTriangles();
    os::ReserveLarge(data_->triangles, data_->triangles.size() + count);
    // Taken even from an unusable triangle, so that FindClosest has a point to measure to when no
    // triangle passes IsUsable.
    if (count > 0 && data_->reference.meshKey == -1) {
      data_->reference = {0, mesh->GetTrianglePoint(0, 0), mesh->GetTriangles()[0].normal, 0, key};
    }
    for (size_t i = 0; i < count; ++i) {
      const Triangle triangle{mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1),
                              mesh->GetTrianglePoint(i, 2)};
      if (IsUsable(triangle)) data_->triangles.push_back(triangle);
    }
  }
  data_->SortIntoTree();
}

krDistToolMeshPoint::~krDistToolMeshPoint() = default;

krDistToolMeshPoint::Result krDistToolMeshPoint::FindClosest(const Point& p) const {
  const Data& data = *data_;
  if (data.triangles.empty()) {
    Result result = data.reference;
    result.distance = Distance(p, result.closest);
    return result;
  }

  double best = std::numeric_limits<double>::max();  // squared
  uint32_t nearest = 0;
  Point closest;
  const auto measure = [&](uint32_t place) -> double {
    const Point foot = ClosestPointOnTriangle3d(data.triangles[place], p);
    double squared = SquaredDistance(foot, p);
    // Triangles that meet at the query point thus tie at exactly 0, and the lower number wins
    // instead of rounding noise.
    if (squared <= kZero * kZero) squared = 0;
    if (squared < best || (squared == best && data.numbers[place] < data.numbers[nearest])) {
      best = squared;
      nearest = place;
      closest = foot;
    }
    return best;
  };
  // The remembered place fits only the tool it came from, hence the comparison. Measuring it first
  // also sets nearest and closest before the tree is walked.
  data.tree.Visit(p, measure(lastAnswer.tool == data.number ? lastAnswer.place : 0), measure);
  lastAnswer = {data.number, nearest};

  const uint32_t triangle = data.numbers[nearest];
  // Finds the first mesh that starts beyond the triangle; the one before owns it. With starts 0,
  // 5, 5 and 9, triangle 5 belongs to the third mesh, as the second is empty.
  const auto mesh = std::partition_point(data.meshes.begin(), data.meshes.end(),
                                         [&](const Data::Mesh& m) { return m.firstTriangle <= triangle; });
  return {std::sqrt(best), closest, GetNormal(data.triangles[nearest]), triangle, std::prev(mesh)->key};
}

void krDistToolMeshPoint::GetTriangleCorners(size_t triangle, Point& p0, Point& p1, Point& p2) const {
  if (data_->triangles.empty()) {
    p0 = p1 = p2 = data_->reference.closest;
    return;
  }
  if (triangle >= data_->triangles.size()) {
    throw misc::krIdxRangeException<size_t>(data_->triangles.size() - 1, triangle);
  }
  // Takes the number that FindClosest returns, not a place in the tree.
  const Triangle& corners = data_->triangles[data_->places[triangle]];
  p0 = corners.p0;
  p1 = corners.p1;
  p2 = corners.p2;
}

}  // namespace distTool
