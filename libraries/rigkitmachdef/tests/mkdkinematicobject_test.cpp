/*
 * Exercises axes and bodies in the two states they can be in. On their own they form a tree, where
 * a new value or coordinate system is multiplied down to whatever hangs below. Once tied to a
 * motrex node, they read and write that node's record instead, and the calls that would compute
 * matrices themselves are refused. The later tests therefore set the handle first and then compare
 * the object with the raw record.
 */
#include "rigkitmachdef/mkdkinematicobject.h"

#include <gtest/gtest.h>

#include "mathdef/tests/units.h"
#include "rigkitmachdef/mkdaxis.h"
#include "rigkitmachdef/mkdgeometry.h"
#include "rigkitmachdef/mkdkinematictree.h"

namespace {

using namespace rigkit;
using Matrix = mkdKinematicObject::Matrix;
using Point = mkdKinematicObject::Point;
using measures::kMetric;

template <class T, class... Args>
misc::krAutoPointer<T> Make(Args... args) {
  // The units go last in each constructor call, so lengths in the tests are millimetres unless
  // converted.
  return misc::MakeAutoPointer<T>(args..., kMetric);
}

Matrix Translation(float x, float y, float z) {
  Matrix matrix;
  matrix.SetTranslation({x, y, z});
  return matrix;
}

// Gives the message of the krException that the action raised, or an empty string if it ran
// through. Exceptions of other types pass on to the test framework.
std::wstring GetRefusal(const std::function<void()>& action) {
  try {
    action();
  } catch (const misc::krException& exception) {
    return exception.GetMessage().Wide();
  }
  return {};
}

TEST(Kinematics, AxesMoveAllThatTheyCarry) {
  // The direction has length 2, yet a value of 5 later moves the part by 5: it is normalized, so
  // values stay true lengths.
  const auto linear = Make<mkdTranslationalAxis>(L"X", Point(2, 0, 0));
  const auto rotary = Make<mkdRotationalAxis>(L"C", Point(0, 0, 1), Point(10, 0, 0));
  const auto adapter = Make<mkdMountAdapter>(L"adapter");
  const auto part = Make<mkdWorkPiece>(L"part", mkdGeometry::Mesh(), L"");
  mkdKinematicTree tree(true);
  auto* node = &tree.AddObject(linear);
  node = &tree.AddObject(rotary, node);
  tree.AddObject(part, &tree.AddObject(adapter, node));

  EXPECT_EQ(rotary->SetValue(90), krAxisValueStatus::Valid);
  // A quarter turn about z through (10, 0, 0). That point stays in place, as x becomes 10 - 0 and
  // y becomes 10 - 10, while the origin goes to (10, -10, 0).
  const float quarterTurn[] = {0, -1, 0, 10, 1, 0, 0, -10, 0, 0, 1, 0, 0, 0, 0, 1};
  Matrix expected;
  std::copy_n(quarterTurn, 16, expected.values);
  EXPECT_EQ(part->GetCoordinateSystem(), expected);

  linear->SetValue(5);
  // The linear axis sits above the rotary one, so its matrix is multiplied from the left.
  EXPECT_EQ(part->GetCoordinateSystem(), Translation(5, 0, 0) * expected);
  // A new frame for the whole machine turns the directions of the axes, and keeps their values.
  Matrix frame;
  // Turning by 90 degrees about y takes x to -z and z to x. GetAxis therefore reports turned
  // directions, while GetInitialDirection keeps the one given at construction.
  frame.SetRotationAroundAxis({0, 1, 0}, {1, 2, 3}, 90);
  linear->SetCoordinateSystem(frame);
  EXPECT_EQ(part->GetCoordinateSystem(), frame * Translation(5, 0, 0) * expected);
  EXPECT_EQ(linear->GetAxis(), Point(0, 0, -1));
  EXPECT_EQ(rotary->GetAxis(), Point(1, 0, 0));
  EXPECT_EQ(rotary->GetInitialDirection(), Point(0, 0, 1));

  // What has left its tree, or outlived it, is moved no more.
  tree.RemoveObject(*node->children.front());
  // The removed node is the adapter, with the part below it. Neither the rotary axis nor the
  // adapter itself may reach the part afterwards, so its last matrix must survive both calls.
  rotary->SetValue(0);
  EXPECT_EQ(part->GetCoordinateSystem(), frame * Translation(5, 0, 0) * expected);
  adapter->SetCoordinateSystem({});
  EXPECT_EQ(part->GetCoordinateSystem(), frame * Translation(5, 0, 0) * expected);
}

TEST(Kinematics, UnattachedObjectsStandStill) {
  const auto axis = Make<mkdTranslationalAxis>(L"X", Point(1, 0, 0));
  const auto part = Make<mkdCoordinateTransform>(L"part");
  // With false the tree holds its objects without linking their movement: the axis computes its
  // own matrix, but the part below keeps the identity.
  mkdKinematicTree tree(false);
  tree.AddObject(part, &tree.AddObject(axis));
  axis->SetValue(5);
  EXPECT_EQ(axis->GetPropagatedMatrix(), Translation(5, 0, 0));
  EXPECT_EQ(part->GetCoordinateSystem(), Matrix());
}

TEST(Kinematics, OneThatRefusesDoesNotKeepItsFellows) {
  const auto carrier = Make<mkdCoordinateTransform>(L"carrier");
  const auto before = Make<mkdTranslationalAxis>(L"before", Point(1, 0, 0));
  const auto refusing = Make<mkdCoordinateTransform>(L"refusing");
  const auto axis = Make<mkdTranslationalAxis>(L"axis", Point(1, 0, 0));
  const auto body = Make<mkdFixture>(L"body", mkdGeometry::Mesh(), L"");
  mkdKinematicTree tree(true);
  auto& place = tree.AddObject(carrier);
  // The order of the children matters to what is expected below: one transform stands before the
  // refusing one, an axis and a body after it.
  for (const mkdKinematicNode::Object& child : {mkdKinematicNode::Object(before), {refusing}, {axis}, {body}})
    tree.AddObject(child, &place);
  // The handle is set only after the object has joined the tree, so the refusal arises while the
  // carrier passes its matrix on.
  refusing->SetMotrexHandle(motrex::krMachineItemNode(
      misc::MakeAutoPointer<motrex::krMachineItemNodeImpl>(motrex::krNodeType::Transformation)));

  const Matrix moved = Translation(1, 2, 3);
  const std::wstring refusal = GetRefusal([&] { carrier->SetCoordinateSystem(moved); });
  EXPECT_NE(refusal.find(L"KR_ASSERT failed (!HasMotrexHandle()), Do not use mkdCoordinateTransform::"
                         L"SetCoordinateSystem"),
            refusal.npos);
  // The exception reaches the caller, yet the axis before the refusing child and the body behind
  // it have moved. The axis behind it keeps the identity.
  EXPECT_EQ(before->GetCoordinateSystem(), moved);
  EXPECT_EQ(axis->GetCoordinateSystem(), Matrix());
  EXPECT_EQ(body->GetCoordinateSystem(), moved);
}

TEST(Kinematics, ValuesAreAppliedAndJudged) {
  const auto axis = Make<mkdTranslationalAxis>(L"X", Point(0, 0, 1));
  const auto steps = misc::MakeAutoPointer<const misc::krSteppingBasedDiscreteValueValidator>(0., 10., 2.5);
  const auto list =
      misc::MakeAutoPointer<const misc::krListBasedDiscreteValueValidator>(std::vector<double>{1, 2000});
  using enum krAxisValueStatus;
  // Without a validator only the range of -1000 to 1000 counts, with a small tolerance: 0.0000005
  // beyond the limit passes, 0.01 does not. With steps, 7.4 lies between two steps and 12.5 is
  // past the end at 10. The range is judged even for listed values, so 2000 is above the maximum
  // although the list has it.
  const struct {
    mkdAxis::ValueValidator validator;
    double value;
    krAxisValueStatus status;
  } cases[] = {{{}, 1500, AboveMaximum}, {{}, -1000.01, BelowMinimum}, {{}, -1000.0000005, Valid},
               {steps, 7.5, Valid},      {steps, 7.4, Invalid},        {steps, 12.5, Invalid},
               {list, 1 + 1e-13, Valid}, {list, 1 + 1e-5, Invalid},    {list, 2000, AboveMaximum}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.value);
    axis->SetValueValidator(test.validator);
    EXPECT_EQ(axis->SetValue(test.value), test.status);
    // The value is applied whatever the status says. Element (2, 3) is the shift along z, the
    // direction of this axis.
    EXPECT_FLOAT_EQ(axis->GetPropagatedMatrix()(2, 3), static_cast<float>(test.value));
  }
  // A zero vector gives no direction to normalize, so construction fails.
  EXPECT_THROW(Make<mkdTranslationalAxis>(L"X", Point()), krcadcamException);
}

TEST(Kinematics, UnitsReachLengthsOnly) {
  constexpr auto kInch = measures::krUnitsFactory::Inch;
  const auto linear = Make<mkdTranslationalAxis>(L"X", Point(1, 0, 0));
  const auto rotary = Make<mkdRotationalAxis>(L"C", Point(0, 0, 1), Point(25.4f, 0, 0));
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<float>>(kMetric);
  mesh->ChangePoints([](auto& points) { points = {{25.4f, 0, 0}, {0, 25.4f, 0}, {0, 0, 0}}; });
  const auto body = Make<mkdPolygonalGeometry>(L"body", mkdGeometry::Mesh(mesh), L"");
  for (const misc::krAutoPointer<mkdKinematicObject>& object :
       {misc::krAutoPointer<mkdKinematicObject>(linear), {rotary}, {body}})
    object->ChangeUnits(kInch);
  // The limits of a linear axis are lengths, so 1000 mm become about 39.37 inches. Those of a
  // rotary axis are angles and stay, while its rotation point is converted.
  EXPECT_DOUBLE_EQ(linear->GetMaxValue(), 1000 / 25.4);
  EXPECT_EQ(rotary->GetMaxValue(), 1000);
  EXPECT_FLOAT_EQ(rotary->GetRotationPoint().x, 1);
  EXPECT_FLOAT_EQ(body->GetMesh()->GetPoints()[0].x, 1);
  // The body converts a copy; the mesh shared with the caller keeps its points.
  EXPECT_EQ(mesh->GetPoints()[0].x, 25.4f);
}

motrex::krMachineItemNode MakeNode(motrex::krNodeType type) {
  // The name given here reappears in the message of the failed cast in the last test.
  return motrex::krMachineItemNode(misc::MakeAutoPointer<motrex::krMachineItemNodeImpl>(type, L"node"));
}

TEST(SimulatedObjects, AxesReadAndWriteTheirNode) {
  const auto axis = Make<mkdRotationalAxis>(L"C", Point(0, 0, 1), Point(1, 2, 3));
  const motrex::krMachineItemNode node = MakeNode(motrex::krNodeType::RotationAxis);
  axis->SetMotrexHandle(node);
  auto& record = *node.GetPImpl();
  // The record is filled behind the axis's back, so the values read below can only come from the
  // node.
  record.axis = {1, 0, 0};
  record.value = 30;
  record.globalMatrix = Translation(4, 5, 6);
  axis->SetMaxValue(60);
  axis->SetRotationPoint({7, 8, 9});
  axis->UpdateNodeName();

  EXPECT_EQ(axis->GetAxis(), Point(1, 0, 0));
  EXPECT_EQ(axis->GetValue(), 30);
  EXPECT_EQ(axis->GetCoordinateSystem(), Translation(4, 5, 6));
  EXPECT_EQ(record.maxValue, 60);
  EXPECT_EQ(record.rotationPoint, Point(7, 8, 9));
  EXPECT_EQ(record.name, misc::krstring(L"C"));
  for (const auto& action : std::initializer_list<std::function<void()>>{
           [&] { axis->SetValue(1); }, [&] { axis->SetInitialDirection({0, 1, 0}); },
           [&] { axis->CalculateValueMatrix(); }, [&] { axis->GetPropagatedMatrix(); }})
    EXPECT_NE(GetRefusal(action).find(L"(!HasMotrexHandle()), Do not use mkd"), std::wstring::npos);

  // A clone stands on its own: it takes the node's current direction and rotation point with it,
  // but neither the handle nor the value of 30.
  const auto copy = axis->Clone().DynamicCast<mkdRotationalAxis>();
  EXPECT_FALSE(copy->HasMotrexHandle());
  EXPECT_EQ(copy->GetAxis(), Point(1, 0, 0));
  EXPECT_EQ(copy->GetRotationPoint(), Point(7, 8, 9));
  EXPECT_EQ(copy->GetValue(), 0);
}

TEST(SimulatedObjects, BodiesGiveTheirNodeWhatItTakes) {
  using enum motrex::krNodeType;
  const auto solid = misc::MakeAutoPointer<const cadcam::krTMesh<float>>(
      std::vector<Point>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, std::vector<cadcam::krTTriangle<float>>{{0, 1, 2}},
      kMetric);
  const auto empty = misc::MakeAutoPointer<const cadcam::krTMesh<float>>(kMetric);
  // Tool nodes take no mesh but become active when it has triangles. Stock nodes take a mesh only
  // if it has triangles, and are active just then. Machine geometry takes even an empty mesh and
  // stays inactive.
  const struct {
    motrex::krNodeType type;
    mkdGeometry::Mesh mesh;
    bool isActive;
    size_t meshes;
  } cases[] = {{Tool, solid, true, 0},
               {Tool2, empty, false, 0},
               {Tool3, {}, false, 0},
               {Stock, solid, true, 1},
               {Stock, empty, false, 0},
               {Stock, {}, false, 0},
               {MachineGeometry, solid, false, 1},
               {MachineGeometry3, empty, false, 1}};
  mmedia::krAppearance appearance;
  appearance.SetTransparency(0.25f);
  for (const auto& test : cases) {
    SCOPED_TRACE(static_cast<int>(test.type));
    const auto body = Make<mkdPolygonalGeometry>(L"body", mkdGeometry::Mesh(), L"");
    const motrex::krMachineItemNode node = MakeNode(test.type);
    body->SetMotrexHandle(node);
    body->SetMesh(test.mesh);
    body->SetAppearance(appearance);
    EXPECT_EQ(node.GetPImpl()->isActive, test.isActive);
    EXPECT_EQ(node.GetPImpl()->meshes.size(), test.meshes);
    EXPECT_EQ(node.GetPImpl()->displayInfo.transparency, 0.25f);
    EXPECT_EQ(body->GetMesh().Get(), test.mesh.Get());
  }
  // What was cut in the meantime is what the body looks like.
  const auto body = Make<mkdPolygonalGeometry>(L"body", mkdGeometry::Mesh(empty), L"");
  const motrex::krMachineItemNode node = MakeNode(MachineGeometry2);
  body->SetMotrexHandle(node);
  EXPECT_EQ(body->GetMesh().Get(), empty.Get());
  // The mesh in the node now wins over the one the body was given.
  node.GetPImpl()->meshes = {solid};
  EXPECT_EQ(body->GetMesh().Get(), solid.Get());
  // A mesh that belongs to the node is not converted; the same object comes back.
  body->ChangeUnits(measures::krUnitsFactory::Inch);
  EXPECT_EQ(body->GetMesh().Get(), solid.Get());
  // Machine geometry needs a mesh object, if only an empty one, whereas the tool and stock nodes
  // above accept none.
  EXPECT_THROW(body->SetMesh({}), misc::krException);
  EXPECT_EQ(GetRefusal([&] { CastNode<motrex::krStockNode>(MakeNode(Tool)); }),
            L"Cannot cast node node (type 5) to StockNode");
  // An empty handle is no failed cast: it gives an invalid handle without an exception.
  EXPECT_FALSE(CastNode<motrex::krStockNode>({}).IsValidHandle());
}

}  // namespace
