/*
 * Builds a tree with four children a node over boxes, which it divides by their centres. The
 * constructor splits the items level by level, each larger range by three halvings, and the ranges
 * become nodes under the same numbers. Then it goes back up from the deepest level, writes the
 * bounds of the children and joins them for the parent. Nodes of one level share no items, which
 * lets ForAll take them in parallel, but the levels must follow one another.
 */
#include "cadcam/spatial/krnearesttree.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

struct Item {
  float position[3];
  uint32_t number;
};

// A node's items: those of child i stand from borders[i] to borders[i + 1].
struct Range {
  uint32_t borders[5];

  Range(uint32_t first, uint32_t last) : borders{first, first, first, first, last} {}
};

// Puts the smaller half along the longest axis first and returns where the other one begins.
uint32_t Halve(std::vector<Item>& items, uint32_t first, uint32_t last) {
  constexpr float kMax = std::numeric_limits<float>::max();
  float low[] = {kMax, kMax, kMax}, high[] = {-kMax, -kMax, -kMax};
  for (uint32_t i = first; i < last; ++i) {
    for (int axis = 0; axis < 3; ++axis) {
      low[axis] = std::min(low[axis], items[i].position[axis]);
      high[axis] = std::max(high[axis], items[i].position[axis]);
    }
  }
  int longest = 0;
  for (int axis = 1; axis < 3; ++axis)
    if (high[axis] - low[axis] > high[longest] - low[longest]) longest = axis;
  const uint32_t middle = first + (last - first + 1) / 2;
  std::nth_element(
      items.begin() + first, items.begin() + middle, items.begin() + last,
      [longest](const Item& a, const Item& b) { return a.position[longest] < b.position[longest]; });
  return middle;
}

void Split(std::vector<Item>& items, Range& range) {
  auto& borders = range.borders;
  const uint32_t first = borders[0], last = borders[4];
  if (last - first <= 4) {
    // Two items from 0 on give the borders 0, 1, 2, 2, 2: one item a child, the last two children
    // empty.
    for (int i = 1; i < 4; ++i) borders[i] = std::min(first + i, last);
    return;
  }
  // The middle comes first, as it bounds the other two halvings. Five items get the borders 0, 2,
  // 3, 4, 5, since Halve puts the odd one in front.
  borders[2] = Halve(items, first, last);
  borders[1] = Halve(items, first, borders[2]);
  borders[3] = Halve(items, borders[2], last);
}

void ForAll(size_t begin, size_t end, const std::function<void(int32_t)>& body) {
  misc::krParallelFor({}, static_cast<int32_t>(begin), static_cast<int32_t>(end), body);
}

}  // namespace

// Level by level, the nodes of one side by side: down to divide the items, up to join the boxes.
krNearestTree::krNearestTree(const std::vector<Box>& boxes) {
  // Child entries carry kInner as the mark of a node, so places in order_ must stay below it.
  KR_ASSERT(boxes.size() < kInner);
  if (boxes.empty()) return;
  Box all;
  for (const Box& box : boxes) all.Extend(box);
  center_ = (all.min + all.max) / 2;
  extent_ = all.GetDiagonalLength();

  std::vector<Item> items;
  os::ReserveLarge(items, boxes.size());
  items.resize(boxes.size());
  ForAll(0, items.size(), [&](int32_t i) {
    // Subtracted in double before the cast, so that floats lose little when the boxes lie far from
    // zero.
    const krTPoint3d<double> p = (boxes[i].min + boxes[i].max) / 2 - center_;
    items[i] = {{static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)},
                static_cast<uint32_t>(i)};
  });
  std::vector<Range> ranges{{0, static_cast<uint32_t>(items.size())}};
  std::vector<size_t> levels{0};
  while (levels.back() < ranges.size()) {
    const size_t begin = levels.back(), end = ranges.size();
    ForAll(begin, end, [&](int32_t i) { Split(items, ranges[i]); });
    for (size_t i = begin; i < end; ++i) {
      for (int child = 0; child < 4; ++child) {
        // Copied before the append, which may move the ranges. The appends run one after another
        // because their order numbers the nodes.
        const uint32_t first = ranges[i].borders[child], last = ranges[i].borders[child + 1];
        if (last - first > 1) ranges.emplace_back(first, last);
      }
    }
    levels.push_back(end);
  }
  order_.resize(items.size());
  ForAll(0, items.size(), [&](int32_t i) { order_[i] = items[i].number; });

  os::ReserveLarge(nodes_, ranges.size());
  nodes_.resize(ranges.size());
  uint32_t next = 1;
  for (size_t i = 0; i < ranges.size(); ++i) {
    for (int child = 0; child < 4; ++child) {
      const uint32_t first = ranges[i].borders[child], last = ranges[i].borders[child + 1];
      // The same walk and condition that appended the ranges, so next is the index of the child's
      // range. With five boxes the root holds kInner | 1, 2, 3, 4.
      nodes_[i].child[child] = last - first > 1 ? kInner | next++ : first;
    }
  }
  std::vector<Box> enclosing(ranges.size());
  // Children stand one level deeper than their parent, so their enclosing boxes must be ready
  // first.
  for (size_t level = levels.size() - 1; level > 0; --level) {
    ForAll(levels[level - 1], levels[level], [&](int32_t i) {
      for (int child = 0; child < 4; ++child) {
        if (ranges[i].borders[child] == ranges[i].borders[child + 1]) {
          // Puts an empty child infinitely far from every finite point; its entry in child still
          // holds a border.
          for (int axis = 0; axis < 3; ++axis)
            nodes_[i].low[axis][child] = nodes_[i].high[axis][child] = std::numeric_limits<float>::infinity();
          continue;
        }
        const uint32_t place = nodes_[i].child[child];
        const Box& box = place & kInner ? enclosing[place & ~kInner] : boxes[order_[place]];
        SetChild(nodes_[i], child, box);
        enclosing[i].Extend(box);
      }
    });
  }
}

void krNearestTree::SetChild(Node& node, int i, const Box& box) const {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  for (int axis = 0; axis < 3; ++axis) {
    // The cast can round inwards, as 0.1 becomes a float slightly above it; one step outwards
    // makes up for that.
    node.low[axis][i] = std::nextafter(static_cast<float>(box.min[axis] - center_[axis]), -kInfinity);
    node.high[axis][i] = std::nextafter(static_cast<float>(box.max[axis] - center_[axis]), kInfinity);
  }
}

}  // namespace cadcam
