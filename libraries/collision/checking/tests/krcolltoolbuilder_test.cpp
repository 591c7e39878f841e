// From a cutting tool to its answers.
#include "collision/checking/krcolltoolbuilder.h"

#include <gtest/gtest.h>

#include <map>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "cadcam/toolshape/tests/randomtools.h"
#include "collision/checking/colloperation.h"
#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krcollcontrolexception.h"
#include "collision/checking/krcollopmeshset.h"
#include "mathdef/tests/units.h"

namespace cc {
namespace {

using Contour = cadcam::kr2dContour<double>;
using ProfilePoint = Contour::Point;  // (radius, height above the tip)
using Mesh = cadcam::krTMesh<double>;
using measures::kMetric;

krCollToolPartsSettings MakeSettingsWithExtender() {
  // The offsets stay zero and all five groups are active; a test switches off or grows what it
  // needs. The 100 is the length of the extender.
  const krCollToolPartsSettings::Group group{krTolerance(kMetric, 0.01), {}, true};
  return {group, group, group, group, group, 100, true};
}

krCollToolPart MakePart(const std::vector<krCollPiece>& pieces) {
  krCollToolPart part{{}, krTolerance(kMetric, 0.01), true};
  for (const krCollPiece& piece : pieces) {
    // Each piece gets a vector of its own, so pieces of one part are never joined here before the
    // builder sees them.
    krPrimitiveVector vector(part.tolerance);
    vector.Add(piece);
    part.vectors.push_back(vector);
  }
  return part;
}

// Starts from parts made by hand, where BuildCollTool starts from a cadcam tool, so a test knows
// the height of each piece beforehand.
krCollTool Finish(const krCollToolParts& parts, const krCollToolPartsSettings& settings,
                  const krCollToolOptions& options = {}) {
  return FinishCollTool(parts, parts, 5, settings, options);
}

// Whether a point at this height and distance from the axis lies in the tool.
bool IsInTool(krCollPrimitives primitives, double radius, double z) {
  // One primitive that holds the point is enough, and its surface counts as inside. The point lies
  // in the plane y = 0, which will do because the tools are round about z.
  return std::any_of(primitives.begin(), primitives.end(), [&](const krCollPrimitive& primitive) {
    return primitive.GetElement().AbstandPunkt({radius, 0, z}).abstand <= 0;
  });
}

TEST(CollToolBuilder, FillsWhatLiesBetweenTheParts) {
  // A ball mill whose arbor ends 10 mm below the holder.
  const krCollToolParts parts{MakePart({{krCollCylinder{20, 30}, 150}}),
                              MakePart({{krCollCylinder{8, 40}, 100}}),
                              MakePart({{krCollCylinder{5, 60}, 40}}), MakePart({{krCollSphere{5}, 0}}),
                              MakePart({{krCollCylinder{5, 35}, 5}})};
  krCollToolPartsSettings settings = MakeSettingsWithExtender();
  const krCollTool tool = Finish(parts, settings);
  EXPECT_TRUE(tool.HasExtender());
  // The arbor ends at 100 + 40 = 140 and the holder begins at 150. Walking up the axis in steps of
  // 0.5 finds that gap if it isn't filled, and goes on through the extender, which covers 180 to
  // 280.
  for (double z = 0.01; z < 280; z += 0.5) EXPECT_TRUE(IsInTool(tool.GetPrimitives(), 0, z)) << z;
  EXPECT_TRUE(IsInTool(tool.GetPrimitives(krCollTool::Extender), 19.9, 279));
  EXPECT_FALSE(IsInTool(tool.GetPrimitives(), 0, 281));
  // The diagonal of the box around the tool without its extender: 40 wide both ways for a holder
  // of radius 20, and 180 high.
  EXPECT_NEAR(tool.GetExtenderValue(), std::hypot(40, 40, 180), 1e-9);

  // A cone of half the holder's radius leads to it from below.
  const krCollTool extended = Finish(parts, settings, {.hasConeExtensions = true});
  EXPECT_TRUE(IsInTool(extended.GetPrimitives(krCollTool::Holder), 9.9, 145));
  EXPECT_FALSE(IsInTool(extended.GetPrimitives(krCollTool::Holder), 10.1, 145));
  // Without the option the holder's own primitives have nothing at this spot, so the hit above
  // comes from the extension.
  EXPECT_FALSE(IsInTool(tool.GetPrimitives(krCollTool::Holder), 9.9, 145));

  settings.extender.isActive = false;
  // The shift moves both limits: 20 + 1 = 21 and 160 + 1 = 161. The probes lie 0.1 to either side
  // of them.
  const krCollTool clipped = Finish(parts, settings, {.clipShift = 1, .clipMinimum = 20, .clipMaximum = 160});
  EXPECT_FALSE(clipped.HasExtender());
  EXPECT_FALSE(IsInTool(clipped.GetPrimitives(), 0, 20.9));
  EXPECT_TRUE(IsInTool(clipped.GetPrimitives(), 0, 21.1));
  EXPECT_TRUE(IsInTool(clipped.GetPrimitives(), 19, 160.9));
  EXPECT_FALSE(IsInTool(clipped.GetPrimitives(), 19, 161.1));
}

// Boundary points of a half-profile after it moved outwards by a distance.
std::vector<ProfilePoint> GetOffsetPoints(const Contour& profile, double distance) {
  // Beyond the axis the region goes on, so that nothing grows round there.
  constexpr double kBeyond = 1000;
  // The half-profile is open along the axis. Three lines lead from its end out to x = -1000, down
  // or up to the height of its start and back, which makes a closed region that can be offset.
  const ProfilePoint start = profile.GetStartPoint(), end = profile.GetEndPoint();
  Contour region = profile;
  const ProfilePoint corners[] = {end, {-kBeyond, end.y}, {-kBeyond, start.y}, start};
  for (int i = 0; i < 3; ++i) {
    region.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(corners[i], corners[i + 1]));
  }
  std::vector<ProfilePoint> points;
  for (const Contour& contour : cadcam::kr2dContourOffsetter::Offset({region}, distance)) {
    // The chords stray from the curves by about 1e-4, far less than the 0.002 that callers leave
    // as a margin.
    const auto polygon = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(contour, 1e-4);
    for (size_t i = 1; i < polygon.GetPoints().size(); ++i) {
      const ProfilePoint &a = polygon.GetPoints()[i - 1], &b = polygon.GetPoints()[i];
      // Share 1 is left out, as it is the start of the next segment. The shares near 0 and 1 look
      // close to the corners, where pieces meet.
      for (const double share : {0.0, 0.01, 0.3, 0.7, 0.99}) points.push_back(a + (b - a) * share);
    }
  }
  // What lies at a negative radius comes from the region's added part and says nothing about the
  // tool.
  std::erase_if(points, [](const ProfilePoint& p) { return p.x < 0; });
  return points;
}

// Tools whose outline isn't the one of their pieces: it leaves out a shank of its own, folds back, or falls
// into two bodies.
bool HasOtherOutline(const cadcam::krTool& tool) {
  // For tools of another type the cast gives null, and the test for a shoulder extension is passed
  // over.
  const auto* drill = dynamic_cast<const cadcam::krCtrDrill*>(&tool);
  const auto* mill = dynamic_cast<const cadcam::krFaceMill*>(&tool);
  if ((drill && drill->HasShoulderExtension()) || (mill && mill->HasShoulderExtension())) return true;
  const auto profile = cadcam::krToolProfileContourExtractor::GetContour(tool, cadcam::ShoulderParts);
  const auto& elements = profile->GetElements();
  return std::any_of(elements.begin(), elements.end(), [&](const auto& element) {
    // Going down means that the outline folds back. Starting on the axis above the tip means that
    // a first body has closed there and a second one begins.
    const ProfilePoint start = element->GetStartPoint(), end = element->GetEndPoint();
    return end.y < start.y - 1e-6 || (start.y > 1e-6 && start.x < 1e-6);
  });
}

// Expects the pieces of a tool that grows by an offset neither within its profile grown by the same nor
// beyond it. Arbor and holder aren't checked, but hide the upper end of the shank.
void ExpectGrownProfile(const cadcam::krTool& tool, double offset) {
  // The margin on both sides of the expected surface: grown by 0.4, the tool must hold the points
  // at 0.398 and none of those at 0.402.
  constexpr double kNear = 0.002;
  const auto getContour = [&](int parts) {
    return *cadcam::krToolProfileContourExtractor::GetContour(tool, parts);
  };
  krCollToolPartsSettings settings = MakeSettingsWithExtender();
  // The three offsets are equal, so the parts grow evenly and can be compared with a plain contour
  // offset.
  for (auto* group : {&settings.cutting, &settings.shoulder}) group->offsets = {offset, offset, offset};
  settings.holder.isActive = settings.arbor.isActive = settings.extender.isActive = false;
  const krCollTool grown = BuildCollTool(tool, settings, {});
  int missing = 0, beyond = 0;
  // Only cutting part and shoulder are built, so only their profile has to be filled, and only
  // below the shoulder's end.
  for (const ProfilePoint& p : GetOffsetPoints(getContour(cadcam::ShoulderParts), offset - kNear)) {
    // Adds 1 for each point that fails. A bad tool then reports one number instead of a line for
    // each of its many points.
    missing += p.y < tool.GetShoulderLength() - kNear && !IsInTool(grown.GetPrimitives(), p.x, p.y);
  }
  // Here the profile has all the parts. Otherwise its offset would also close over the top of the
  // shoulder, where arbor or holder go on.
  for (const ProfilePoint& p : GetOffsetPoints(getContour(cadcam::AllParts), offset + kNear)) {
    beyond += IsInTool(grown.GetPrimitives(), p.x, p.y);
  }
  EXPECT_EQ(missing, 0);
  EXPECT_EQ(beyond, 0);
}

TEST(CollToolBuilder, GrownToolsFollowTheirProfile) {
  constexpr double kOffsets[] = {0, 0.03, 0.4, 5};
  cadcam::test::RandomTools random(1);
  std::map<std::string, int> compared;
  // A round makes kKinds tools, and the offset changes from round to round, so each of the four
  // serves 10 of the 40 rounds.
  for (int i = 0; i < 40 * cadcam::test::RandomTools::kKinds; ++i) {
    const auto tool = random.Make(i);
    const std::string kind = typeid(*tool).name();
    // The tool is made before it can be skipped, so the random sequence doesn't depend on which
    // tools are left out.
    if (HasOtherOutline(*tool)) continue;
    const double offset = kOffsets[i / cadcam::test::RandomTools::kKinds % std::size(kOffsets)];
    SCOPED_TRACE(testing::Message() << i << " " << kind << " grown by " << offset);
    try {
      ExpectGrownProfile(*tool, offset);
      // Counted only after the comparison ran, so tools that can't be converted don't add to their
      // kind.
      ++compared[kind];
    } catch (const misc::krException& exception) {
      EXPECT_EQ(exception.GetMessage(), L"krTool2PrimitiveConversionFactory: Not Implemented");
    }
  }
  // Skipped and unconvertible tools pass silently. These two checks keep the test from passing
  // with little or nothing compared; the number changes when another kind becomes comparable.
  EXPECT_EQ(compared.size(), 22u);
  for (const auto& [kind, count] : compared) EXPECT_GT(count, 10) << kind;
}

bool IsConvertible(const cadcam::krTool& tool) {
  try {
    // The built tool is thrown away; only whether building it throws matters.
    BuildCollTool(tool, MakeSettingsWithExtender(), {});
    return true;
  } catch (const misc::krException& exception) {
    // Another message fails the test, so a real error can't pass as a kind that isn't supported.
    EXPECT_EQ(exception.GetMessage(), L"krTool2PrimitiveConversionFactory: Not Implemented");
    return false;
  }
}

// Whether the tool touches a level speck in its own frame.
bool TouchesSpeck(const krCollTool& tool, double radius, double z) {
  // The triangle is flat and 0.002 deep, with its outermost corner at the radius. Being level, it
  // fits into even the thinnest gap between two pieces, where a thicker probe would touch one of
  // them.
  const Mesh speck({{radius, 0, 0}, {radius - 0.002, 0.002, 0}, {radius - 0.002, -0.002, 0}}, {{0, 1, 2}},
                   kMetric);
  const CollOptMesh mesh(nullptr, {misc::MakeAutoPointer<Mesh>(speck)});
  // The speck lies at height 0 and the tool's tip at -z, so the speck meets the tool at height z
  // above the tip.
  return CheckPosition(mesh, tool.GetPrimitives(), {{0, 0, -z}, {0, 0, 1}, {1, 0, 0}});
}

// Looks just inside the profile at each height where one of its elements ends.
void ExpectNoGaps(const cadcam::krTool& tool) {
  const auto profile = cadcam::krToolProfileContourExtractor::GetContour(tool, cadcam::AllParts);
  const krCollTool built = BuildCollTool(tool, MakeSettingsWithExtender(), {});
  const double top = profile->GetEndPoint().y;
  for (const auto& element : profile->GetElements()) {
    const double z = element->GetEndPoint().y;
    // Where the outline steps from radius 5 to 8 at one height, only the smaller radius is filled
    // on both sides of the joint. So the least radius found there counts, and the speck goes to
    // 4.95.
    double radius = HUGE_VAL;
    for (const auto& other : profile->GetElements()) {
      if (std::abs(other->GetEndPoint().y - z) < 1e-9) radius = std::min(radius, other->GetEndPoint().x);
      if (std::abs(other->GetStartPoint().y - z) < 1e-9) radius = std::min(radius, other->GetStartPoint().x);
    }
    // The tip and the top are no joints, and near the axis there's no room to go 0.05 inwards.
    if (z < 0.1 || z > top - 0.1 || radius < 0.1) continue;
    EXPECT_TRUE(TouchesSpeck(built, radius - 0.05, z)) << radius << " at " << z;
  }
}

// Sums of lengths round differently on both sides of a joint, and balls tower above where the flutes end.
TEST(CollToolBuilder, PiecesThatMeetLeaveNoGap) {
  // The flutes run from 5.1 to 19.9 mm, which begins just above the ball's radius of 5. Many of
  // these tenths have no exact binary value, and adding 2 and 3.3 rounds them again.
  for (int tenths = 51; tenths < 200; ++tenths) {
    const double flutes = tenths / 10.0;
    SCOPED_TRACE(flutes);
    cadcam::krTypedRevolvedTool::Dimensions dimensions{kMetric,
                                                       10,
                                                       flutes,
                                                       flutes + 2,
                                                       cadcam::CreateCylindricalHolder(30, 40, kMetric),
                                                       cadcam::krArborDefinition(kMetric)};
    ExpectNoGaps(cadcam::krEndMill(dimensions));
    dimensions.arbor = cadcam::CreateCylindricalArbor(12, 3.3, kMetric);
    ExpectNoGaps(cadcam::krSpherMill(dimensions));
  }
  cadcam::test::RandomTools random(2);
  for (int i = 0; i < 30 * cadcam::test::RandomTools::kKinds; ++i) {
    const auto tool = random.Make(i);
    // Kinds without a conversion have to be sorted out first, since ExpectNoGaps lets the
    // exception through.
    if (HasOtherOutline(*tool) || !IsConvertible(*tool)) continue;
    SCOPED_TRACE(testing::Message() << i << " " << typeid(*tool).name());
    ExpectNoGaps(*tool);
  }
}

// A shank that widens upwards keeps its length, and grows no wider than by its clearance.
TEST(CollToolBuilder, ConicalShanksGrowWithNothingOnTop) {
  // Holder and arbor are empty. Nothing hides the shank's upper end then, and the profile of all
  // parts ends with it, so growth beyond the top is found too.
  const cadcam::krTypedRevolvedTool::Dimensions dimensions{
      kMetric, 10, 20, 40, cadcam::krHolderDefinition(kMetric), cadcam::krArborDefinition(kMetric)};
  for (const double angle : {5.0, 30.0, 60.0}) {
    for (const double offset : {0.0, 0.4, 5.0}) {
      SCOPED_TRACE(testing::Message() << angle << " degrees grown by " << offset);
      const cadcam::krTaperMill::Taper taper{.angle = angle, .cornerRadius = 1};
      ExpectGrownProfile(cadcam::krTaperMill(dimensions, taper), offset);
      // A shank that begins where the tool ends isn't there.
      ExpectGrownProfile(cadcam::krTaperMill(dimensions.WithShoulder(1.5, 40), taper), offset);
    }
  }
}

// One of the parts is empty: the others keep their places.
TEST(CollToolBuilder, GenericToolsFollowTheirProfile) {
  // Builds a part from points of radius and height that begin and end on the axis. Each part
  // counts its heights from its own start.
  const auto makePart = [](const std::vector<ProfilePoint>& points) {
    const cadcam::krRevolvedSolidDefinition solid(cadcam::kr2dPolyLine<double>(points), kMetric);
    return cadcam::krCuttingPartDefinition(solid).ClonePart();
  };
  const cadcam::krGenericRevolvedTool tool(
      {makePart({{0, 0}, {3, 2}, {3, 8}, {0, 8}}), cadcam::krCuttingPartDefinition(kMetric).ClonePart(),
       makePart({{0, 0}, {6, 0}, {4, 9}, {0, 9}})},
      kMetric);
  for (const double offset : {0.0, 0.5, 3.0}) ExpectGrownProfile(tool, offset);
}

// The shank of a slot mill may begin right on the disc.
TEST(CollToolBuilder, ShankOnADisc) {
  // The shank is 6 mm thick and begins at 20. The probe at radius 2.9 lies just within it, and
  // height 30 is halfway up to its end at 40.
  const auto dimensions = cadcam::test::MakeDimensions().WithShoulder(6, 20);
  const krCollTool slotMill =
      BuildCollTool(cadcam::krSlotMill(dimensions, {1, 1}), MakeSettingsWithExtender(), {});
  EXPECT_TRUE(IsInTool(slotMill.GetPrimitives(krCollTool::Shoulder), 2.9, 30));
}

// The outer side begins at the lip where the hollow ends. At some heights one of them rounds past the other.
TEST(CollToolBuilder, HollowHoldersMayHaveASharpLip) {
  // The hollow is a cone that rises from the lip at radius 2 to height 2 on the axis. The outer
  // side is an arc from the same lip up to radius 3, so the wall has no thickness at the lip.
  const ProfilePoint axis(0, 2), lip(2, 0), top(3, 3), end(0, 3);
  for (int i = 1; i < 60; ++i) {
    // The arc's centre lies on the bisector of its ends.
    const ProfilePoint centre = (lip + top) * 0.5 + ProfilePoint(-3, 1) * (0.01 * i);
    Contour profile;
    profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(axis, lip));
    profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dArc<double>>(centre, lip, top, false));
    profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(top, end));
    profile.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dLine<double>>(end, axis));
    const cadcam::krHolderDefinition holder(cadcam::krRevolvedSolidDefinition(profile, kMetric));
    for (const double z : {5.0, 12.1, 20.0}) {
      SCOPED_TRACE(testing::Message() << i << " at " << z);
      const krCollTool tool =
          BuildCollTool(cadcam::krEndMill({kMetric, 1, 1, z, holder, cadcam::krArborDefinition(kMetric)}),
                        MakeSettingsWithExtender(), {});
      // At radius 1 the hollow reaches up to 2 - 1 = 1 above the lip, so 0.4 is still free, and
      // the mill itself is only 0.5 in radius.
      EXPECT_FALSE(TouchesSpeck(tool, 1, z + 0.4));
      // Half a millimetre above the lip the wall begins at radius 1.5 and reaches beyond 2, so
      // this speck must be hit.
      EXPECT_TRUE(TouchesSpeck(tool, 2, z + 0.5));
    }
  }
}

TEST(CollToolBuilder, LeavesOutInactiveParts) {
  krCollToolParts parts{MakePart({}), MakePart({{krCollCylinder{8, 40}, 50}}),
                        MakePart({{krCollCylinder{5, 10}, 40}}), MakePart({{krCollSphere{5}, 0}}),
                        MakePart({{krCollCylinder{5, 35}, 5}})};
  krCollToolPartsSettings settings = MakeSettingsWithExtender();
  settings.arbor.isActive = settings.shoulder.isActive = false;
  const krCollTool tool = Finish(parts, settings);
  EXPECT_TRUE(tool.GetPrimitives(krCollTool::Arbor).empty());
  // The ball and the cylinder above it both count as the cutting part.
  EXPECT_EQ(tool.GetPrimitives(krCollTool::CuttingPart).size(), 2);
  // The extender stands on the cutting part then.
  EXPECT_TRUE(IsInTool(tool.GetPrimitives(krCollTool::Extender), 4.9, 41));
  // The arbor of radius 8 would cover this point from height 50 on if it were still there.
  EXPECT_FALSE(IsInTool(tool.GetPrimitives(), 5.1, 60));

  // The two cylinders cover 5 to 15 and 15 to 40, the same stretch as the single one before, yet a
  // cutting part made up like this is refused.
  parts.cutting = MakePart({{krCollCylinder{5, 10}, 5}, {krCollCylinder{5, 25}, 15}});
  EXPECT_THROW(Finish(parts, settings), misc::krException);
}

using MeshPointer = misc::krAutoPointer<const CollOptMesh>;

MeshPointer MakeTorus() {
  // The ring has a radius of 40 and the tube one of 15, so the mesh lies between 25 and 55 from
  // the axis and its top is at z 15.
  return misc::MakeAutoPointer<CollOptMesh>(
      nullptr, std::vector{misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(100, 80, 40, 15))});
}

// 10 mm thick; the shoulder ends at 40, the arbor at 50 and the holder, 30 mm thick, at 90.
krToolManager::ToolPointer MakeBallMill() {
  return misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions());
}

// Fields that aren't named keep their defaults. The tip has a switch of its own, so leaving out
// the cutting part takes both.
constexpr krCollOpPartsParams kFlutes{.checkCuttingPart = true, .checkShoulder = true};

TEST(ToolManager, KeepsWhatWasBuilt) {
  krToolManager manager(0.01);
  // There is nothing to build from before SetTool.
  EXPECT_THROW(manager.GetCollTool({}), krcollControlException);
  manager.SetTool(MakeBallMill(), kFlutes, kMetric, false);
  // Holding this pointer keeps the first tool alive. Its address can't be used again, so the
  // comparisons of addresses below really tell whether a tool was built anew.
  const krCollToolPointer first = manager.GetCollTool({1, 1, 1});
  // Offsets that differ only by rounding, here 5e-13, find the tool that was built before.
  EXPECT_EQ(manager.GetCollTool({1, 1 + 5e-13, 1}).Get(), first.Get());
  EXPECT_NE(manager.GetCollTool({2, 2, 2}).Get(), first.Get());
  // A copied manager takes the built tools along instead of starting empty.
  krToolManager copy = manager;
  EXPECT_EQ(copy.GetCollTool({1, 1, 1}).Get(), first.Get());

  krCollOpPartsParams cuttingOnly = kFlutes;
  cuttingOnly.checkShoulder = false;
  // Other params lead to another tool but don't throw away the earlier ones: switching back finds
  // the first tool again.
  manager.SetParams(cuttingOnly);
  EXPECT_TRUE(manager.GetCollTool({1, 1, 1})->GetPrimitives(krCollTool::Shoulder).empty());
  manager.SetParams(kFlutes);
  EXPECT_EQ(manager.GetCollTool({1, 1, 1}).Get(), first.Get());

  // Of many requests only the last ones are kept.
  for (int i = 0; i < 300; ++i) manager.GetCollTool({10.0 + i, 10.0 + i, 10.0 + i});
  EXPECT_NE(manager.GetCollTool({1, 1, 1}).Get(), first.Get());
}

TEST(ToolManager, AnswersOffsetsWithTheNextStepOfItsLadder) {
  krToolManager manager(0.01);
  manager.SetTool(MakeBallMill(), kFlutes, kMetric, false);
  // The three steps between 1 and 2 grow by a constant factor: 1, the square root of 2, and 2.
  manager.InitOffsetLadder(0, 1, 2, 3);
  // The ball mill has a radius of 5, so what is left is the growth that was really built.
  const auto getRadius = [&](double offset) {
    return manager.GetCollToolForOffset({0, offset, offset})->GetPrimitives()[0].GetPiece().GetMaxRadius() -
           5;
  };
  // An offset goes up to the next step, so the tool is never smaller than asked for. Below the
  // ladder the lowest step answers, and above it the offset stays as it is: 2.5 gives 2.5.
  const std::pair<double, double> cases[] = {
      {0.5, 1}, {1, 1}, {1.2, std::sqrt(2)}, {std::sqrt(2), std::sqrt(2)}, {2, 2}, {2.5, 2.5}, {-1, 1}};
  for (const auto& [offset, expected] : cases) EXPECT_NEAR(getRadius(offset), expected, 1e-9) << offset;
  // The answers agree if the first number is taken off the others: 1.1 and 2.3 - 1 = 1.3 both lie
  // between 1 and 1.414 and share that step.
  EXPECT_EQ(manager.GetCollToolForOffset({0, 1.1, 1.1}).Get(),
            manager.GetCollToolForOffset({1, 2.3, 2.3}).Get());
  // The last two offsets have to be equal here.
  EXPECT_THROW(manager.GetCollToolForOffset({0, 1, 1.1}), misc::krException);
  // With room to tilt the offset is the one that was asked for.
  krToolManager plain(0.01);
  plain.SetTool(MakeBallMill(), kFlutes, kMetric, false);
  const auto getTiltingRadius = [](krToolManager& tools) {
    return tools.GetCollToolForOffset({0, 1.2, 1.2}, 1)->GetPrimitives()[0].GetPiece().GetMaxRadius();
  };
  EXPECT_EQ(getTiltingRadius(manager), getTiltingRadius(plain));
  EXPECT_THROW(manager.InitOffsetLadder(1, 1, 2, 3), misc::krException);
}

TEST(ToolManager, GivesToolsRoomToTilt) {
  krToolManager manager(0.01);
  manager.SetTool(MakeBallMill(), kFlutes, kMetric, false);
  const krCollToolPointer tilting = manager.GetCollToolForOffset({}, 5e-5);
  // A tilt of 5e-5 and one of 1e-4 share a tool, so small angles don't each build their own.
  EXPECT_EQ(manager.GetCollToolForOffset({}, 1e-4).Get(), tilting.Get());
  EXPECT_NE(manager.GetCollToolForOffset({0, 1, 1}, 1e-4).Get(), tilting.Get());
  EXPECT_NE(manager.GetCollTool({}).Get(), tilting.Get());
  EXPECT_THROW(manager.GetCollToolForOffset({}, -1), misc::krException);
  // 10 degrees move the end of the shoulder by 6 mm.
  EXPECT_FALSE(IsInTool(manager.GetCollTool({})->GetPrimitives(), 10.5, 38));
  // The shank's radius is 5, so at height 38 the tilt has to add at least 5.5 mm to cover this
  // point.
  EXPECT_TRUE(IsInTool(manager.GetCollToolForOffset({}, 10)->GetPrimitives(), 10.5, 38));
}

TEST(CollOperation, AnswersForTheWholeTool) {
  CollOperation operation(kMetric, MakeTorus(), {}, 0.01);
  EXPECT_THROW(operation.CheckPosition({}, {}), krcollControlException);
  krCollOpPartsParams parts = kFlutes;
  parts.checkHolder = parts.checkArbor = parts.checkExtender = true;
  parts.extenderLength = 100;
  operation.SetToolWithParams(MakeBallMill(), parts);

  // Over the ring the tip rests on the tube's top at 15. At x 50 the grown ball of radius 7 is 10
  // mm beside the ring, its centre 15 + 7 = 22 away from it and 5 above the tip.
  EXPECT_NEAR(operation.DropTool2d({40, 0}, {}).height, 15, 0.05);
  // Grown by 2 mm its ball has the same centre.
  EXPECT_NEAR(operation.DropTool2d({50, 0}, krCollOpToolParams::FromOffset(2)).height,
              std::sqrt(22 * 22 - 10 * 10) - 5, 0.05);
  // The holder is 30 mm thick and ends at 90. The extender's 100 mm don't count in this value.
  EXPECT_NEAR(operation.GetExtenderValue({}), std::hypot(30, 30, 90), 1e-6);
  // In the middle of the torus the holder, 50 mm above the tip, touches first.
  const auto at = [](double z) { return krStaticPos({11, 0, z}, {0, 0, 1}, {1, 0, 0}); };
  EXPECT_FALSE(operation.CheckPosition(at(-35), {}));
  // The result has one bit for each part, and equality shows that no part but the holder touches.
  EXPECT_EQ(operation.CheckPositionParts(at(-45), {}), 1u << krCollTool::Holder);
  // The holder's rim reaches x 11 + 15 = 26, which is 14 from the ring, where the tube is sqrt(15²
  // - 14²) = sqrt(29) high. The holder's underside is at -45 + 50 = 5, so it has to rise by the
  // difference.
  EXPECT_NEAR(operation.GetRetractDistanceAlongVector(at(-45), {0, 0, 1}, {}), std::sqrt(29) - 5, 0.05);

  // Records each reported fraction, to show that progress never runs backwards and ends at 1.
  struct Progress : interact::krUpdateHandlerExecutant {
    Progress() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
    void SetFraction(double fraction) override { fractions.push_back(fraction); }
    std::vector<double> fractions;
  } progress;
  const krDynamicPos down(at(-35), at(-45));
  // Watching the progress must not change the answer.
  EXPECT_EQ(operation.GetCheckInfo(down, {}, &progress), operation.GetCheckInfo(down, {}));
  EXPECT_TRUE(std::ranges::is_sorted(progress.fractions));
  EXPECT_EQ(progress.fractions.back(), 1);

  parts.checkHolder = parts.checkExtender = false;
  operation.SetParams(parts);
  // The position that only the holder touched is free once the holder isn't checked.
  EXPECT_FALSE(operation.CheckPosition(at(-45), {}));
  EXPECT_FALSE(operation.HasExtenderFlag({}));
}

TEST(CollOpMeshSet, MeshesMayBeCheckedAgainstSomeOfTheParts) {
  krCollOpPartsParams shank = kFlutes;
  // Only the shoulder is left to check.
  shank.checkCuttingPart = shank.checkTip = false;
  // The copy is taken before any mesh is added, so the two sets differ just in the params given
  // with their mesh.
  krCollOpMeshSet whole(MakeBallMill(), kFlutes), partly = whole;
  whole.AddMesh(MakeTorus(), {}, 0.01);
  partly.AddMesh(MakeTorus(), {}, 0.01, shank);
  // The tip dips 1 mm below the tube's top at 15. Only the ball reaches it, as the shoulder begins
  // higher up.
  const krStaticPos dipped({40, 0, 14}, {0, 0, 1}, {1, 0, 0});
  EXPECT_TRUE(whole.CheckPosition(dipped));
  EXPECT_FALSE(partly.CheckPosition(dipped));
  // The key has to cover the params of each mesh, or the two sets would share results that differ.
  EXPECT_NE(partly.GetCacheKey(), whole.GetCacheKey());
}

TEST(CollOpMeshSet, NumbersTrianglesThroughAndRemembersThem) {
  const MeshPointer torus = MakeTorus();
  const uint64_t count = torus->GetTriangles().size();
  krCollOpMeshSet set(MakeBallMill(), kFlutes);
  set.AddMesh(torus, {}, 0.01);
  const misc::krstring key = set.GetCacheKey();
  set.AddMesh(torus, {1, 1, 1}, 0.01);
  EXPECT_NE(set.GetCacheKey(), key);
  EXPECT_EQ(set.GetTriangleCount(), 2 * count);
  // Indices run on from mesh to mesh, so count + 3 is triangle 3 of the second one. Comparing
  // addresses shows that the mesh's own triangle is returned, not a copy.
  EXPECT_EQ(&set.GetTriangleByIndex(count + 3), &torus->GetTriangles()[3]);
  EXPECT_THROW(set.GetTriangleByIndex(2 * count), misc::krException);
  // Before any collision there is no first index, and -1 says so.
  EXPECT_EQ(set.GetFirstCollidingIndex(), -1);

  const auto at = [](double x, double z) { return krStaticPos({x, 0, z}, {0, 0, 1}, {1, 0, 0}); };
  EXPECT_FALSE(set.CheckPositionParts(at(40, 16)));
  ASSERT_TRUE(set.CheckPositionParts(at(40, 14)));
  EXPECT_TRUE(set.CheckPosition(at(40, 14)));
  const krCollOpMeshSet::Triangles touched = set.GetCollidingTriangles();
  // Both meshes are the same.
  ASSERT_EQ(touched.size() % 2, 0);
  // Indices come in the order of the meshes, so the second half repeats the first, moved on by
  // count.
  EXPECT_EQ(touched[touched.size() / 2], touched[0] + count);

  // Nearby some of them still collide, farther away none: then they stay remembered.
  EXPECT_TRUE(set.CollectCollisions(at(40, 14.8)));
  // Raising the tool from 14 to 14.8 leaves a shallower dip of 0.2 mm, which touches fewer
  // triangles.
  EXPECT_LT(set.GetCollidingTriangles().size(), touched.size());
  const krCollOpMeshSet::Triangles fewer = set.GetCollidingTriangles();
  // The tool dips into the torus here as well, on its other side. The answer is no because only
  // the remembered triangles are looked at again.
  EXPECT_FALSE(set.CollectCollisions(at(-40, 14)));
  EXPECT_EQ(set.GetCollidingTriangles(), fewer);
  // The remembered triangles begin with the lowest index, which is what this returns.
  EXPECT_EQ(set.GetFirstCollidingIndex(), static_cast<int64_t>(fewer[0]));

  // The shoulder ends 40 mm above the tip.
  EXPECT_NEAR(set.GetMaxPositionDistance({}, {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}), 40 * std::sqrt(2), 1e-9);
}

}  // namespace
}  // namespace cc
