#include "collision/primitives/piecejoints.h"

#include <algorithm>
#include <cmath>

namespace cc {

namespace {

using Point = cadcam::krTPoint2d<double>;  // (radius, height above the tip)
using Lists = std::vector<krPrimitiveVector*>;

constexpr double kBeyond = 1e-6;  // how far past an end to look
constexpr double kNear = 1e-9;

Lists GetLists(std::initializer_list<krCollToolPart*> parts) {
  Lists lists;
  for (krCollToolPart* part : parts) {
    for (krPrimitiveVector& list : part->vectors) lists.push_back(&list);
  }
  return lists;
}

bool Covers(const krCollPiece& piece, const Point& place, double slack) {
  const double total = piece.GetHeight(), above = place.y - piece.z;
  if (above < -kNear || above > total + kNear || piece.bore || piece.As<krCollMesh>()) return false;
  double height = std::clamp(above, 0.0, total);
  const auto arc = piece.GetArc();
  if (piece.As<krCollLens>()) height = std::min(height, total - height);
  const double radius =
      arc ? std::min(arc->GetRadiusAt(height + piece.z - piece.GetFrameHeight()), piece.GetMaxRadius())
          : std::lerp(piece.GetBottomRadius(), piece.GetTopRadius(), height / total);
  return std::abs(place.x) <= radius + slack;
}

bool Covers(const Lists& tool, const Point& place, double slack) {
  return std::any_of(tool.begin(), tool.end(), [&](const krPrimitiveVector* list) {
    return std::any_of(list->GetPieces().begin(), list->GetPieces().end(),
                       [&](const krCollPiece& piece) { return Covers(piece, place, slack); });
  });
}

// Looks at the arc in steps, and next to the ends of all pieces.
bool HidesRest(const Lists& tool, const krCollPiece& piece, const krCollPiece& full) {
  const krCollArc arc = *piece.GetArc();
  const krCollCut range = full.GetRange();
  const double frame = full.z;
  std::vector<double> heights;
  const auto getTurn = [&](double height) {
    return std::asin(std::clamp((height - arc.centreHeight) / arc.radius, -1.0, 1.0));
  };
  constexpr int kSteps = 32;
  for (int i = 0; i <= kSteps; ++i) {
    const double turn =
        std::lerp(getTurn(range.lower), getTurn(range.upper), static_cast<double>(i) / kSteps);
    heights.push_back(arc.centreHeight + arc.radius * std::sin(turn));
  }
  for (const krPrimitiveVector* list : tool) {
    for (const krCollPiece& other : list->GetPieces()) {
      heights.push_back(other.z - kBeyond - frame);
      heights.push_back(other.GetTop() + kBeyond - frame);
    }
  }
  return std::all_of(heights.begin(), heights.end(), [&](double height) {
    if (height < range.lower || height > range.upper) return true;
    if (height >= piece.cut->lower && height <= piece.cut->upper) return true;
    return Covers(tool, {arc.GetRadiusAt(height), frame + height}, 0);
  });
}

struct End {
  Point place, onwards;  // the direction in which the side would go on
};
End GetEnd(const krCollPiece& piece, bool isTop) {
  const Point bottom(piece.GetBottomRadius(), piece.z), top(piece.GetTopRadius(), piece.GetTop());
  const Point end = isTop ? top : bottom;
  Point up = top - bottom;
  if (const auto arc = piece.GetArc()) {
    up = {piece.GetFrameHeight() + arc->centreHeight - end.y, end.x - arc->centreRadius};
  }
  return {end, up * ((isTop ? 1 : -1) / std::hypot(up.x, up.y))};
}

bool IsRound(const krCollPiece& piece) {
  return !piece.cut && (piece.As<krCollSphere>() || piece.As<krCollTorus>() || piece.As<krCollLens>());
}

// Where the outline goes on from an end: along the neighbour's side, or along the face below the tip. None
// for other faces.
std::optional<Point> FindNextSide(const Lists& tool, const krCollPiece& piece, const Point& end) {
  for (const krPrimitiveVector* list : tool) {
    for (const krCollPiece& other : list->GetPieces()) {
      if (&other == &piece || IsRound(other) || other.As<krCollMesh>()) continue;
      for (const bool isTop : {false, true}) {
        const End next = GetEnd(other, isTop);
        if (Distance(next.place, end) <= kBeyond) return -next.onwards;
      }
    }
  }
  return end.y <= kNear ? std::optional(Point(-1, 0)) : std::nullopt;
}

// None where the side would stay in the tool if it went on as it ends. An end that moves away from its
// neighbour as the piece grows leaves a gap unless both grow together.
std::optional<double> GetRim(const Lists& tool, const Lists& part, const krCollPiece& piece, bool isTop) {
  const auto [end, onwards] = GetEnd(piece, isTop);
  if (end.x <= kNear && std::abs(onwards.y) <= kBeyond) return {};  // an arc that meets the axis level
  if (Covers(onwards.x > kNear ? part : tool, end + onwards * kBeyond, kNear)) return {};
  const auto next = FindNextSide(tool, piece, end);
  if (!next) return std::max(0.0, onwards.x);  // the face keeps its height when the tool shrinks
  const double cosine = onwards.Dot(*next);
  return cosine > -1 + kNear ? std::sqrt(std::max(0.0, 1 - cosine) / (1 + cosine)) * std::abs(onwards.y) : 0;
}

}  // namespace

void CompleteCutPieces(krCollToolParts& parts) {
  for (const Lists& part : {GetLists({&parts.tip, &parts.cutting}), GetLists({&parts.shoulder}),
                            GetLists({&parts.arbor}), GetLists({&parts.holder})}) {
    for (krPrimitiveVector* list : part) {
      for (krCollPiece& piece : list->GetPieces()) {
        if (!piece.cut || piece.bore) continue;
        krCollPiece full = piece;
        full.z = piece.GetFrameHeight();
        full.cut.reset();
        // The upper end of an arc is a face of the tool, which a whole torus wouldn't tell.
        const bool hasFace = piece.cut->upper >= full.GetHeight() - kNear;
        if (!hasFace && HidesRest(part, piece, full)) piece = full;
      }
    }
  }
}

void MarkFreeRims(krCollToolParts& parts) {
  const Lists tool = GetLists({&parts.tip, &parts.cutting, &parts.shoulder, &parts.arbor, &parts.holder});
  double end = 0;
  for (const krPrimitiveVector* list : tool) {
    if (const krCollPiece* highest = list->GetTopPrimitive()) end = std::max(end, highest->GetTop());
  }
  for (const Lists& part : {GetLists({&parts.tip, &parts.cutting}), GetLists({&parts.shoulder})}) {
    for (krPrimitiveVector* list : part) {
      if (list->GetSolid()) continue;  // grows as a whole
      for (krCollPiece& piece : list->GetPieces()) {
        if (IsRound(piece)) continue;
        piece.bottomRim = GetRim(tool, part, piece, false);
        if (piece.GetTop() < end - kNear) piece.topRim = GetRim(tool, part, piece, true);
      }
    }
  }
}

}  // namespace cc
