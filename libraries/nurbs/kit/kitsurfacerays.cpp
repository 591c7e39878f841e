#include "nurbs/kit/kitsurfacerays.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <utility>

namespace kit {
namespace {

using cadcam::krControlPoint;

// In the ray's own system: x and y are the distances beside it, z is the way along it.
struct Ray {
  Point origin, x, y, z;

  Ray(const Point& start, const Point& direction) : origin(start), z(direction.Normalized()) {
    const Point helper = std::abs(z.x) < 0.6 ? Point(1, 0, 0) : Point(0, 1, 0);
    x = z.Cross(helper).Normalized();
    y = z.Cross(x);
  }
  Point ToLocal(const Point& p, double weight) const {
    const Point offset = p - weight * origin;
    return {offset.Dot(x), offset.Dot(y), offset.Dot(z)};
  }
};

// A piece of the surface without inner knots; its net lies in the ray's system.
struct Piece {
  Interval u, v;
  std::vector<krControlPoint> net;
};

class HitFinder {
 public:
  HitFinder(const Surface& surface, const Ray& ray) : surface_(surface), ray_(ray) {}

  void SearchPatch(const Piece& patch) {
    patch_ = &patch;
    const size_t known = hits_.size();
    std::vector<Piece> pieces{patch};
    for (int depth = 0; !pieces.empty(); ++depth) {
      // A line has no more places in common with a patch of degree 7, unless it runs in it. What counts then
      // are the ends of the stretch.
      constexpr size_t kMostHits = 98;
      if (hits_.size() - known > kMostHits) RemoveInner(pieces, known);
      std::vector<Piece> halves;
      for (const Piece& piece : pieces) Search(piece, depth, halves);
      pieces = std::move(halves);
    }
  }
  std::vector<Foot> TakeHits() {
    std::sort(hits_.begin(), hits_.end(),
              [&](const Foot& a, const Foot& b) { return GetWay(a) < GetWay(b); });
    return std::move(hits_);
  }

 private:
  // Leaves out the pieces between the first and the last hit of the patch.
  void RemoveInner(std::vector<Piece>& pieces, size_t known) const {
    const auto [first, last] =
        std::ranges::minmax(hits_ | std::views::drop(known) |
                            std::views::transform([&](const Foot& hit) { return GetWay(hit); }));
    std::erase_if(pieces, [&](const Piece& piece) {
      return std::ranges::all_of(piece.net, [&](const krControlPoint& p) {
        return p.z >= first * p.weight && p.z <= last * p.weight;
      });
    });
  }

  // Appends the halves of a piece that must be searched further.
  void Search(const Piece& piece, int depth, std::vector<Piece>& pieces) {
    if (!MayHit(piece.net)) return;
    constexpr int kSmallPiece = 8, kSmallestPiece = 100;
    if (depth >= kSmallPiece && PassesRay(piece.net)) return;
    if (depth >= kSmallPiece && LiesAlongRay(piece.net)) return AddBorderHits(piece);
    if (depth >= kSmallPiece && depth % 4 == 0) {
      const std::optional<Foot> hit =
          Approach(0.5 * (piece.u.low + piece.u.high), 0.5 * (piece.v.low + piece.v.high), piece);
      if (hit) Add(*hit);
      if (hit && ShowsOneSide(piece)) return;
    }
    if (depth >= kSmallestPiece) return;
    // Beside a pole, or where the ray runs along the surface, only one of both ways leads off the ray.
    const bool alongU = depth < kSmallPiece ? depth % 2 == 0 : IsWiderAlongU(piece.net);
    Piece halves[] = {piece, piece};
    Halve(piece.net, alongU, halves[0].net, halves[1].net);
    Interval& low = alongU ? halves[0].u : halves[0].v;
    Interval& high = alongU ? halves[1].u : halves[1].v;
    low.high = high.low = 0.5 * (low.low + low.high);
    for (Piece& half : halves) pieces.push_back(std::move(half));
  }

  double GetWay(const Foot& foot) const { return (foot.point - ray_.origin).Dot(ray_.z); }

  // The surface lies within its control points.
  static bool MayHit(const std::vector<krControlPoint>& net) {
    constexpr double kMargin = 1e-9;
    bool sides[5] = {};
    for (const krControlPoint& p : net) {
      const double margin = kMargin * p.weight;
      sides[0] |= p.x <= margin;
      sides[1] |= p.x >= -margin;
      sides[2] |= p.y <= margin;
      sides[3] |= p.y >= -margin;
      sides[4] |= p.z >= -margin;
    }
    return std::all_of(sides, sides + 5, [](bool side) { return side; });
  }

  // Whether the piece shows the ray an edge and no side: the ray runs in it, or it is next to a point.
  static bool LiesAlongRay(const std::vector<krControlPoint>& net) {
    constexpr double kMargin = 5e-9;  // wider than what counts as a hit
    const auto getReach = [](const krControlPoint& p) { return std::hypot(p.x, p.y) / p.weight; };
    const krControlPoint& far = *std::ranges::max_element(net, {}, getReach);
    const double reach = std::hypot(far.x, far.y);
    return std::ranges::all_of(net, [&](const krControlPoint& p) {
      return std::abs(p.x * far.y - p.y * far.x) <= kMargin * p.weight * reach;
    });
  }

  // As the ray sees it.
  bool IsWiderAlongU(const std::vector<krControlPoint>& net) const {
    const size_t rows = static_cast<size_t>(surface_.degreeU) + 1,
                 columns = static_cast<size_t>(surface_.degreeV) + 1;
    const auto getGap = [&](size_t i, size_t j) {
      return std::hypot(net[i].x / net[i].weight - net[j].x / net[j].weight,
                        net[i].y / net[i].weight - net[j].y / net[j].weight);
    };
    double widthU = 0, widthV = 0;
    for (size_t row = 0; row < rows; ++row) {
      for (size_t column = 0; column < columns; ++column) {
        const size_t i = row * columns + column;
        if (row > 0) widthU += getGap(i, i - columns) / static_cast<double>(columns);
        if (column > 0) widthV += getGap(i, i - 1) / static_cast<double>(rows);
      }
    }
    return widthU > widthV;
  }

  // Where the ray comes into a piece that it runs in, and where it leaves it.
  void AddBorderHits(const Piece& piece) {
    const Interval &u = piece.u, &v = piece.v;
    const std::pair<double, double> corners[] = {
        {u.low, v.low}, {u.high, v.low}, {u.high, v.high}, {u.low, v.high}, {u.low, v.low}};
    const auto getGap = [&](const std::pair<double, double>& place) {
      return ray_.ToLocal(Evaluate(surface_, place.first, place.second), 1);
    };
    for (int side = 0; side < 4; ++side) {
      // The second corner where the side doesn't cross the ray.
      std::pair<double, double> low = corners[side], high = corners[side + 1];
      const Point start = getGap(low);
      for (int i = 0; i < 50; ++i) {
        const std::pair middle(0.5 * (low.first + high.first), 0.5 * (low.second + high.second));
        const Point gap = getGap(middle);
        (gap.x * start.x + gap.y * start.y > 0 ? low : high) = middle;
      }
      if (const std::optional<Foot> hit = MakeHit(high.first, high.second)) Add(*hit);
    }
  }

  void Halve(const std::vector<krControlPoint>& net, bool alongU, std::vector<krControlPoint>& low,
             std::vector<krControlPoint>& high) const {
    const size_t rows = static_cast<size_t>(surface_.degreeU) + 1,
                 columns = static_cast<size_t>(surface_.degreeV) + 1;
    const size_t lines = alongU ? columns : rows, count = alongU ? rows : columns;
    const size_t next = alongU ? columns : 1, nextLine = alongU ? 1 : columns;
    krControlPoint work[kMaxDegree + 1];
    for (size_t line = 0; line < lines; ++line) {
      for (size_t i = 0; i < count; ++i) work[i] = net[line * nextLine + i * next];
      for (size_t left = count; left > 0; --left) {
        low[line * nextLine + (count - left) * next] = work[0];
        high[line * nextLine + (left - 1) * next] = work[left - 1];
        for (size_t i = 0; i + 1 < left; ++i) {
          work[i] = {0.5 * (work[i].x + work[i + 1].x), 0.5 * (work[i].y + work[i + 1].y),
                     0.5 * (work[i].z + work[i + 1].z), 0.5 * (work[i].weight + work[i + 1].weight)};
        }
      }
    }
  }

  // The distance of a place from the ray, and how it changes.
  struct Gap {
    double x, y, uX, uY, vX, vY;
    double GetDeterminant() const { return uX * vY - uY * vX; }
  };
  Gap GetGap(double u, double v) const {
    SurfaceDerivatives d;
    // There may be edges at the border of the patch.
    EvaluateDerivatives(surface_, u, v, 1, u < patch_->u.high ? Side::Right : Side::Left,
                        v < patch_->v.high ? Side::Right : Side::Left, d);
    const Point place = ray_.ToLocal(d[0][0], 1);
    return {
        place.x, place.y, d[1][0].Dot(ray_.x), d[1][0].Dot(ray_.y), d[0][1].Dot(ray_.x), d[0][1].Dot(ray_.y)};
  }

  // Whether the piece lies beside the ray, also where it stretches aslant past it and its box doesn't tell.
  static bool PassesRay(const std::vector<krControlPoint>& net) {
    constexpr double kMargin = 1e-9;
    const auto look = [](const krControlPoint& p) { return Point(p.x / p.weight, p.y / p.weight, 0); };
    const Point start = look(net.front());
    Point way;
    for (const krControlPoint& p : net) {
      const Point other = look(p) - start;
      if (other.SquaredLength() > way.SquaredLength()) way = other;
    }
    const double margin = kMargin * way.Length();
    double lowest = HUGE_VAL, highest = -HUGE_VAL;
    for (const krControlPoint& p : net) {
      const double side = way.Cross(look(p)).z;
      lowest = std::min(lowest, side);
      highest = std::max(highest, side);
    }
    return lowest > margin || highest < -margin;
  }

  // Whether the ray sees the same side all over the piece: then it meets it only once.
  bool ShowsOneSide(const Piece& piece) const {
    int sides = 0;
    for (const double u : {piece.u.low, piece.u.high}) {
      for (const double v : {piece.v.low, piece.v.high}) sides += GetGap(u, v).GetDeterminant() > 0 ? 1 : -1;
    }
    return std::abs(sides) == 4;
  }

  // Newton's steps; nothing when they leave the surroundings of the piece.
  std::optional<Foot> Approach(double u, double v, const Piece& piece) const {
    const auto isNear = [](double t, const Interval& range) {
      return t >= range.low - range.GetLength() && t <= range.high + range.GetLength();
    };
    for (int i = 0; i < 20; ++i) {
      const Gap gap = GetGap(u, v);
      const double determinant = gap.GetDeterminant();
      const double stepU = (gap.y * gap.vX - gap.x * gap.vY) / determinant,
                   stepV = (gap.x * gap.uY - gap.y * gap.uX) / determinant;
      const double nextU = patch_->u.Clamp(u + stepU), nextV = patch_->v.Clamp(v + stepV);
      // Also when there is no step. Beside a line in the surface the steps soon lead far along it.
      if (!isNear(nextU, piece.u) || !isNear(nextV, piece.v)) break;
      const bool isDone = std::abs(nextU - u) <= 1e-13 * surface_.GetDomainU().GetLength() &&
                          std::abs(nextV - v) <= 1e-13 * surface_.GetDomainV().GetLength();
      u = nextU;
      v = nextV;
      if (isDone) break;
    }
    return MakeHit(u, v);
  }

  // Nothing for a place off the ray or behind its origin.
  std::optional<Foot> MakeHit(double u, double v) const {
    const Foot foot{u, v, Evaluate(surface_, u, v)};
    const Point gap = ray_.ToLocal(foot.point, 1);
    if (!(std::hypot(gap.x, gap.y) <= 1e-8) || gap.z < -1e-9) return {};
    return foot;
  }

  void Add(const Foot& hit) {
    const bool isKnown = std::any_of(hits_.begin(), hits_.end(), [&](const Foot& other) {
      return (other.point - hit.point).Length() <= 1e-7;
    });
    if (!isKnown) hits_.push_back(hit);
  }

  const Surface& surface_;
  const Ray& ray_;
  const Piece* patch_ = nullptr;
  std::vector<Foot> hits_;
};

bool MeetsBox(const Ray& ray, const cadcam::kr3dBoundingBox<double>& box) {
  double first = 0, last = INFINITY;
  for (int i = 0; i < 3; ++i) {
    const double a = box.min[i] - 1e-9 - ray.origin[i], b = box.max[i] + 1e-9 - ray.origin[i];
    if (ray.z[i] == 0) {
      if (a > 0 || b < 0) return false;
      continue;
    }
    first = std::max(first, std::min(a / ray.z[i], b / ray.z[i]));
    last = std::min(last, std::max(a / ray.z[i], b / ray.z[i]));
  }
  return first <= last;
}

// The indices of the knots in front of them.
std::vector<size_t> FindSpans(const std::vector<double>& knots) {
  std::vector<size_t> spans;
  for (size_t i = 0; i + 1 < knots.size(); ++i) {
    if (knots[i + 1] > knots[i]) spans.push_back(i);
  }
  return spans;
}

// No others take part in the surface between these knots of u.
Surface TakeRowsOfSpan(const Surface& surface, size_t span) {
  const size_t degree = static_cast<size_t>(surface.degreeU), first = span - degree;
  const auto knots = surface.knotsU.begin() + static_cast<ptrdiff_t>(first);
  const auto net = surface.net.begin() + static_cast<ptrdiff_t>(first * surface.columns);
  return {surface.degreeU,
          surface.degreeV,
          degree + 1,
          surface.columns,
          {net, net + static_cast<ptrdiff_t>((degree + 1) * surface.columns)},
          {knots, knots + static_cast<ptrdiff_t>(2 * degree + 2)},
          surface.knotsV};
}

}  // namespace

SurfaceRays::SurfaceRays(const Surface& surface) : surface_(surface) {
  for (const size_t spanU : FindSpans(surface.knotsU)) {
    const Interval u{surface.knotsU[spanU], surface.knotsU[spanU + 1]};
    const Surface strip = Transpose(CutPiece(TakeRowsOfSpan(surface, spanU), u, surface.GetDomainV()));
    for (const size_t spanV : FindSpans(surface.knotsV)) {
      const Interval v{surface.knotsV[spanV], surface.knotsV[spanV + 1]};
      Patch patch{u, v, CutPiece(Transpose(TakeRowsOfSpan(strip, spanV)), u, v).net, {}};
      for (const krControlPoint& p : patch.net) patch.box.Extend(ToPoint(p));
      patches_.push_back(std::move(patch));
    }
  }
}

std::vector<Foot> SurfaceRays::FindHits(const Point& origin, const Point& direction) const {
  if (!(direction.SquaredLength() > 0)) return {};
  const Ray ray(origin, direction);
  HitFinder finder(surface_, ray);
  for (const Patch& patch : patches_) {
    if (!MeetsBox(ray, patch.box)) continue;
    Piece piece{patch.u, patch.v, patch.net};
    for (krControlPoint& p : piece.net) {
      const Point local = ray.ToLocal({p.x, p.y, p.z}, p.weight);
      p = {local.x, local.y, local.z, p.weight};
    }
    finder.SearchPatch(piece);
  }
  return finder.TakeHits();
}

}  // namespace kit
