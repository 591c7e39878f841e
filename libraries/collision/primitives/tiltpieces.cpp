/*
 * Turns the profiles of all lists about one common centre and rebuilds each list from the turned
 * pieces. The centre is found from every list before the first one is replaced; then a new Tilter
 * per list takes its pieces through Add and hands back the result in Finish. Cones and round
 * pieces enter the result at once, while upper faces wait in a height profile, since what covers
 * them is known only after the last piece.
 */
#include "collision/primitives/tiltpieces.h"

#include <cmath>

#include "collision/primitives/krtoolrotationcenterfinder.h"
#include "mathdef/krangles.h"
#include "mathdef/krsegmentmap1d.h"

namespace cc {

namespace {

// Floor for radii that turn onto or past the axis, so that cones keep a positive one. A bore whose
// top falls to it is dropped.
constexpr double kLeastTiltedRadius = 1e-6;

struct ProfilePoint {
  double height, radius;
};

class Tilter {
 public:
  Tilter(const krToolRotationCenterFinder::Center& center, double angle, const krTolerance& tolerance)
      : center_(center), result_(tolerance) {
    mathdef::FastSinCos(angle * mathdef::kDegToRad, sine_, cosine_);
  }

  void Add(const krCollPiece& piece) {
    RefuseMesh(piece, L"cc::krToolPrimitiveClearanceFactory::Visit: not implemented yet");
    if (piece.As<krCollLens>()) return result_.Add(piece);
    const ProfilePoint bottom = Turn({piece.z, piece.GetBottomRadius()});
    const ProfilePoint top = Turn({piece.GetTop(), piece.GetTopRadius()});
    if (!piece.GetArc()) {
      AddCone(piece, bottom, top);
    } else if (!piece.cut && (piece.As<krCollSphere>() || piece.As<krCollTorus>())) {
      AddRound(*piece.GetArc(), piece.z);
      if (piece.As<krCollSphere>()) return;
      // The flat top of a torus begins above the centre of its tube, not at the outer rim.
      const double ring = piece.GetArc()->centreRadius;
      return AddFace(Turn({piece.GetTop(), ring}), Turn({piece.GetTop(), 0}));
    } else {
      AddArc(piece, bottom, top);
    }
    AddFace(top, Turn({piece.GetTop(), 0}));
  }

  // The upper faces rise towards the axis now. Only what of them other pieces don't cover is added.
  krPrimitiveVector Finish() {
    // Indexed by face tag. A face too level to be inserted, or fully covered, keeps an empty range
    // and is skipped below.
    std::vector<mathdef::krSegmentMap1d::krPiece> cones(faces_);
    for (const auto& [end, part] : profile_.GetPieces()) {
      if (part.IsGap() || part.tag >= faces_ || part.x1 - part.x0 <= kSlack) continue;
      auto& cone = cones[part.tag];
      // Parts of one face lie on one line, so parts from 17 to 18 and 20 to 22 become a single
      // cone from 17 to 22.
      if (cone.x1 <= cone.x0) cone = part;
      cone.x1 = part.x1;
      cone.y1 = part.y1;
    }
    for (const auto& cone : cones) {
      if (cone.x1 <= cone.x0) continue;
      result_.AddCone(std::max(cone.y0, kLeastTiltedRadius), std::max(cone.y1, kLeastTiltedRadius),
                      cone.x1 - cone.x0, cone.x0, krCollOrigin::Side);
    }
    return result_;
  }

 private:
  // What lies outside of the centre goes down.
  ProfilePoint Turn(ProfilePoint p, bool isInside = false) const {
    // With the centre at height 0, radius 10 and an angle of 30 degrees, a rim at height 20,
    // radius 10 moves to height 17.32, radius 20, and the middle of its face to height 22.32,
    // radius 11.34.
    const double along = p.height - center_.height, across = p.radius - center_.radius;
    const double sine = isInside ? -sine_ : sine_;
    return {cosine_ * along - sine * across + center_.height,
            cosine_ * across + sine * along + center_.radius};
  }

  void AddSegment(const ProfilePoint& a, const ProfilePoint& b, uint64_t tag) {
    const ProfilePoint &low = a.height < b.height ? a : b, &high = a.height < b.height ? b : a;
    // Keeps the slope's divisor away from zero.
    if (high.height - low.height <= kSlack) return;
    const double slope = (high.radius - low.radius) / (high.height - low.height);
    profile_.InsertSegment({low.height, low.radius, high.height, high.radius, slope, tag});
  }
  void AddSide(const ProfilePoint& a, const ProfilePoint& b) { AddSegment(a, b, kSideTag); }
  void AddFace(const ProfilePoint& rim, const ProfilePoint& middle) { AddSegment(rim, middle, faces_++); }

  void AddCone(const krCollPiece& piece, const ProfilePoint& bottom, const ProfilePoint& top) {
    const double height = top.height - bottom.height;
    if (height <= kSlack) return;
    AddSide(bottom, top);
    result_.AddCone(std::max(bottom.radius, kLeastTiltedRadius), std::max(top.radius, kLeastTiltedRadius),
                    height, bottom.height, piece.origin);
    if (!piece.bore) return;
    // The opposite wall comes nearer.
    const ProfilePoint boreBottom = Turn({piece.z, piece.bore->bottomRadius}, true);
    const ProfilePoint boreTop = Turn({piece.GetTop(), piece.bore->topRadius}, true);
    if (boreTop.radius <= kLeastTiltedRadius) return;
    // Relies on the cone added above still being the last piece.
    result_.GetPieces().back().bore =
        krCollBore{std::max(boreBottom.radius, kLeastTiltedRadius), boreTop.radius};
  }

  // A centre that turns beyond the axis comes out on the other side of the tool.
  ProfilePoint TurnCentre(const krCollArc& arc, double z) const {
    const ProfilePoint centre = Turn({z + arc.centreHeight, arc.centreRadius});
    return {centre.height, arc.centreRadius < 0 ? centre.radius : std::abs(centre.radius)};
  }

  void AddRound(const krCollArc& arc, double z) {
    const ProfilePoint centre = TurnCentre(arc, z);
    // Turning moves only the centre of a circle: a centre at radius 3 with arc radius 5 gives an
    // outer radius of 8.
    result_.AddSphereOrTorus(centre.radius + arc.radius, arc.radius, centre.height - arc.radius);
  }

  void AddArc(const krCollPiece& piece, const ProfilePoint& bottom, const ProfilePoint& top) {
    const krCollArc arc = *piece.GetArc();
    const ProfilePoint centre = TurnCentre(arc, piece.GetFrameHeight());
    const double lowest = centre.height - arc.radius;
    // The lower end may have turned past the lowest point of the circle, or past the axis.
    const double beyond = std::max(0.0, -centre.radius), inner = std::max(0.0, centre.radius);
    // Half the chord that the axis cuts from the circle: with arc radius 5 and the centre 3 beyond
    // the axis it is 4, so the piece starts 1 above the lowest point. A centre further beyond than
    // the radius gives 0, not the root of a negative number.
    const double reach = std::sqrt(std::max(0.0, (arc.radius - beyond) * (arc.radius + beyond)));
    const double first = centre.height - reach;
    const double start = bottom.radius > inner + kSlack ? std::max(bottom.height, first) : first;
    if (top.radius <= centre.radius + kSlack || top.height <= start + kSlack) return;
    AddSide(bottom, top);
    result_.AddTruncatedPrimitive(centre.radius + arc.radius, arc.radius, start,
                                  {start - lowest, top.height - lowest}, piece.origin);
  }

  static constexpr uint64_t kSideTag = ~uint64_t(1);

  krToolRotationCenterFinder::Center center_;
  double sine_, cosine_;
  krPrimitiveVector result_;
  mathdef::krSegmentMap1d profile_;
  uint64_t faces_ = 0;
};

}  // namespace

void AddClearancePrimitives(const std::vector<krPrimitiveVector*>& lists, double angle) {
  krToolRotationCenterFinder finder;
  for (const krPrimitiveVector* list : lists) {
    for (const krCollPiece& piece : list->GetPieces()) finder.Visit(piece);
  }
  if (!finder.GetCenter() || std::abs(angle) <= kSlack) return;
  for (krPrimitiveVector* list : lists) {
    // Faces are compared only with pieces of their own list, as each list gets its own profile.
    Tilter tilter(*finder.GetCenter(), angle, list->GetTolerance());
    for (const krCollPiece& piece : list->GetPieces()) tilter.Add(piece);
    *list = tilter.Finish();
  }
}

}  // namespace cc
