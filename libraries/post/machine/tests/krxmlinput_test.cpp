/*
 * Builds small machines from a line of text and has krXMLInput::Interpret turn them into a post
 * machine with named axes. MakeTestMachine writes the tree as XML and reads it back, the options
 * say which axes are wanted, and the result is held against tables of names, types and error
 * codes. The last test needs no table: it multiplies the motions along a random chain and expects
 * the interpreted machine to give the same matrix.
 */
#include "post/machine/krxmlinput.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "misc/tests/getexception.h"
#include "post/machine/tests/testmachine.h"
#include "rigkitmachdef/mkdaxis.h"

namespace {

using post::krMachDef;
using Point = krMachDef::Point;
using Matrix = krMachDef::Matrix;

// An empty string gives no names, which leaves it to Interpret to find the axes.
std::vector<misc::krstring> ToNames(const std::string& letters) {
  std::vector<misc::krstring> names;
  for (const char letter : letters) names.push_back(std::string(1, letter));
  return names;
}

std::string ToLetters(const std::vector<misc::krstring>& names) {
  std::string letters;
  for (const misc::krstring& name : names) letters += misc::ToNarrowString(name);
  return letters;
}

TEST(krXMLInput, FindsTheAxesFromTheWorkpieceToTheTool) {
  // The axes column has the three translations first, then the rotations from the workpiece to the
  // tool: A(C(part)) gives C before A, C(A(tool)) also gives C before A. Rows that differ just in
  // whether the tool or the part is written first must agree.
  const struct {
    // Names that are given settle the order, so XYZBA stays although the tree alone would give A
    // before B.
    const char *tree, *given, *axes;
    const char* reversed = "";  // those that move the workpiece
    // With five axes the rows expect 3 if both rotations carry the part, 1 if both carry the tool
    // and 2 if there is one on either side. With four, 1 is the part's side and 0 the tool's.
    int type = 0;               // of five axes, or the position of the fourth
  } cases[] = {
      {"X(Y(part)) Z(tool)", "", "XYZ", "XY"},
      {"X(Y(C(part))) Z(tool)", "", "XYZC", "XY", 1},
      {"part X(Y(Z(B(tool))))", "", "XYZB", "", 0},
      {"X(Y(A(C(part)))) Z(tool)", "", "XYZCA", "XY", 3},
      {"Z(tool) X(Y(A(C(part))))", "", "XYZCA", "XY", 3},
      {"part X(Y(Z(C(A(tool)))))", "", "XYZCA", "", 1},
      {"X(Y(Z(C(A(tool))))) part", "", "XYZCA", "", 1},
      {"C(part) X(Y(Z(B(tool))))", "", "XYZCB", "", 2},
      {"X(Y(Z(B(tool)))) C(part)", "", "XYZCB", "", 2},
      {"part X(Y(Z(A(B(tool)))))", "XYZBA", "XYZBA", "", 1},
      {"A(B(part)) b(X(Y(Z(tool)))) z()", "", "XYZBAb"},
      {"X(Y(part)) Z(tool) z() C()", "", "XYZ", "XY"},
      {"X(Y(C(part))) Z(tool)", "YXZ", "YXZ", "XY", 1},
      {"X(Y(A(C(part)))) Z(B(tool))", "", "XYZCAB", "XY"},
      {"Z(B(tool)) X(Y(A(C(part))))", "", "XYZCAB", "XY"},
      {"X(C(part)) Y(Z(A(B(tool))))", "", "XYZCAB", "X"},
      {"Y(Z(A(B(tool)))) X(C(part))", "", "XYZCAB", "X"},
  };
  for (const auto& [tree, given, axes, reversed, type] : cases) {
    krXMLInputOptions options;
    options.axisNames = ToNames(given);
    krXMLInput input;
    const auto read = [&] { input = krXMLInput::Interpret(*MakeTestMachine(tree), options); };
    // Ends the test on an exception, because input.machine is dereferenced below.
    ASSERT_EQ(misc::GetExceptionCode(read), 0) << tree;
    EXPECT_EQ(ToLetters(input.axisNames), axes) << tree;
    std::string found;
    for (size_t i = 0; i < 3; ++i) {
      if (input.isReversed[i]) found += ToLetters({input.axisNames[i]});
    }
    // The names follow the order of the axes, so the row given as YXZ collects "YX", while the
    // table has "XY".
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, reversed) << tree;
    EXPECT_EQ(input.machine->GetRotationAxes().size(), input.axisNames.size() - 3) << tree;
    if (const auto* five = dynamic_cast<const post::kr5axMachDef*>(input.machine.Get())) {
      EXPECT_EQ(five->GetFiveAxisType(), type) << tree;
    } else if (const auto* four = dynamic_cast<const post::kr4axMachDef*>(input.machine.Get())) {
      EXPECT_EQ(four->GetFourAxisPosition(), type) << tree;
    }
  }
}

TEST(krXMLInput, RefusesOtherMachines) {
  // The codes tell the causes apart: W is not in the tree and Z is already one of the main axes,
  // and both are refused as additional axes with 5137.
  const struct {
    const char *tree, *given, *additional;
    unsigned int code;
  } cases[] = {
      {"X(part) Z(tool)", "", "", 5037},
      {"X(Y(part)) Z(x(tool))", "", "", 5038},
      {"X(Y(A(B(part)))) Z(C(a(tool)))", "", "", 5040},
      {"part X(Y(Z(A(C(tool)))))", "", "", 5045},
      {"X(Y(part)) Z(tool)", "XYV", "", 5037},
      {"X(Y(part)) Z(tool)", "XYZC", "", 5003},
      {"X(Y(part)) Z(tool)", "XYZ", "W", 5137},
      {"X(Y(part)) Z(tool)", "XYZ", "Z", 5137},
  };
  for (const auto& [tree, given, additional, code] : cases) {
    krXMLInputOptions options;
    options.axisNames = ToNames(given);
    for (const misc::krstring& name : ToNames(additional)) options.additionalAxes.emplace_back(name, 0);
    // Built outside the lambda, so that an error in reading the XML is not taken for one of
    // Interpret.
    const TestMachine machine = MakeTestMachine(tree);
    EXPECT_EQ(misc::GetExceptionCode([&] { krXMLInput::Interpret(*machine, options); }), code) << tree;
  }
}

TEST(krXMLInput, SaysWhatTranslationsLack) {
  // The three cases share the code 5037, so the message has to say which one it is. Without a
  // third translation it quotes the names of those found.
  for (const auto& [tree, cause] : {std::pair("X(Y(part)) Z()", L"tool is missing"),
                                    {"X(Y()) Z(tool)", L"workpiece is missing"},
                                    {"X(part) Z(tool)", L"\"X\", \"Z\""}}) {
    const misc::krException exception =
        misc::GetException([&] { krXMLInput::Interpret(*MakeTestMachine(tree), {}); });
    EXPECT_EQ(exception.GetErrorCode(), 5037) << tree;
    EXPECT_NE(exception.GetMessageWithHistory().Wide().find(cause), std::wstring::npos) << tree;
  }
}

TEST(krXMLInput, AxesThatStandElsewhereDontMatter) {
  // Z stands at 15: what it carries is moved, but its transforms are none.
  const TestMachine machine = MakeTestMachine("part Z(X(Y(B(tool))))", {{'Z', {{0, 0, 1}, {}, 10, 20}}});
  // The transform is added after reading, below an axis that is already displaced by Z.
  const auto mount = misc::MakeAutoPointer<rigkit::mkdCoordinateTransform>(L"mount", machine->GetUnits());
  machine->AddObject(mount, machine->GetObject(L"B"));
  // 15 is the middle of the limits 10 and 20 given for Z, and shows up as the z part of the tool's
  // position.
  EXPECT_EQ(machine->GetObject(L"tool")->GetCoordinateSystem()(2, 3), 15);
  EXPECT_EQ(ToLetters(krXMLInput::Interpret(*machine, {}).axisNames), "XYZB");
  // Another position of Z must not change which axes are found.
  machine->GetObject(L"Z").DynamicCast<rigkit::mkdAxis>()->SetValue(12);
  EXPECT_EQ(ToLetters(krXMLInput::Interpret(*machine, {}).axisNames), "XYZB");
}

// How the machine moves what hangs on the axis.
Matrix Move(const Point& direction, const Point& point, bool isRotation, double value) {
  Matrix matrix;
  if (isRotation) {
    // A rotation needs a unit vector, but the length of a translation's direction counts: (0, 0,
    // 2) with the value 3 moves by 6.
    matrix.SetRotationAroundAxis(direction.Normalized(), point, value);
  } else {
    matrix.SetTranslation(direction * value);
  }
  return matrix;
}

// Fixed transforms lie anywhere behind the post-processor's axes. The post definition may replace them.
TEST(krXMLInput, AdditionalAxesMoveWhatTheyCarry) {
  // The fixed seed makes a failing round come again in the next run.
  std::mt19937 random(3);
  std::uniform_real_distribution<double> number(-10, 10);
  const auto point = [&] { return Point(number(random), number(random), number(random)); };
  for (int round = 0; round < 100; ++round) {
    std::string chain = "XYZABxbc";  // the last three are additional
    std::shuffle(chain.begin(), chain.end(), random);
    for (const char transform : {'S', 'T'}) {
      // S and T go anywhere after the last main axis. In "xXYZABbc" that is B at 5, so first is 6
      // and the remainder of 3 gives the places 6 to 8, the last being the end.
      const size_t first = chain.find_last_of("XYZAB") + 1;
      chain.insert(first + random() % (chain.size() - first + 1), 1, transform);
    }
    std::map<char, TestAxis> axes;
    std::map<char, double> values;
    std::string tree;
    for (const char name : chain) {
      axes[name] = {point().Normalized(), point()};
      values[name] = number(random);
      tree += std::string(1, name) + "(";
    }
    // The chain has eight axes and two transforms, hence ten brackets. The part hangs on nothing,
    // so the whole chain carries the tool.
    const TestMachine machine = MakeTestMachine("part " + tree + "tool" + std::string(10, ')'), axes);
    std::map<char, Matrix> transforms;
    for (const char name : {'S', 'T'}) {
      rigkit::krRigkitMachDef::Matrix matrix;
      matrix.SetRotationAroundAxis(cadcam::krTPoint3d<float>(point().Normalized()),
                                   cadcam::krTPoint3d<float>(point()), 40);
      machine->GetObject(std::string(1, name))
          .DynamicCast<rigkit::mkdCoordinateTransform>()
          ->SetBaseMatrix(matrix);
      // Takes over the very values given to the machine, so that both sides start from the same
      // matrix.
      std::copy(std::begin(matrix.values), std::end(matrix.values), transforms[name].values);
    }
    krXMLInputOptions options;
    options.axisNames = ToNames("XYZAB");
    for (const char name : {'x', 'b', 'c'}) {
      // The additional axes stand still at these values, so their motion has to end up in the main
      // axes and the holder transform.
      options.additionalAxes.emplace_back(std::string(1, name), values[name]);
    }
    const bool isGiven = round % 2 == 0;
    // In even rounds this transform takes the place of S and T; in odd rounds those two count
    // themselves.
    if (isGiven) options.transforms[L"tool"].SetRotationAroundAxis(point().Normalized(), point(), 30);
    options.validations = false;
    const krXMLInput input = krXMLInput::Interpret(*machine, options);

    // The first is the product along the tree, the second the same product made from what
    // Interpret returned.
    Matrix expected, folded;
    const Point translations[] = {input.machine->GetTranslationX(), input.machine->GetTranslationY(),
                                  input.machine->GetTranslationZ()};
    auto rotations = input.machine->GetRotationAxes();
    rotations[0].point += rotations[1].point;  // in a head it is measured from the other
    for (const char name : chain) {
      if (transforms.contains(name)) {
        if (!isGiven) expected = expected * transforms[name];
        continue;
      }
      const bool isRotation = IsRotation(name);
      expected = expected * Move(axes[name].direction, axes[name].point, isRotation, values[name]);
      // For x, b and c the result is npos, which passes neither check below: they count in
      // expected but not in folded. A is 3 and B is 4, which makes them rotations 0 and 1 in the
      // order of axisNames, wherever they stand in the chain.
      const size_t index = std::string_view("XYZAB").find(name);
      if (index < 3) folded = folded * Move(translations[index], {}, false, values[name]);
      if (index == 3 || index == 4) {
        folded =
            folded * Move(rotations[index - 3].direction, rotations[index - 3].point, true, values[name]);
      }
    }
    // Follows the whole chain, also the additional axes behind the last main axis.
    if (isGiven) expected = expected * options.transforms[L"tool"];
    // The holder transform comes last and has to make up for whatever the five main axes leave
    // out.
    folded = folded * *input.machine->GetHolderTransform(false);
    for (int i = 0; i < 16; ++i) EXPECT_NEAR(folded.values[i], expected.values[i], 1e-3) << chain;
    EXPECT_FALSE(input.machine->GetWorkpieceTransform(false));
  }
}

}  // namespace
