/*
 * Checks STL reading and writing from outside: text, bytes or meshes are built in memory, passed
 * through a scratch folder or a stream, and the outcome is compared as triangle counts,
 * coordinates, bytes or error codes. ReadText turns text into a mesh and CodeOf turns an exception
 * into its code. kFacet and Binary supply a facet as text and as bytes, which the tests then bend:
 * cut off, miscounted or given odd numbers.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <iomanip>
#include <sstream>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/streams/krstdstream.h"
#include "misc/tests/scratchfolder.h"
#include "platform/os/messagebox.h"

namespace {

using namespace cadcam;
using Mesh = krTMesh<double>;
using Point = krTPoint3d<double>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

Mesh ReadText(const std::string& text, bool merge = false) {
  const ScratchFolder folder;
  folder.Store("a.stl", text);
  Mesh mesh(kMetric);
  krSTLReader::ReadFile(folder.Path("a.stl"), mesh, {.mergePoints = merge});
  return mesh;
}

// Returns 0xFFFFFFFF when nothing is thrown, because 0 is a real code here: syntax errors and
// files that can't be opened have it. Exceptions other than krException pass through.
unsigned int CodeOf(const std::function<void()>& action, std::wstring* text = nullptr) {
  try {
    action();
  } catch (const misc::krException& exception) {
    if (text) *text = exception.GetMessage().Wide();
    return exception.GetErrorCode();
  }
  return 0xFFFFFFFF;
}

// Seven lines, 105 characters. Tests change it by searching: "1e0" occurs once, as x of the second
// corner, and the first "0 0 0" is the first corner because the normal reads 0 0 2.
const std::string kFacet =
    " facet normal 0 0 2\n  outer loop\n   vertex 0 0 0\n   vertex 1e0 0 0\n   vertex 0 +.5 0\n  endloop\n "
    "endfacet\n";

TEST(krSTL, FilesKeepShapeAndConnections) {
  const ScratchFolder folder;
  const Mesh torus = test::MakeTorus(60, 40);
  const double volume = test::Measure(torus).volume;
  for (const bool binary : {true, false}) {
    SCOPED_TRACE(binary ? "binary" : "ASCII");
    krSTLWriter::WriteFile(folder.Path("torus.stl"), torus, {.binary = binary});
    Mesh read(kMetric);
    krSTLReader::ReadFile(folder.Path("torus.stl"), read);
    krTMesh<float> single(kMetric);
    krSTLReader::ReadFile(folder.Path("torus.stl"), single);
    // STL repeats shared corners in their facets, so equal point counts show that the reader
    // joined them again.
    EXPECT_EQ(read.GetPoints().size(), torus.GetPoints().size());
    EXPECT_EQ(read.GetNumberOfTriangles(), torus.GetNumberOfTriangles());
    EXPECT_TRUE(test::Measure(read).closed);
    EXPECT_TRUE(test::Measure(single).closed);
    EXPECT_NEAR(test::Measure(read).volume, volume, 1e-5 * volume);
    EXPECT_NEAR(test::Measure(single).volume, volume, 1e-5 * volume);
  }
}

// More text than one segment holds, cut into pieces for all threads.
TEST(krSTL, LargeTextsAreReadInOrder) {
  // 300000 facets of at least 105 characters exceed 31 million, against segments of 8 MiB, so
  // borders of segments fall among the facets.
  std::string text = "solid a\n";
  constexpr int kFacets = 300000;
  for (int i = 0; i < kFacets; ++i) {
    // After 100000 facets a second solid begins, with a comment, capitals and a colour that runs
    // into "facet". substr(6) then drops the " facet" of kFacet, which the inserted text has
    // already supplied.
    if (i == kFacets / 3) text += "endsolid\n# between\nSOLID b\n color 0.1 0.2 0.3facet\n";
    std::string facet = kFacet;
    facet.replace(facet.find("1e0"), 3, std::to_string(i + 1));
    text += i == kFacets / 3 ? facet.substr(6) : facet;
  }
  const Mesh mesh = ReadText(text + "endsolid\n");
  ASSERT_EQ(mesh.GetNumberOfTriangles(), kFacets);
  // The x of the second corner numbers the facets, so a lost or swapped piece shows at its first
  // facet.
  for (int i = 0; i < kFacets; ++i) ASSERT_EQ(mesh.GetTrianglePoint(i, 1).x, i + 1);
}

TEST(krSTL, AcceptsAndRefusesTexts) {
  // Below zero, as 0 facets is a valid result for an empty solid.
  constexpr int kRefused = -1;
  // The zero byte needs a string built with its length, as a plain literal would end there. For
  // -nan and -inf from_chars would succeed, but BeginNumber turns down values that aren't finite,
  // and the machine then refuses the letters.
  const struct {
    const char* name;
    std::string text;
    int facets;
  } cases[] = {
      {"plain", "solid a\n" + kFacet + "endsolid a\n", 1},
      {"name right behind the word", "solida\r\n" + kFacet + kFacet + "end solid\r\n", 2},
      {"comment first", "# c\nsolid\n" + kFacet + "endsolid\n", 1},
      {"cut off after a facet", "solid a\n" + kFacet, 1},
      {"empty solid", "solid a\nendsolid a\n", 0},
      {"comments only", "# solid\n", 0},
      {"bytes after a zero", "solid a\nendsolid a\n" + std::string("\0?", 2), 0},
      {"mark at the end", "solid a\n" + kFacet + "endsolid a\n\x1a", 1},
      {"header only", "solid a\n", kRefused},
      {"space before", " solid a\n" + kFacet + "endsolid a\n", kRefused},
      {"mixed case", "Solid a\nendsolid a\n", kRefused},
      {"two spaces in outer loop", "solid a\n facet normal 0 0 1\n outer  loop\n", kRefused},
      {"text after endloop",
       "solid\nfacet normal 0 0 1 outer loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nendloop x", kRefused},
      {"no number", "solid\nfacet normal 0 0 1 outer loop\nvertex -nan 0 0\n", kRefused},
      {"an infinite number", "solid\nfacet normal 0 0 1 outer loop\nvertex -inf 0 0\n", kRefused},
      {"four vertices",
       "solid\nfacet normal 0 0 1 outer loop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nvertex 0 1 "
       "0\nendloop\n",
       kRefused},
  };
  for (const auto& [name, text, facets] : cases) {
    SCOPED_TRACE(name);
    if (facets == kRefused) {
      EXPECT_THROW(ReadText(text), misc::krException);
    } else {
      EXPECT_EQ(ReadText(text).GetNumberOfTriangles(), facets);
    }
  }
}

// What is missing of a part would be milled away.
TEST(krSTL, WarnsOfTextsThatWereCutOff) {
  const std::string solid = "solid a\n" + kFacet;
  // A missing last line end is no loss, since IsComplete feeds one. The facet cut at 40 characters
  // has lines of 20 and 13 and then 7 more characters, so it ends in "vert".
  const struct {
    const char* name;
    std::string text;
    bool isWhole;
  } cases[] = {
      {"whole", solid + "endsolid a\n", true},
      {"without the last line end", solid + "endsolid", true},
      {"without a line end behind the name", solid + "endsolid a", true},
      {"after a facet", solid, false},
      {"in a facet", solid + kFacet.substr(0, 40), false},
      {"in the last word", solid + "endsol", false},
      {"in a second solid", solid + "endsolid a\n" + solid, false},
      {"the rest was never written", solid + std::string(100, '\0'), false},
  };
  for (const auto& [name, text, isWhole] : cases) {
    std::vector<std::wstring> warnings;
    // The handler holds a reference to warnings, so it is removed below before that vector goes
    // away.
    os::SetMessageBoxHandler([&](const std::wstring& warning, const std::wstring&, uint32_t) {
      warnings.push_back(warning);
      return 1;
    });
    EXPECT_GT(ReadText(text).GetNumberOfTriangles(), 0) << name;
    os::SetMessageBoxHandler({});
    const std::vector<std::wstring> expected(isWhole ? 0 : 1, L"a.stl was cut off: triangles may be missing");
    EXPECT_EQ(warnings, expected) << name;
  }
}

TEST(krSTL, NumbersAreReadLikeTheLanguageDoes) {
  // Where from_chars doesn't take the whole run, ParseNumber falls back: 1.2.3 yields its leading
  // 1.2, and --4 yields 0. Character 26 is dropped from between digits. Those literals are split
  // because \x1a2 would be one hexadecimal escape.
  const std::pair<const char*, double> cases[] = {{"1.2.3", 1.2},
                                                  {"--4", 0},
                                                  {"e", 0},
                                                  {"1.5e+2", 150},
                                                  {"+.5", 0.5},
                                                  {"1e-400", 0},
                                                  {"1\x1a"
                                                   "2",
                                                   12},
                                                  {"-5e\x1a"
                                                   "1",
                                                   -50}};
  for (const auto& [number, value] : cases) {
    SCOPED_TRACE(number);
    std::string facet = kFacet;
    facet.replace(facet.find("0 0 0"), 1, number);
    EXPECT_EQ(ReadText("solid\n" + facet + "endsolid\n").GetTrianglePoint(0, 0).x, value);
  }
  // Too large is not treated like too small: 1e-400 becomes 0 above, while 1e999 raises 3514.
  EXPECT_EQ(CodeOf([] {
              ReadText(
                  "solid\n facet normal 0 0 1\nouter loop\nvertex 1e999 0 0\nvertex 0 0 0\n"
                  "vertex 0 1 0\nendloop\nendfacet\nendsolid\n");
            }),
            3514u);
}

TEST(krSTL, SyntaxErrorsNameTheirPlace) {
  std::wstring text;
  EXPECT_EQ(CodeOf([] { ReadText("solid a\n" + kFacet + "endsolid\nsolid b\n  fazet\n"); }, &text), 0u);
  // Lines count from 0, and ten come before this one: solid a, seven of kFacet, endsolid and solid
  // b. The second number is how many characters were read, the wrong one included: "  faz" gives
  // 5.
  EXPECT_EQ(text, L"\tUnexpected symbol at: 10:5\n Previous line: 'solid b'\n Current line: \"  faz\"\n");
  EXPECT_EQ(CodeOf([] { ReadText("\nsolid a\n"); }, &text), 0u);
  EXPECT_EQ(text, L"\tUnexpected symbol at: 1:0\n Previous line: ''\n Current line: \"\"\n");
}

// Count and facets are separate so that they can contradict each other. The result has 84 + 50 *
// facets bytes. A header of more than 80 characters would make the padding length wrap around.
std::string Binary(const std::string& header, uint32_t count, size_t facets) {
  std::string file = header + std::string(80 - header.size(), ' ');
  file.append(reinterpret_cast<const char*>(&count), 4);
  const float facet[12] = {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 1e-40f};
  for (size_t i = 0; i < facets; ++i) {
    file.append(reinterpret_cast<const char*>(facet), 48);
    file.append(2, '\0');
  }
  return file;
}

TEST(krSTL, TellsBinaryFromText) {
  const ScratchFolder folder;
  std::string upper = "SOLID A\n" + kFacet + kFacet + "ENDSOLID A\n";
  for (char& c : upper) c = static_cast<char>(std::toupper(c));
  // The word solid in a header doesn't decide the matter. A count of 13 over 12 facets is refused,
  // and so are 83 bytes, one short of header and count.
  const struct {
    const char* name;
    std::string bytes;
    int binary;  // 2: refused
  } cases[] = {
      {"header begins with solid", Binary("solid", 12, 12), 1},
      {"one facet, solid in the header", Binary("solid", 1, 1), 1},
      {"wrong count", Binary("solid", 13, 12), 2},
      {"upper case text", upper, 0},
      {"long name", "solid " + std::string(300, 'x') + "\n" + kFacet + "endsolid\n", 0},
      {"short text", "solid\nendsolid\n", 0},
      {"short something", std::string(83, 'x'), 2},
  };
  for (const auto& [name, bytes, binary] : cases) {
    SCOPED_TRACE(name);
    folder.Store("a.stl", bytes);
    if (binary == 2) {
      EXPECT_EQ(CodeOf([&] { krSTLReader::IsBinaryFile(folder.Path("a.stl"), true); }), 3501u);
    } else {
      EXPECT_EQ(krSTLReader::IsBinaryFile(folder.Path("a.stl"), true), binary == 1);
    }
  }
}

TEST(krSTL, ReadsEmbeddedFilesWithCare) {
  const auto read = [](const std::string& bytes, bool strict = false) {
    krTMesh<float> mesh(kMetric);
    misc::krStdMemoryInputStream memory(bytes.data(), bytes.size());
    misc::krStdInputStream stream(memory);
    strict ? krSTLReader::ReadBinaryStreamStrict(stream, mesh) : krSTLReader::ReadBinaryStream(stream, mesh);
    return mesh;
  };
  const krTMesh<float> mesh = read(Binary("", 2, 2));
  ASSERT_EQ(mesh.GetNumberOfTriangles(), 2);
  // The stored normal is zero, so the expected one follows from the corners: (1, 0, 0) x (0, 1, 0)
  // = (0, 0, 1). The third corner's z of 1e-40 has to be read as 0.
  EXPECT_EQ(mesh.GetTriangles()[0].normal, krTPoint3d<float>(0, 0, 1));
  EXPECT_EQ(mesh.GetTrianglePoint(0, 2).z, 0);
  std::string withoutNumbers = Binary("", 1, 1);
  // Bytes 84 to 95 are the normal of the first facet; with all bits set its floats are NaN, and
  // the normal is again expected from the corners.
  withoutNumbers.replace(84, 12, 12, '\xff');
  EXPECT_EQ(read(withoutNumbers).GetTriangles()[0].normal, krTPoint3d<float>(0, 0, 1));
  EXPECT_EQ(CodeOf([&] { read(Binary("", 0xFFFFFFFF, 2)); }), 2148u);
  // One facet is counted and two are there: strict reading refuses the 50 bytes left over.
  EXPECT_EQ(CodeOf([&] { read(Binary("", 1, 2), true); }), 3501u);
  EXPECT_NO_THROW(read(Binary("", 2, 2), true));
}

TEST(krSTL, WrittenOverAFileItsColourStays) {
  const ScratchFolder folder;
  krSTLHeaderData header{.hasColor = true, .color = {1, 2, 3, 4}, .hasMaterial = true};
  header.material.fill(7);
  const krTMesh<float> single(kMetric);
  // An empty mesh gives a file of 84 bytes, just enough for ChooseHeader to keep its header.
  krSTLWriter::WriteBinaryFileFloat(folder.Path("a.stl"), single, header);
  Mesh mesh({{0, 0, 0}, {1e39, 0, 0}, {0, 1e-39, 0}}, {{0, 1, 2, {0, 0, 2}}}, kMetric);
  krSTLWriter::WriteFile(folder.Path("a.stl"), mesh);
  const std::string bytes = folder.Stored("a.stl");
  // 80 + 4 + 50 bytes. Of the floats from byte 84 on, 2 is the normal's z, kept at its length of
  // 2; 6 is x of the second corner, limited from 1e39; 10 is y of the third, where 1e-39 became 0.
  ASSERT_EQ(bytes.size(), 134);
  EXPECT_EQ(bytes.substr(0, 20), std::string("COLOR=\1\2\3\4,MATERIAL="));
  float values[12];
  std::memcpy(values, &bytes[84], sizeof values);
  EXPECT_EQ(values[2], 2);
  EXPECT_EQ(values[6], 3e38f);
  EXPECT_EQ(values[10], 0);
  krSTLWriter::WriteFile(folder.Path("a.stl"), mesh, {.keepHeader = false});
  EXPECT_EQ(folder.Stored("a.stl").substr(0, 10), "STL File  ");
  EXPECT_EQ(CodeOf([&] { krSTLWriter::WriteFile(folder.Path("none/a.stl"), mesh); }), 0u);
  for (const bool binary : {true, false}) {
    // /dev/full is a Linux device that fails writes as a full disk does.
    EXPECT_EQ(CodeOf([&] { krSTLWriter::WriteFile(L"/dev/full", mesh, {.binary = binary}); }), 2149u);
  }
}

TEST(krSTL, NumbersLookAsTheStreamHasThem) {
  const Mesh mesh({{1234.567, 0, 0}, {0, 1e300, 0}, {0, 0, 1}}, {{0, 1, 2}}, kMetric);
  std::wostringstream general, fixed, scientific;
  fixed << std::fixed << std::setprecision(2);
  scientific << std::scientific;
  for (std::wostringstream* stream : {&general, &fixed, &scientific}) {
    krSTLWriter::WriteAscii(*stream, mesh, false);
    std::wostringstream expected;
    // With notation and precision copied, the standard stream itself prints what is expected.
    // asFloat is false above, as 1e300 would otherwise stop at 3e38.
    expected.copyfmt(*stream);
    expected << L"vertex " << 1234.567 << L' ' << 0.0 << L' ' << 0.0 << L"\n      vertex " << 0.0 << L' '
             << 1e300;
    EXPECT_NE(stream->str().find(expected.str()), std::wstring::npos) << misc::ToNarrowString(expected.str());
  }
}

TEST(krSTL, TextInsideOtherFiles) {
  const auto read = [](const std::wstring& text) {
    std::wistringstream stream(text);
    Mesh mesh(kMetric);
    krSTLReader::ReadTextStream(stream, mesh);
    return mesh.GetNumberOfTriangles();
  };
  // ReadTextStream is laxer than the file reader: mixed case, joined or split keywords and a
  // fourth vertex pass, and the facet still counts as one triangle.
  const std::wstring facet =
      L"\t Facet Normal 0 0 0\r\nouterloop\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\nvertex 5 5 "
      L"5\nend\tloop\nEND FACET x\n";
  EXPECT_EQ(read(L"(note\nsolid a\n" + facet + L"endsolid\n\nSOLID b\n" + facet + L"endsolid\n"), 2);
  EXPECT_EQ(read(L"solid " + std::wstring(5000, L'x') + L"\n" + facet + L"endsolid\nnonsense\n"), 1);
  const std::pair<const wchar_t*, unsigned int> wrong[] = {
      {L"solid\nsolid\n", 3510},
      {L"solid\nfacet normal 0 0\n", 3502},
      {L"solid\nouter loop\nouter x\n", 3503},
      {L"solid\nvertex 0 0\n", 3504},
      {L"solid\nendloop x\n", 3505},
      {L"solid\nendfacet x\n", 3506},
      {L"solid\nend nothing\n", 3507},
      {L"solid\nfoo\n", 6251},
  };
  for (const auto& [text, code] : wrong)
    EXPECT_EQ(CodeOf([&] { read(text); }), code) << misc::ToNarrowString(text);
  std::wstring message;
  CodeOf([&] { read(L"solid\r\n\tFoo 1\r\n"); }, &message);
  EXPECT_EQ(message, L"foo 1 - Unknown keyword!");

  // Reading must stop behind endsolid so that the caller can go on with the rest. As >> skips
  // white space, the blank line may be taken or left.
  std::wistringstream stream(L"solid\nendsolid\n\nwhat follows");
  Mesh mesh(kMetric);
  krSTLReader::ReadTextStream(stream, mesh);
  std::wstring rest;
  EXPECT_TRUE(stream >> rest);
  EXPECT_EQ(rest, L"what");
}

}  // namespace
