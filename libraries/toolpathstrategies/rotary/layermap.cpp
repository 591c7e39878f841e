/*
 * Draws a body's triangles into an unrolled grid of radius ranges, then works out from that grid
 * and a tool which fields of a layer are free, colliding or unknown. BodyMap has Painter cut the
 * triangles into small pieces, then merges what each worker drew. LayerMap cuts the tool into
 * slices, finds how far around each field a slice may touch and surely does, and counts these
 * reaches on rings. Doubt ends as unknown, which leaves the place to an exact check. The map must
 * be complete before a layer is made from it.
 */
#include "toolpathstrategies/rotary/layermap.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "mathdef/krangles.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {
namespace {

using Point3d = cadcam::krTPoint3d<double>;
using CylPoint = cadcam::krTCylPoint<double>;

constexpr double kRounding = 1e-6;  // of a length; fields hold floats
constexpr double kMostFields = 4e5, kMostOnSide = 2e4;

// The shorter way round from one angle to another that differs by less than a turn.
double GetShortWay(double from, double to) {
  // From 350 to 10 degrees the plain difference is -340, so a turn is added and the way is 20.
  const double way = to - from;
  return way > mathdef::kPi ? way - kTurn : way < -mathdef::kPi ? way + kTurn : way;
}

// A part of the tool between two heights above its tip. It holds a cylinder and is held by another.
struct Slice {
  // The inner radius decides where the slice surely collides, the outer one where it may. With an
  // inner radius of 0 it never marks a place as colliding.
  double low, high, inner, outer;
};

// Empty for tools with pieces that are meshes.
std::vector<Slice> CutIntoSlices(const cc::krCollTool& tool) {
  std::vector<Slice> slices;
  for (const cc::krCollPrimitive& primitive : tool.GetPrimitives()) {
    const cc::krCollPiece& piece = primitive.GetPiece();
    // One mesh voids all slices, also those already cut: a tool known only in part could leave
    // places free where the mesh would touch.
    if (piece.As<cc::krCollMesh>()) return {};
    const double low = primitive.GetBottom(), height = primitive.GetTop() - low;
    const std::optional<cc::krCollArc> arc = piece.GetArc();
    // These stay whole. Only a solid piece without an arc gets a cylinder inside, by its narrower
    // end; the others can at most leave a place unknown.
    if (!arc || piece.bore || piece.As<cc::krCollLens>()) {
      const bool isSolid = !arc && !piece.bore;
      slices.push_back({low, low + height,
                        isSolid ? std::min(piece.GetBottomRadius(), piece.GetTopRadius()) : 0,
                        piece.GetMaxRadius()});
      continue;
    }
    // Thinner ones at the bottom, where balls widen fastest.
    constexpr int kSlices = 5;
    for (int i = 0; i < kSlices; ++i) {
      const double from = height * i * i / (kSlices * kSlices),
                   to = height * (i + 1) * (i + 1) / (kSlices * kSlices);
      const double below = low + from - piece.GetFrameHeight(), above = low + to - piece.GetFrameHeight();
      const auto [inner, outer] = std::minmax({arc->GetRadiusAt(below), arc->GetRadiusAt(above)});
      // If the arc is widest between both borders, the radii there miss it, and the outer cylinder
      // would be too thin to hold the slice.
      const bool hasWidest = below < arc->centreHeight && arc->centreHeight < above;
      slices.push_back({low + from, low + to, inner, hasWidest ? piece.GetMaxRadius() : outer});
    }
  }
  return slices;
}

// Draws triangles into the fields, in pieces that are hardly larger than a field.
class Painter {
 public:
  Painter(const MapGrid& grid, const BodyMap::Space& space, double innermost, double longest,
          std::vector<BodyMap::Field>& fields, interact::krUpdateHandlerExecutant* progress)
      : grid_(grid),
        space_(space),
        innermost_(innermost),
        longest_(longest),
        fields_(fields),
        progress_(progress) {}

  // Works off a stack that starts with the triangle itself. Each piece is dropped, drawn, or
  // replaced by its two halves until none is left.
  void Add(const cc::collTri& triangle) {
    open_.assign(1, {Corner(triangle.p0, space_), Corner(triangle.p1, space_), Corner(triangle.p2, space_)});
    while (!open_.empty()) {
      const auto [a, b, c] = open_.back();
      open_.pop_back();
      // A triangle lies nowhere farther out than its corners.
      if (std::max({a.unrolled.radius, b.unrolled.radius, c.unrolled.radius}) <= innermost_) continue;
      if (DrawStrip({a, b, c})) continue;
      // Halve splits the edge between its first two arguments, so the corners are passed in turned
      // order, with the longest edge first. Lengths stay squared, as Draw takes them.
      const double ab = SquaredDistance(a.place, b.place), bc = SquaredDistance(b.place, c.place),
                   ca = SquaredDistance(c.place, a.place), longest = std::max({ab, bc, ca});
      if (longest <= longest_ * longest_) {
        Draw(std::array{a.unrolled, b.unrolled, c.unrolled}, longest);
      } else if (ab == longest) {
        Halve(a, b, c);
      } else if (bc == longest) {
        Halve(b, c, a);
      } else {
        Halve(c, a, b);
      }
    }
  }

 private:
  struct Corner {
    Corner(const Point3d& p, const BodyMap::Space& space) : place(p), unrolled(space.ToCylindrical(p)) {}
    Point3d place;
    CylPoint unrolled;
  };
  void Halve(const Corner& a, const Corner& b, const Corner& c) {
    // The middle is taken in space and then unrolled. Averaging radii and angles would give a
    // point off the flat triangle, and AddTop would record it as surface.
    const Corner middle((a.place + b.place) * 0.5, space_);
    open_.push_back({a, middle, c});
    open_.push_back({middle, b, c});
  }

  // Facets of long shafts run along all of them, and would fall into a million halves of halves. Those that
  // are narrow are cut straight across the axis, into pieces with up to five corners. False for others.
  bool DrawStrip(std::array<Corner, 3> corners) {
    std::ranges::sort(corners, {}, [](const Corner& corner) { return corner.unrolled.height; });
    const auto& [low, middle, high] = corners;
    const double bottom = low.unrolled.height, length = high.unrolled.height - bottom,
                 bend = middle.unrolled.height;
    if (length <= longest_) return false;
    // The way from the long edge to the middle corner at the same height. It is square to the
    // axis, and no cut across the triangle is wider.
    const Point3d along = high.place - low.place,
                  aside = middle.place - low.place - along * ((bend - bottom) / length);
    const double width = aside.Length();
    if (width > longest_) return false;

    const auto cut = [&](const Corner& from, const Corner& to, double height) {
      const double share = (height - from.unrolled.height) / (to.unrolled.height - from.unrolled.height);
      return space_.ToCylindrical(from.place + (to.place - from.place) * share);
    };
    // Each piece spans an equal share of the height. Over one share the long edge also drifts
    // sideways by run, so the corners of a piece are at most width + run apart across the axis.
    const double count = std::ceil(along.Length() / longest_),
                 run = std::sqrt(std::max(0.0, along.SquaredLength() - length * length)) / count;
    std::array<CylPoint, 5> piece;  // both ends, and the middle corner if it lies between them
    piece.fill(low.unrolled);
    for (int i = 1; i <= count; ++i) {
      const double height = bottom + length * (i / count);
      piece[0] = piece[2];
      piece[1] = piece[3];
      // With corners at heights 0, 35 and 100 and ten pieces, the fourth runs from 30 to 40 and
      // gets the middle corner too. Elsewhere the fifth entry repeats the first, which changes no
      // range.
      piece[4] = piece[0].height < bend && bend < height ? middle.unrolled : piece[0];
      piece[2] = i < count ? cut(low, high, height) : high.unrolled;
      piece[3] = i == count      ? high.unrolled
                 : height < bend ? cut(low, middle, height)
                                 : cut(middle, high, height);
      Draw(piece, (width + run) * (width + run));
    }
    return true;
  }

  // Widens the range of radii in each field of the rows and columns that the corners span.
  // squaredLength has to bound the squared distance of any two corners across the axis, or the
  // range may miss some surface.
  void Draw(std::span<const CylPoint> corners, double squaredLength) {
    constexpr size_t kPiecesBetweenLooks = 2048;
    if (progress_ && pieces_++ % kPiecesBetweenLooks == 0) progress_->CheckAbort();
    const auto [inner, outer] = std::ranges::minmax(corners, {}, &CylPoint::radius);
    const auto [lower, upper] = std::ranges::minmax(corners, {}, &CylPoint::height);
    // So much nearer to the axis than its corners a triangle may come.
    const double squared = inner.radius * inner.radius - squaredLength / 3;
    // Between corners the squared radius falls by at most a third of the squared length: from a
    // radius of 10 and a squared length of 3 to the root of 99, about 9.95. Below 0 the piece may
    // meet the axis.
    const double nearest = squared > 0 ? std::sqrt(squared) : 0;
    const auto low = static_cast<float>(nearest * (1 - kRounding)),
               high = static_cast<float>(outer.radius * (1 + kRounding));
    int first = 0, count = grid_.columns;
    // A piece shorter than half its nearest radius covers far less than half a turn, so the
    // shorter way from the first corner to another is the right one.
    if (4 * squaredLength < squared) {  // else it may lie all round the axis
      double least = 0, most = 0;
      for (const CylPoint& corner : corners) {
        const double turn = GetShortWay(corners[0].angle, corner.angle);
        least = std::min(least, turn);
        most = std::max(most, turn);
      }
      first = grid_.GetColumn(corners[0].angle + least);
      // The range may cross the seam: of 100 columns, 98 to 1 gives (1 - 98 + 100) % 100 + 1 = 4.
      count = (grid_.GetColumn(corners[0].angle + most) - first + grid_.columns) % grid_.columns + 1;
    }
    for (int row = grid_.GetRow(lower.height); row <= grid_.GetRow(upper.height); ++row) {
      for (int i = 0; i < count; ++i) {
        BodyMap::Field& field = GetField((first + i) % grid_.columns, row);
        field.low = std::min(field.low, low);
        field.high = std::max(field.high, high);
      }
    }
    for (const CylPoint& corner : corners)
      AddTop(grid_.GetColumn(corner.angle), grid_.GetRow(corner.height), corner);
  }

  void AddTop(int column, int row, const CylPoint& p) {
    GetField(column, row).AddTop(static_cast<float>(p.radius * (1 - kRounding)), static_cast<float>(p.angle));
  }

  BodyMap::Field& GetField(int column, int row) {
    return fields_[static_cast<size_t>(row) * grid_.columns + column];
  }

  const MapGrid& grid_;
  const BodyMap::Space& space_;
  const double innermost_, longest_;
  std::vector<BodyMap::Field>& fields_;
  interact::krUpdateHandlerExecutant* const progress_;
  size_t pieces_ = 0;
  std::vector<std::array<Corner, 3>> open_;
};

// No less and no more than the arc sine, for 0 to 1.
double GetMostArcSine(double x) {
  return x * (1 + (mathdef::kPi / 2 - 1) * x * x);
}
double GetLeastArcSine(double x) {
  return x * (1 + x * x / 6);
}

// How far around a field a slice of the tool may touch what stands there, and surely does so.
struct Reach {
  int column;
  double most, least;                 // in radians, however wide the slice is
  double inverseNearest, inverseTop;  // of the radii for which these hold
};

// A point at radius r and an angle a from the tool's axis stands r * cos(a) high along it, so it
// is above the slice's bottom only while a < acos(low / r). For low 10 and r 20 that is 60
// degrees.
std::vector<Reach> GetReaches(const BodyMap& body, int row, const Slice& slice, double radius) {
  std::vector<Reach> reaches;
  const double low = radius + slice.low, high = radius + slice.high;
  const MapGrid& grid = body.GetGrid();
  const BodyMap::Field* field = &body.GetFields()[static_cast<size_t>(row) * grid.columns];
  for (int column = 0; column < grid.columns; ++column, ++field) {
    if (!(field->high > low)) continue;
    Reach reach{column, std::acos(std::clamp(low / field->high, -1.0, 1.0)), -1, 0, 0};
    reach.inverseNearest = 1 / std::max({low, static_cast<double>(field->low), 1e-9});
    // A known point that is below the slice's top right under the tool stays below it at other
    // angles, as turning away only lowers it along the tool.
    if (field->top > low && field->top < high * (1 - 2 * kRounding)) {
      reach.least = std::acos(std::clamp(low / field->top, -1.0, 1.0));
      reach.inverseTop = 1 / field->top;
    }
    reaches.push_back(reach);
  }
  return reaches;
}

// Counts on a circle of fields.
class Ring {
 public:
  explicit Ring(int size) : changes_(size + 1) {}

  // Adds the fields up to halfWidth, rounded down, on both sides of the middle, across the seam if
  // need be. Of 10 fields, middle 1 and half width 3 give 0 to 4 and 8 to 9. A negative width adds
  // none.
  void Add(int middle, double halfWidth) {
    const auto size = static_cast<int>(changes_.size()) - 1;
    if (halfWidth < 0) return;
    if (2 * halfWidth + 1 >= size) return AddRange(0, size);
    const int half = static_cast<int>(halfWidth), first = middle - half, end = middle + half + 1;
    AddRange(std::max(first, 0), std::min(end, size));
    if (first < 0) AddRange(first + size, size);
    if (end > size) AddRange(0, end - size);
  }
  // Calls visit(field) for those that were added.
  template <class Visit>
  void VisitAdded(const Visit& visit) const {
    int count = 0;
    for (size_t i = 0; i + 1 < changes_.size(); ++i)
      if ((count += changes_[i]) > 0) visit(i);
  }

 private:
  void AddRange(int first, int end) {
    ++changes_[first];
    --changes_[end];
  }

  std::vector<int> changes_;
};

// Marks where a slice may touch the fields of a row so far away, and where it surely does.
void AddRow(const std::vector<Reach>& reaches, const Slice& slice, double apart, const MapGrid& grid,
            Ring& near, Ring& touched) {
  // A place and a point of the surface may both lie anywhere in their fields.
  constexpr double kField = 1 + 1e-5;
  // Both ends may lie anywhere in their rows: 3 rows apart with a height of 1 means 2 to 4. A
  // radius of 5 then leaves a half width of 4.58 at most and 3 for sure.
  const double least = std::max(0.0, apart - 1) * grid.height, most = (apart + 1) * grid.height;
  const double outer = slice.outer * (1 + kRounding), inner = slice.inner * (1 - kRounding);
  if (least > outer) return;
  const double width = std::sqrt(outer * outer - least * least);
  const double sure = most < inner ? std::sqrt(inner * inner - most * most) : 0;
  for (const Reach& reach : reaches) {
    const double far = GetMostArcSine(std::min(1.0, width * reach.inverseNearest));
    // A reach of 2.5 fields marks 3 on each side as near, from 3.5, but only 1 as touched, from
    // 1.5. Height and width must both allow the contact, hence the smaller angle.
    near.Add(reach.column, std::min(reach.most, far) / grid.turn + kField);
    if (sure == 0 || reach.least <= 0) continue;
    const double close = GetLeastArcSine(std::min(1.0, sure * reach.inverseTop));
    touched.Add(reach.column, std::min(reach.least, close) / grid.turn - kField);
  }
}

}  // namespace

int MapGrid::GetColumn(double angle) const {
  // Rounding can make the quotient equal to the number of columns, which would be one too far.
  return std::min(static_cast<int>(mathdef::PositiveModulo(angle, kTurn) / turn), columns - 1);
}

int MapGrid::GetRow(double v) const {
  // floor puts heights just below the start into row -1, where a plain cast would give 0. Clamping
  // comes before the cast, so that heights far away still fit an int.
  return static_cast<int>(std::clamp(std::floor((v - start) / height), -1.0, static_cast<double>(rows)));
}

BodyMap::BodyMap(const cc::CollOptMesh& body, const Space& space, double innermost, double fieldSize,
                 interact::krUpdateHandlerExecutant* progress) {
  const auto& triangles = body.GetTriangles();
  if (triangles.empty()) return;
  const auto box = body.GetTriangleBox();
  double low = 1e300, high = -1e300;
  for (int i = 0; i < 8; ++i) {
    const double height = space.ToCylindrical(box.GetCorner(i)).height;
    low = std::min(low, height);
    high = std::max(high, height);
  }
  const double around = kTurn * space.GetMaxRadiusOfBox(box), along = std::max(high - low, fieldSize);
  const double size = std::max(
      {fieldSize, std::sqrt(around * along / kMostFields), around / kMostOnSide, along / kMostOnSide});
  grid_.columns = std::max(8, static_cast<int>(around / size));
  grid_.rows = static_cast<int>(along / size) + 1;
  grid_.turn = kTurn / grid_.columns;
  // Corners of the box may be a little off.
  grid_.height = along * (1 + 4 * kRounding) / grid_.rows;
  // Half of the spare height goes below the body. Draw doesn't check its rows, so a corner that
  // rounding pushes past the border has to find one here.
  grid_.start = low - 2 * kRounding * along;

  const auto count = static_cast<size_t>(grid_.columns) * grid_.rows;
  // Each worker draws into its own fields, so no lock is needed. One that gets no block keeps an
  // empty vector, which the merge passes over.
  std::vector<std::vector<Field>> drawn(krOpenMPParams::GetWorkerCount());
  // A few triangles may be as long as the body, and fall into a million pieces.
  constexpr size_t kMostInBlock = 4096, kBlocksOfWorker = 8;
  const size_t block =
      std::clamp<size_t>(triangles.size() / (kBlocksOfWorker * drawn.size()), 1, kMostInBlock);
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>((triangles.size() + block - 1) / block),
                      [&](int32_t i) {
                        std::vector<Field>& fields = drawn[misc::GetWorkerNumber()];
                        fields.resize(count);
                        Painter painter(grid_, space, innermost, size, fields, progress);
                        const size_t begin = i * block, end = std::min(begin + block, triangles.size());
                        for (size_t k = begin; k < end; ++k) painter.Add(triangles[k]);
                      });
  fields_.resize(count);
  // Minimum, maximum and AddTop's rule for equal radii make the result independent of which worker
  // drew what.
  for (const std::vector<Field>& fields : drawn) {
    for (size_t i = 0; i < fields.size(); ++i) {
      fields_[i].low = std::min(fields_[i].low, fields[i].low);
      fields_[i].high = std::max(fields_[i].high, fields[i].high);
      fields_[i].AddTop(fields[i].top, fields[i].topAngle);
    }
  }
}

LayerMap::LayerMap(const BodyMap& body, const cc::krCollTool& tool, double radius) {
  const std::vector<Slice> slices = CutIntoSlices(tool);
  const MapGrid& grid = body.GetGrid();
  // Near the axis, what stands on its other side could be touched as well.
  const bool isUpright = std::ranges::all_of(slices, [=](const Slice& s) { return radius + s.low > 0; });
  if (slices.empty() || grid.rows == 0 || !isUpright) return;
  // The fields of each row that a slice can touch.
  std::vector<std::vector<std::vector<Reach>>> reaches(slices.size(),
                                                       std::vector<std::vector<Reach>>(grid.rows));
  misc::krParallelFor({}, 0, grid.rows, [&](int32_t row) {
    for (size_t i = 0; i < slices.size(); ++i) reaches[i][row] = GetReaches(body, row, slices[i], radius);
  });
  double widest = 0;
  for (size_t i = 0; i < slices.size(); ++i) {
    const bool isNear = std::ranges::any_of(reaches[i], [](const auto& row) { return !row.empty(); });
    if (isNear) widest = std::max(widest, slices[i].outer);
  }
  // The tool's axis may be beyond the body while its side still touches it. A widest radius of 5
  // and fields 2 high add 4 rows at each end.
  const int margin = static_cast<int>(widest / grid.height) + 2;
  grid_ = grid;
  grid_.rows += 2 * margin;
  grid_.start -= margin * grid.height;
  states_.resize(static_cast<size_t>(grid_.columns) * grid_.rows);
  misc::krParallelFor({}, 0, grid_.rows, [&](int32_t row) {
    Ring near(grid_.columns), touched(grid_.columns);
    for (size_t i = 0; i < slices.size(); ++i) {
      const int most = static_cast<int>(slices[i].outer / grid.height) + 1, here = row - margin;
      for (int other = std::max(0, here - most); other <= std::min(grid.rows - 1, here + most); ++other)
        AddRow(reaches[i][other], slices[i], std::abs(other - here), grid, near, touched);
    }
    State* states = &states_[static_cast<size_t>(row) * grid_.columns];
    // The order matters: fields that are surely touched are near as well, and the last write has
    // to win.
    std::fill(states, states + grid_.columns, Free);
    near.VisitAdded([&](size_t i) { states[i] = Unknown; });
    touched.VisitAdded([&](size_t i) { states[i] = Colliding; });
  });
  const Slice tip = std::ranges::min(slices, {}, &Slice::low);
  FindCrests(body, radius + tip.low, tip.inner, margin);
}

// The outermost point that the flat end of a tool meets in each column.
void LayerMap::FindCrests(const BodyMap& body, double radius, double tipRadius, int margin) {
  const MapGrid& grid = body.GetGrid();
  const int reach = static_cast<int>(tipRadius / grid.height);
  crests_.resize(grid_.rows);
  misc::krParallelFor({}, 0, grid_.rows, [&](int32_t row) {
    // The layer has margin more rows before those of the body. Far out in them the range is empty,
    // highest stays at 0 and no crest is added.
    const int first = std::max(0, row - margin - reach), last = std::min(grid.rows - 1, row - margin + reach);
    const State* states = &states_[static_cast<size_t>(row) * grid.columns];
    for (int column = 0; column < grid.columns; ++column) {
      // Where the tool surely collides, one place tells of all beside it.
      if (states[column] == Colliding && (column == 0 || states[column - 1] != Colliding))
        crests_[row].push_back((column + 0.5) * grid.turn);
      if (states[column] != Unknown) continue;
      BodyMap::Field highest;
      for (int other = first; other <= last; ++other) {
        const BodyMap::Field& field = body.GetFields()[static_cast<size_t>(other) * grid.columns + column];
        if (field.top > highest.top) highest = field;
      }
      if (highest.top > radius) crests_[row].push_back(mathdef::PositiveModulo(highest.topAngle, kTurn));
    }
  });
}

bool LayerMap::IsSameAllRound(double height) const {
  // Find stops at the seam, so a stretch from 0 must cover all columns. Their summed widths may
  // miss a full turn by rounding.
  const std::optional<Stretch> first = Find(0, height);
  return first && first->end >= kTurn * (1 - kRounding);
}

std::vector<double> LayerMap::GetCrests(double height) const {
  const int row = grid_.GetRow(height);
  return 0 <= row && row < std::ssize(crests_) ? crests_[row] : std::vector<double>();
}

std::vector<std::pair<double, double>> LayerMap::GetTightStretches(double height, double widest) const {
  std::vector<std::pair<double, double>> stretches;
  const int row = grid_.GetRow(height), columns = grid_.columns;
  if (states_.empty() || row < 0 || row >= grid_.rows) return stretches;
  constexpr int kBeside = 4;  // fields that only touch what lies beside them
  const int most = std::min(columns / 2, static_cast<int>(widest / grid_.turn) + kBeside);
  const State* states = &states_[static_cast<size_t>(row) * columns];
  for (int first = 0; first < columns; ++first) {
    // Starts only at the first unknown field after a colliding one, so each gap is found once.
    // With 360 columns, a gap of 5 from column 358 yields 358 to 363 degrees. Gaps that are too
    // wide or end at a free field are left out.
    if (states[(first + columns - 1) % columns] != Colliding || states[first] != Unknown) continue;
    int count = 1;
    while (count <= most && states[(first + count) % columns] == Unknown) ++count;
    if (count <= most && states[(first + count) % columns] == Colliding)
      stretches.emplace_back(first * grid_.turn, (first + count) * grid_.turn);
  }
  return stretches;
}

std::optional<LayerMap::Stretch> LayerMap::Find(double angle, double height) const {
  if (states_.empty() || !(0 <= angle && angle < kTurn)) return {};
  const int row = grid_.GetRow(height);
  if (row < 0 || row >= grid_.rows) return {{false, kTurn}};
  const State* states = &states_[static_cast<size_t>(row) * grid_.columns];
  const int column = grid_.GetColumn(angle);
  const State state = states[column];
  if (state == Unknown) return {};
  // The stretch ends at the seam at the latest; a caller has to go on from 0 itself.
  const State* end =
      std::find_if(states + column, states + grid_.columns, [=](State s) { return s != state; });
  return {{state == Colliding, static_cast<double>(end - states) * grid_.turn}};
}

}  // namespace kr::Rotary
