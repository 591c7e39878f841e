/*
 * Checks a tool against the surfaces of a wheel and turns a way along a blade into the pieces that
 * the tool can really go. Cut takes the positions in order: MoveOff pushes one sideways off what
 * the side touches, TurnOff leans it away from what arbor or holder touch, and AddWay joins it to
 * the piece so far. IsBlocked answers a looser question from three check sets of its own. The
 * constructor builds all the sets, and the methods change no member.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfclearance.h"

#include <algorithm>
#include <cmath>

#include "collision/checking/krretracttool.h"
#include "engine/cuts/collisioncontrol.h"
#include "engine/job/c5axistool.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

namespace RotConfSpace {

namespace {

// The values are bits: Side asks for flutes and shoulder at once, while Body is compared as a
// whole and brings in arbor and holder.
enum Parts { Flutes = 1, Shoulder = 2, Side = Flutes | Shoulder, Body = 4 };
// Roughly means the wheel alone, in which the tool may lie deeper.
enum class Against { All, Checks, Roughly };

// What is touched no deeper than this doesn't count.
cc::krCollOpMeshSet MakeCheck(const kr5axParams& params, const C5AxisTool& tool, const krWheel& wheel,
                              Parts checked, double depth, Against against = Against::All) {
  const auto& offsets = krImpellerParamsHelper::GetImpellerParams(params).GetOffsetAndClearanceParams();
  cc::krCollOpPartsParams parts = GetToolClearances(params.GetCollControl());
  parts.checkArbor = parts.checkHolder = checked == Body;
  parts.checkShoulder = (checked & Shoulder) != 0;
  parts.checkCuttingPart = parts.checkTip = (checked & Flutes) != 0;
  // No angle is left between the flank and the blade along which it lies.
  if (checked != Body || krImpellerParamsHelper::IsSecondStyleSwarf(params)) parts.clearance = 0;
  cc::krCollOpMeshSet check(tool.GetTool(), parts);
  const auto add = [&](const std::vector<krWheel::Surface>& surfaces, double mostDepth) {
    for (const krWheel::Surface& surface : surfaces)
      check.AddMesh(surface.mesh, {mostDepth, surface.clearance, surface.clearance},
                    params.GetCutTolerance());
  };
  const double radius = krToolEnclosingBallExtractor(*tool.GetTool()).GetRadius();
  // With a radius of 5 the rough check lets the flutes lie 2.5 deep in blades and fillets,
  // shoulder or body only 0.25.
  const double bladeDepth = against == Against::Roughly ? radius / (checked == Flutes ? 2 : 20) : depth;
  if (against != Against::Checks)
    add(wheel.GetSurfaces({krWheel::Blades, krWheel::Fillets}, offsets), bladeDepth);
  if (against != Against::Roughly) add(wheel.GetSurfaces(krWheel::kClamps, offsets), depth);
  if (against != Against::Checks) add(wheel.GetSurfaces({krWheel::Hub}, offsets), depth);
  return check;
}

double GetLength(const std::list<cc::krStaticPos>& piece) {
  double length = 0;
  for (auto to = piece.begin(); to != piece.end(); ++to)
    if (to != piece.begin()) length += cadcam::Distance(std::prev(to)->point, to->point);
  return length;
}

struct Stretch {
  double cutWay, length;
  bool isTorn;  // something is in the way at one of its ends
  std::list<cc::krStaticPos> piece;
};

// What something in the way leaves of a pass is no use when it's shorter than the tool is thick.
void LeaveOutShreds(double toolWidth, double tolerance, std::vector<Stretch>& stretches) {
  if (stretches.size() > 1) {
    // Round a blade the last one goes on as the first.
    Stretch &first = stretches.front(), &last = stretches.back();
    // Both get the joint length, so that neither is dropped for being short alone. With a tool 10
    // wide, ends of 6 and 7 count as 13 each and stay. A lone stretch is kept out above, as it
    // would be doubled.
    if (cadcam::Distance(first.piece.front().point, last.piece.back().point) < tolerance)
      first.length = last.length = first.length + last.length;
  }
  std::erase_if(stretches, [&](const Stretch& stretch) {
    return stretch.isTorn && stretch.cutWay < krSwarfPass::kWhole && stretch.length < toolWidth;
  });
}

}  // namespace

// Members are set up in the order of their declaration, so tolerance_ has to stay before the sets
// built from it. sideOnWay_ gets 1.4 times the tolerance: positions freed to just within it could
// otherwise fail again on the moves between them.
krSwarfClearance::krSwarfClearance(const kr5axParams& params, const C5AxisTool& tool, const krWheel& wheel)
    : tolerance_(params.GetCutTolerance()),
      fluteLength_(tool.GetTool()->GetFluteLength()),
      centerHeight_(krToolEnclosingBallExtractor(*tool.GetTool()).GetCenterHeight()),
      radius_(krToolEnclosingBallExtractor(*tool.GetTool()).GetRadius()),
      side_(MakeCheck(params, tool, wheel, Side, tolerance_)),
      sideOnWay_(MakeCheck(params, tool, wheel, Side, 1.4 * tolerance_)),
      sideAtChecks_(MakeCheck(params, tool, wheel, Side, tolerance_, Against::Checks)),
      body_(MakeCheck(params, tool, wheel, Body, tolerance_)),
      roughFlutes_(MakeCheck(params, tool, wheel, Flutes, tolerance_, Against::Roughly)),
      roughShoulder_(MakeCheck(params, tool, wheel, Shoulder, tolerance_, Against::Roughly)),
      roughBody_(MakeCheck(params, tool, wheel, Body, tolerance_, Against::Roughly)) {}

krSwarfPass krSwarfClearance::Cut(std::vector<krSwarfPathPoint> way) const {
  constexpr int kMostHalvings = 4;
  constexpr double kLeast = 0.25;
  krSwarfPass pass{.way = std::move(way)};
  std::vector<Stretch> stretches;
  Piece piece;
  double wayBefore = 0, cutWay = 0;
  bool wasTorn = false;
  // One position alone makes no move and is dropped. wasTorn carries the tear on, as it counts for
  // the beginning of the next piece, too.
  const auto endPiece = [&](bool isTorn) {
    if (piece.size() > 1)
      stretches.push_back({cutWay, GetLength(piece), isTorn || wasTorn, std::move(piece)});
    piece.clear();
    cutWay = 0;
    wasTorn = isTorn;
  };
  for (const krSwarfPathPoint& stand : pass.way) {
    krSwarfPathPoint position = stand;
    const bool isAbove = position.reach <= 0, isBeside = !isAbove && MoveOff(position.tool);
    const bool isHeldAbove = isBeside && !TurnOff(position.tool), isCutting = isBeside && !isHeldAbove;
    pass.isHeldAbove |= isHeldAbove;
    if (!isAbove && !isBeside && !pass.meetsChecks)
      pass.meetsChecks = sideAtChecks_.CheckPosition(stand.tool);
    // A tool above the blade tears nothing, nor does the first place, which has none before it.
    // The address test needs stand to be a reference into pass.way.
    if (!isCutting || position.isAfterGap) endPiece(!isAbove && &stand != &pass.way.front());
    if (!isCutting) continue;
    if (!piece.empty() && !AddWay(position.tool, kMostHalvings, piece)) {
      // AddWay may have added places before it failed, so the back of the piece is the last one
      // reached. The position itself is free and begins the next piece below.
      pass.meetsChecks |= sideAtChecks_.CheckMove({piece.back(), position.tool});
      endPiece(true);
    }
    if (!piece.empty()) {
      // Only joined positions count: ways of 0.2, 0.3 and 0.5 in one piece give 0.3. What lies
      // across a tear is left out.
      cutWay += position.way - wayBefore;
    } else {
      piece.push_back(position.tool);
    }
    wayBefore = position.way;
  }
  endPiece(false);
  LeaveOutShreds(2 * radius_, tolerance_, stretches);
  for (Stretch& stretch : stretches) {
    pass.cutWay += stretch.cutWay;
    pass.pieces.push_back(std::move(stretch.piece));
  }
  // A longer tool has to cut the blade anyway then.
  if (pass.isHeldAbove && pass.cutWay < kLeast) pass.pieces.clear(), pass.cutWay = 0;
  return pass;
}

// Where the straight way cuts too deep, the tool gives way between. False if that doesn't help.
bool krSwarfClearance::AddWay(const cc::krStaticPos& to, int halvings, Piece& piece) const {
  const cc::krStaticPos from = piece.back();
  if (!sideOnWay_.CheckMove({from, to}) && !body_.CheckMove({from, to})) {
    piece.push_back(to);
    return true;
  }
  // The middle is freed at the tighter tolerance of side_ and becomes the back of the piece, from
  // which the second half starts. Four halvings split a move into 16 at most. On failure, places
  // already added stay in the piece.
  cc::krStaticPos middle = GetBetween({from}, {to}, 0.5).tool;
  return halvings > 0 && MoveOff(middle) && TurnOff(middle) && AddWay(middle, halvings - 1, piece) &&
         AddWay(to, halvings - 1, piece);
}

bool krSwarfClearance::IsBlocked(const cc::krStaticPos& tool) const {
  return roughFlutes_.CheckPosition(tool) || roughShoulder_.CheckPosition(tool) ||
         roughBody_.CheckPosition(tool);
}

// Sideways, off what the side touches, until it's free: a side that lies a hair too deep in the blade tears
// no pass. False where that takes a longer way.
bool krSwarfClearance::MoveOff(cc::krStaticPos& tool) const {
  constexpr int kMostRounds = 5;
  const double longest = 3 * tolerance_;
  cc::krStaticPos moved = tool;
  int64_t touched = -1;
  // The tool is written only once it's free, so a failed try leaves it as it was.
  for (int i = 0; i < kMostRounds && cadcam::Distance(moved.point, tool.point) <= longest; ++i) {
    if (!side_.CheckPosition(moved, touched)) {
      tool = moved;
      return true;
    }
    const cc::collTri& triangle = side_.GetTriangleByIndex(touched);
    cc::krStaticPos::Point way = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0);
    // Without its share along the axis, the triangle's normal moves the tool sideways and doesn't
    // lift it. Nothing is left where the triangle lies square to the axis, and the tool can't be
    // freed then.
    way -= moved.axis * way.Dot(moved.axis);
    if (way.Length() == 0) return false;
    // Points to the side where the tool's point is, however the corners of the triangle are
    // ordered.
    way = way.Normalized() * std::copysign(1.0, way.Dot(moved.point - triangle.p0));
    double distance = longest / 100;  // rounding shall not hold the tool
    for (const auto& entry : side_.GetEntries()) {
      distance = std::max(distance,
                          1.01 * cc::Retract(*entry.mesh, entry.tool->GetPrimitives(), moved, way).distance);
    }
    moved.point += way * distance;
  }
  return false;
}

// Turned about the tip, away from what arbor or holder touch. False where the flutes would leave too much.
bool krSwarfClearance::TurnOff(cc::krStaticPos& tool) const {
  int64_t touched = -1;
  if (!body_.CheckPosition(tool, touched)) return true;
  const cc::collTri& triangle = body_.GetTriangleByIndex(touched);
  constexpr int kRounds = 4;
  cc::krStaticPos::Point way, place = (triangle.p0 + triangle.p1 + triangle.p2) / 3;
  for (int i = 0; i < kRounds; ++i) {
    const auto onAxis = tool.point + tool.axis * (place - tool.point).Dot(tool.axis);
    place = cadcam::ClosestPointOnTriangle3d(triangle, onAxis);
    way = onAxis - place;
  }
  if (way.Length() == 0) return false;
  way = way.Normalized();
  // The centre at centerHeight_ stays in place but for a lift along the new axis. With radius 5,
  // height 1 and angle 0.01 the lift is 0.04, and with the height equal to the radius there is
  // none.
  const auto turn = [&](double angle) {
    cc::krStaticPos turned = tool;
    turned.axis = (tool.axis + way * angle).Normalized();
    turned.point +=
        tool.axis * centerHeight_ - turned.axis * (centerHeight_ - angle * (radius_ - centerHeight_));
    return turned;
  };
  // A part may commonly deviate that much.
  double held = 0, free = 10 * tolerance_ / fluteLength_;
  // With a tolerance of 0.01 and flutes 20 long the angle is 0.005, which shifts the axis by 0.1
  // over their length. If this doesn't free the body, no smaller angle is tried.
  if (body_.CheckPosition(turn(free))) return false;
  constexpr int kHalvings = 5;
  // At held the body touches and at free it doesn't. Five halvings bring the two within a 32nd of
  // the range, so the tool leans little more than it must.
  for (int i = 0; i < kHalvings; ++i) {
    const double angle = (held + free) / 2;
    (body_.CheckPosition(turn(angle), touched) ? held : free) = angle;
  }
  // The turn may press the side into something, and pushing it off may bring the body back, so
  // both are tested again. On failure the tool stays turned: Cut and AddWay hand in copies, which
  // they then drop.
  tool = turn(free);
  return MoveOff(tool) && !body_.CheckPosition(tool);
}

}  // namespace RotConfSpace
