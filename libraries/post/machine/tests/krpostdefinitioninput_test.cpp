/*
 * Checks how krPostDefinitionInput joins the post definitions kept with a machine and the
 * machine's own kinematics. The kinematics are given as a text of nested axes, where X(Y(part))
 * means that X carries Y and Y carries the part. Definitions are written as XML and go through
 * krPostXMLReader first, so a change in the reader can show up here as well. The tests then look
 * at the resulting definitions, the current one among them, or the code of the exception.
 */
#include "post/machine/krpostdefinitioninput.h"

#include <gtest/gtest.h>

#include "misc/tests/getexception.h"
#include "post/machine/krpostxmlreader.h"
#include "post/machine/tests/testmachine.h"
#include "rigkitmachdef/mkdcoordinatetransform.h"

namespace {

using Kinds = post::krPostDefinition::DetectionKind;
using Options = krPostDefinitionInputOptions;
using Point = post::krMachDef::Point;
using Matrix = post::krMachDef::Matrix;

// With the post definitions of a file of the newer layout.
TestMachine MakeMachine(const std::string& tree, const std::string& definitions,
                        const std::map<char, TestAxis>& axes = {}) {
  // The axes give direction and rotation point for letters of the tree.
  const TestMachine machine = MakeTestMachine(tree, axes);
  const ScratchFolder folder;
  folder.Store("m.xml",
               "<machine_definition><machine_data name='m' version='1.8' units='metric'/><post_definition>"
               "<post_data version='1.0'/>" +
                   definitions + "</post_definition></machine_definition>");
  machine->SetPostDefinitions(krPostXMLReader().ReadFromMachineFile(folder.Path("m.xml")));
  return machine;
}

// X is said to be in the head, although some trees below let it carry the part. This shows whether
// a result follows the file or the kinematics.
const std::string kTranslations =
    "<axis id='X' type='translation' order='first' pos='head' x='1' y='0' z='0'/>"
    "<axis id='Y' type='translation' order='second' pos='table' x='0' y='1' z='0'/>"
    "<axis id='Z' type='translation' order='third' pos='head' x='0' y='0' z='1'/>";

// Each letter of the rotations becomes one axis, three at most, as there are three orders. The
// third gets a value and is thereby fixed: "ABC" gives A first, B second and C third at 30
// degrees.
std::string MakeNamed(const std::string& id, const std::string& rotations) {
  static const char* const kOrders[] = {"first", "second", "third"};
  std::string text = "<post_settings id='" + id +
                     "' detection_mode='autodetect_semiautomatic' machine_type='mill'>" + kTranslations;
  for (size_t i = 0; i < rotations.size(); ++i) {
    text += "<axis id='" + rotations.substr(i, 1) + "' type='rotation' order='" + kOrders[i] + "'" +
            (i == 2 ? " value='30'/>" : "/>");
  }
  return text + "<use tool_name='tool' workpiece_name='part'/></post_settings>";
}

TEST(krPostDefinitionInput, DefinitionsSayHowTheMachineIsFound) {
  const std::string manual =
      "<post_settings id='manual' detection_mode='manual_mode' machine_type='turn'>" + kTranslations +
      "<axis id='Q' type='rotation' order='first' pos='table' x='0' y='0' z='1' minvalue='-1' "
      "maxvalue='1' rzx='1' rzy='2' rzz='3'/><transform id='tool' "
      "initialvalue='1,0,0,5,0,0,1,6,0,-1,0,7,0,0,0,1'/><dynamic_direction x='1' y='0' z='0'/>"
      "<use tool_name='tool' workpiece_name='part'/></post_settings>";
  const TestMachine machine = MakeMachine(
      "X(Y(A(C(part)))) Z(tool)",
      MakeNamed("named", "A") + manual + "<post_settings id='auto' detection_mode='autodetect_full'/>");
  // The id chooses the current definition, while readAll keeps the other two in the list.
  const krPostDefinitionInput input(*machine, {.id = L"manual", .readAll = true});
  ASSERT_EQ(input.GetDefinitions().size(), 3);
  // These must be references, because GetCurrent is compared with the address of an entry in the
  // list.
  const auto &named = input.GetDefinitions()[0], &byHand = input.GetDefinitions()[1],
             &automatic = input.GetDefinitions()[2];
  EXPECT_EQ(input.GetCurrent(), &byHand);
  EXPECT_EQ(named.detectionKind, Kinds::SemiAutomatic);
  // The names begin with X, Y and Z, so place 3 is the first rotation.
  EXPECT_EQ(named.axisNames[3], misc::krstring(L"A"));
  // Here the tree decides: X and Y carry the part, whatever position the file gives for X.
  EXPECT_TRUE(named.isOnTable[0] && named.isOnTable[1] && !named.isOnTable[2]);
  // Of the two rotations under the part's chain, the one next to the part comes first.
  EXPECT_EQ(automatic.axisNames[3], misc::krstring(L"C"));
  EXPECT_EQ(automatic.toolName, misc::krstring(L"tool"));

  // A manual definition is taken as it stands: the tree has no Q, and X stays in the head as the
  // file says.
  EXPECT_EQ(byHand.axisNames[3], misc::krstring(L"Q"));
  EXPECT_TRUE(!byHand.isOnTable[0] && byHand.isOnTable[1]);
  EXPECT_EQ(byHand.machine->GetMachineTurningType(), post::krMachDef::MachineTurningType::ThreeAndOne);
  EXPECT_EQ(byHand.machine->GetRotationAxes()[0].point, Point(1, 2, 3));
  // The third column of the tool's transform, which is where the matrix takes the z axis.
  EXPECT_EQ(byHand.machine->GetSpindleDir(), Point(0, 1, 0));
  EXPECT_EQ(byHand.machine->GetMachineName(), misc::krstring(L"m"));
  EXPECT_EQ(*byHand.machine->GetArrowDirectionPtr(), Point(1, 0, 0));
}

TEST(krPostDefinitionInput, KinematicsAloneHaveNoDynamics) {
  const TestMachine machine = MakeTestMachine("X(Y(part)) Z(tool)");
  krGenericPostDef definition;
  // The feed rate of 1 is unlike the 5000 expected without a definition, so the result tells which
  // source was used.
  definition.dynamics = post::krMachDynamics(measures::krUnitsFactory::Metric, 1, 2, 3);
  machine->SetPostDefinitions({definition});
  for (const bool interpretOnly : {false, true}) {
    const krPostDefinitionInput input(*machine, {.interpretOnly = interpretOnly});
    EXPECT_EQ(input.GetCurrent()->dynamics.feedRate, interpretOnly ? 5000 : 1);
  }
}

// It points along z unless the tool's fixed transforms turn it, as angle heads do.
TEST(krPostDefinitionInput, MachinesWithoutDefinitionsHaveASpindle) {
  for (const bool interpretOnly : {false, true}) {
    const TestMachine machine = MakeTestMachine("X(Y(part)) Z(T(tool))");
    const krPostDefinitionInput plain(*machine, {.interpretOnly = interpretOnly});
    ASSERT_TRUE(plain.GetCurrent()->spindles.contains(L"tool"));
    EXPECT_EQ(plain.GetCurrent()->spindles.at(L"tool").direction, Point(0, 0, 1));

    // A quarter turn around y takes the direction (0, 0, 1) to (1, 0, 0).
    rigkit::krRigkitMachDef::Matrix turn;
    turn.SetRotationAroundAxis({0, 1, 0}, {}, 90);
    machine->GetObject(L"T").DynamicCast<rigkit::mkdCoordinateTransform>()->SetBaseMatrix(turn);
    // The transform has changed since the first input was made, so a second one is needed to see
    // it.
    const krPostDefinitionInput turned(*machine, {.interpretOnly = interpretOnly});
    EXPECT_LT(Distance(turned.GetCurrent()->machine->GetSpindleDir(), Point(1, 0, 0)), 1e-6);
  }
}

TEST(krPostDefinitionInput, TellsWhatIsWrong) {
  const std::string untyped = "<post_settings id='a' detection_mode='autodetect_semiautomatic'/>";
  // Code 0 stands for no exception. An unknown id is refused with and without other definitions.
  // Two definitions of the same id are refused only when all are read. The x between Z and the
  // tool is an additional axis for which nothing gives a value.
  const struct {
    const char* tree;
    std::string definitions;
    Options options;
    unsigned int code;
  } cases[] = {
      {"X(Y(part)) Z(tool)", "", {}, 0},
      {"X(Y(part)) Z(tool)", "", {.id = L"a"}, 5071},
      {"X(Y(part)) Z(tool)", MakeNamed("b", ""), {.id = L"a"}, 5071},
      {"X(Y(part)) Z(tool)", MakeNamed("b", "") + MakeNamed("b", ""), {.readAll = true}, 5112},
      {"X(Y(part)) Z(tool)", MakeNamed("b", "") + MakeNamed("b", ""), {}, 0},
      {"X(Y(part)) Z(x(tool))", "", {}, 5120},
      {"X(Y(part)) Z(tool)", untyped, {}, 5116},
  };
  for (const auto& [tree, definitions, options, code] : cases) {
    // Made outside the checked call, so that the code can only come from krPostDefinitionInput and
    // not from reading the file.
    const TestMachine machine = MakeMachine(tree, definitions);
    EXPECT_EQ(misc::GetExceptionCode([&] { krPostDefinitionInput(*machine, options); }), code)
        << tree << definitions;
  }
}

TEST(krPostDefinitionInput, AdditionalAxesMoveTheToolOfAChainSaw) {
  std::string definition = MakeNamed("a", "ABC");
  // The first "mill" in the text is the machine type; neither the id nor the detection mode
  // contains it.
  definition.replace(definition.find("mill"), 4, "contour");
  const TestMachine machine = MakeMachine("part X(Y(Z(A(B(C(x(tool)))))))", definition);
  const krPostDefinitionInput input(*machine, {.additionalAxes = {{L"", {{L"x", 7}}}}});
  const post::krMachDef& saw = *input.GetDefinitions()[0].machine;
  // For a contour machine the third rotation still counts as an axis, although MakeNamed gives it
  // a value.
  EXPECT_EQ(saw.GetNumberOfAxes(), post::krMachDef::NumbersOfAxes::SixContour);
  ASSERT_TRUE(saw.GetHolderTransform(false));
  // Column 3 is the translation, so x standing at 7 moves the tool by 7 along x.
  EXPECT_EQ(saw.GetHolderTransform(false)->GetColumn(3), Point(7, 0, 0));
}

// Whatever place the fixed rotation has among those of the head. An additional axis carries the tool.
TEST(krPostDefinitionInput, AFixedThirdRotationGoesIntoTheOthers) {
  // C is the fixed one in each case. It lies next to the tool, between the others or outside them.
  for (const std::string order : {"ABC", "ACB", "CAB"}) {
    // The points lie off the origin and B is askew, so a wrong order of rotations or a lost offset
    // changes the result. The direction of B has length 1, as 0.36 + 0.64 = 1.
    const std::map<char, TestAxis> axes = {
        {'A', {{1, 0, 0}, {1, 2, 3}}}, {'B', {{0, 0.6, 0.8}, {4, 5, 6}}}, {'C', {{0, 1, 0}, {7, 8, 9}}}};
    const std::string tree =
        std::string("part X(Y(Z(") + order[0] + "(" + order[1] + "(" + order[2] + "(x(tool)))))))";
    const TestMachine machine = MakeMachine(tree, MakeNamed("a", "ABC"), axes);
    // Has to be a copy, since the input lives only to the end of the statement.
    const post::krPostDefinition definition =
        krPostDefinitionInput(*machine, {.checkSixAxes = true, .additionalAxes = {{L"", {{L"x", 7}}}}})
            .GetDefinitions()[0];
    // X, Y, Z, A and B remain; C has moved to fixedAxis with its 30 degrees.
    ASSERT_EQ(definition.axisNames.size(), 5);
    EXPECT_EQ(definition.fixedAxis->second, 30);
    auto rotations = definition.machine->GetRotationAxes();
    rotations[0].point += rotations[1].point;  // in a head it is measured from the other

    // With A at 10 and B at 20 degrees.
    Matrix whole, folded, turn;
    // Whole multiplies all three rotations of the tree, folded only the two of the result. Both go
    // from the outermost axis inwards.
    for (const char name : order) {
      const TestAxis& axis = axes.at(name);
      turn.SetRotationAroundAxis(axis.direction, axis.point, name == 'A' ? 10 : name == 'B' ? 20 : 30);
      whole = whole * turn;
      // C has no counterpart in the result: its turn must already be contained in the directions
      // and points there.
      if (name == 'C') continue;
      // The result lists its rotations as the definition does, A before B, even where the tree has
      // them otherwise.
      const post::krMachDef::RotationAxis& rotation = rotations[name == 'A' ? 0 : 1];
      turn.SetRotationAroundAxis(rotation.direction, rotation.point, name == 'A' ? 10 : 20);
      folded = folded * turn;
    }
    // The z axis turned by A, B and C must end where the result's spindle direction ends when
    // turned by A and B alone.
    EXPECT_LT(Distance(Point(0, 0, 1).Transform(whole, true),
                       Point(definition.machine->GetSpindleDir()).Transform(folded, true)),
              1e-6)
        << order;
    ASSERT_TRUE(definition.machine->GetHolderTransform(false));
    // The same for the place of the tool, which x holds at 7 before the rotations.
    const Point tool = definition.machine->GetHolderTransform(false)->GetColumn(3);
    EXPECT_LT(Distance(Point(7, 0, 0).Transform(whole), Point(tool).Transform(folded)), 1e-5) << order;
  }
}

}  // namespace
