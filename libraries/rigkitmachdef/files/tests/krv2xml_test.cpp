/*
 * Drives the reader and the writer of machine definitions with real files in scratch folders.
 * Simple reader tests wrap a few elements with Document, pass the text to ReadText and look at one
 * object through Get; tests about neighbouring files, links or pipes store those first and read by
 * path. The writer tests save a machine, then check the names that Write returns, the bytes on
 * disk and what a second read makes of them. Describe turns a machine and its files into one text,
 * so that two states can be compared as a whole. Many loops save several times, because a name
 * chosen in the first round has to be found again in the next.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krmills.h"
#include "misc/files/krfilename.h"
#include "misc/tests/fulldisk.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "platform/os/debugoutput.h"
#include "platform/os/tests/warnings.h"
#include "post/machine/krpostxmlreader.h"
#include "rigkitmachdef/files/krv2xmlreader.h"
#include "rigkitmachdef/files/krv2xmlwriter.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/mkdaxis.h"
#include "rigkitmachdef/mkdheldtool.h"
#include "rigkitmachdef/tests/everymachineobject.h"

namespace {

using namespace rigkit;
using misc::krstring;
using os::test::Warnings;
using Machine = misc::krAutoPointer<krRigkitMachDef>;
using Names = krRigkitMachDef::Names;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

std::string Document(const std::string& content, const std::string& version = "1.8") {
  return "<machine_definition><machine_data version=\"" + version + "\" units=\"metric\"/>" + content +
         "</machine_definition>";
}

// The text is stored as a.xml but asked for as a, so the missing extension has to be filled in.
// The folder is a local variable and ends before the caller gets the machine, which therefore
// can't go back to its files.
Machine ReadText(const std::string& text, const krMachineReadOptions& options = {}) {
  const ScratchFolder folder;
  folder.Store("a.xml", text);
  return krV2XMLReader::Read(folder.Path("a"), options);
}

// The codes of the exception and of those that it was raised on, as "70 182"; 0 for texts is left out.
std::string GetCodes(const std::function<void()>& action) {
  // An action that throws nothing gives an empty text, which differs from any list of codes. Other
  // exceptions than krException pass through.
  try {
    action();
  } catch (const misc::krException& exception) {
    // The exception's own code is written even when it is 0; the history alone leaves zeros out.
    // That is why a case can expect "0".
    std::string codes = std::to_string(exception.GetErrorCode());
    for (const auto& [code, text] : exception.GetHistory()) {
      if (code != 0) codes += " " + std::to_string(code);
    }
    return codes;
  }
  return {};
}

// Callers use the result unchecked, so the name, the magazine and T have to fit what the test put
// into the machine.
template <class T = mkdAxis>
misc::krAutoPointer<T> Get(const Machine& machine, const krstring& name, const krstring& magazine = {}) {
  return machine->GetObject(name, magazine).DynamicCast<T>();
}

TEST(krV2XMLReader, AxesGetTheirValues) {
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  // Without an initial value an axis starts at 0 if its limits allow that, otherwise in the
  // middle, as 15 for 10 to 20, or at the finite limit when the other is infinite, as 5 for 5 to
  // inf. The current value follows the initial one if that lies within the limits: 9.5 in 0 to 9
  // stays as the initial value, but the value is 0. Swapped limits such as 20 and 10 admit
  // nothing, so there the value is 0 as well.
  const struct {
    std::string attributes;
    double minimum, maximum, initialValue, value;
    size_t listed = 0;  // values of a list, or 1 for steps
    double step = 0;
  } cases[] = {
      {"", -1000, 1000, 0, 0},
      {"minvalue='-90' maxvalue='90'", -90, 90, 0, 0},
      {"minvalue='10' maxvalue='20'", 10, 20, 15, 15},
      {"minvalue='20' maxvalue='10'", 20, 10, 15, 0},
      {"minvalue='-inf' maxvalue='inf'", -kInfinite, kInfinite, 0, 0},
      {"minvalue='5' maxvalue='inf'", 5, kInfinite, 5, 5},
      {"minvalue='0' maxvalue='9' initial_value='9'", 0, 9, 9, 9},
      {"minvalue='0' maxvalue='9' initial_value='9.5'", 0, 9, 9.5, 0},
      {"valuetype='discrete_stepped' step='0'", -1000, 1000, 0, 0, 1, 1},
      {"valuetype='discrete_list' values='1,,\"2\"'", -1000, 1000, 0, 0, 2},
      {"valuetype='0,90,180,270'", -1000, 1000, 0, 0, 4},
      {"valuetype='discrete_list'", -1000, 1000, 0, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.attributes);
    const auto axis =
        Get(ReadText(Document("<axis id='X' x='0' y='0' z='2' " + test.attributes + "/>")), L"X");
    // The element gives a direction of length 2; the axis has to hold it with length 1.
    EXPECT_EQ(axis->GetAxis(), mkdAxis::Point(0, 0, 1));
    EXPECT_EQ(axis->GetMinValue(), test.minimum);
    EXPECT_EQ(axis->GetMaxValue(), test.maximum);
    EXPECT_EQ(axis->GetInitialValue(), test.initialValue);
    EXPECT_EQ(axis->GetValue(), test.value);
    const auto* validator = axis->GetValueValidator().Get();
    const auto* list = dynamic_cast<const misc::krListBasedDiscreteValueValidator*>(validator);
    const auto* steps = dynamic_cast<const misc::krSteppingBasedDiscreteValueValidator*>(validator);
    // The empty entry in '1,,"2"' doesn't count, which leaves 2 values. A list may also stand in
    // valuetype itself, as the four angles do, and discrete_list without values counts as 0.
    EXPECT_EQ(list ? list->GetValues().size() : steps ? 1 : 0, test.listed);
    // The case with step='0' expects 1 here, so a step of zero is replaced and not refused.
    EXPECT_EQ(steps ? steps->GetStep() : 0, test.step);
  }
}

TEST(krV2XMLReader, RefusesWhatIsNoMachine) {
  // Both fragments leave their tag open, so that a case can add attributes and close it. Closing
  // the axis twice gives two objects named X, which is the case for code 48.
  const std::string axis = "<axis id='X' x='1' y='0' z='0' ", body = "<geometry clrr='1' clrg='1' clrb='1' ";
  // The first entries fail on the document as a whole, the later ones on a single element. Numbers
  // that are nan or infinite are refused in a direction, while the limits of an axis may be
  // infinite, as AxesGetTheirValues shows.
  const struct {
    std::string text, codes;
  } cases[] = {
      {"<machine_definition>", "179"},
      {"", "179"},
      {"<?xml", "179"},
      {"<machine_data units='Inch'/>", "180"},
      {"<machine_data/>", "70 100"},
      {"<machine_data units='inch' version='new'/>", "2579"},
      {Document("<axis x='1' y='0' z='0'/>"), "1"},
      {Document("<axis id='X' x='0' y='0' z='0'/>"), "2189"},
      {Document("<axis id='X' x='nan' y='0' z='0'/>"), "2579"},
      {Document("<axis id='X' x='1' y='0' z='inf'/>"), "2579"},
      {Document(axis + "maxvalue='1'/>"), "2579"},
      {Document(axis + "minvalue='nan' maxvalue='1'/>"), "2579"},
      {Document(axis + "valuetype='discrete_stepped'/>"), "2579"},
      {Document(axis + "type='rotation'/>"), "2579"},
      {Document(axis + "/>" + axis + "/>"), "48"},
      {Document("<transform id='T' objtype='adapter'/>"), "181"},
      {Document("<revolving_set id='T' objtype='spindle'/>"), "181"},
      {Document("<geometry name='MyTool' geo='mytool.dat'/>"), "181"},
      {Document("<geometry name='a' objtype='housing'/>"), "181"},
      {Document("<geometry name='a' objtype='geometry' clrr='1' clrg='1'/>"), "2579"},
      {Document(body + "name='a' objtype='geometry' alpha='2'/>"), "0"},
      {Document("<preprocessor fileName='a.cpp'/>"), "70 70 185"},
      {Document("<preprocessor instance='a'/>"), "70 70 186"},
      {Document("<preprocessor instance='a' fileName='a.cpp'/>"), "70 182"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.text);
    // The comparison covers as many characters as the case lists, so the history may go on after
    // them. "70 100" thus fixes the exception's own code and the first one below it.
    EXPECT_EQ(GetCodes([&] { ReadText(test.text); }).substr(0, test.codes.size()), test.codes);
  }
  // This stands outside the table because ReadText stores a file before it reads, so it can't show
  // what happens without one.
  EXPECT_EQ(GetCodes([] { krV2XMLReader::Read(L"missing.xml"); }), "175");
}

// Reading a colour stops at the comma instead of failing: "1,5" gives 1 and "0,7" gives 0. Numbers
// of an axis are stricter; the next test expects an error for rzx='12,5'.
TEST(krV2XMLReader, ColoursMayHaveCommas) {
  const auto body = "<geometry name='a' objtype='geometry' clrr='1,5' clrg='0' clrb='0,7' alpha='0,5'/>";
  const auto geometry = Get<mkdPolygonalGeometry>(ReadText(Document(body)), L"a");
  EXPECT_EQ(geometry->GetAppearance().GetColor(), (mmedia::krColor{1, 0, 0}));
}

// The code and its text say what went wrong, the history tells the author of the file where.
TEST(krV2XMLReader, SaysWhereTheFileIsWrong) {
  // The z is left out here, so the first case fails for its absence and the others add it
  // themselves.
  const std::string axis = "<axis id='X' x='1' y='0' ";
  const struct {
    std::string element;
    const wchar_t* message;
  } cases[] = {
      {"\n" + axis + "/>",
       L"Conversion from string to value failed:\n\"z\" is missing:\n <axis> in line 2, \"X\""},
      {axis + "z='0' minvalue='1'/>",
       L"Conversion from string to value failed:\n\"maxvalue\" is missing:\n <axis> in line 1, \"X\""},
      {axis + "z='0'>\n\n<axis id='C' x='1' y='O' z='1'/></axis>",
       L"Conversion from string to value failed:\n\"y\" is no number but \"O\":\n <axis> in line 3, \"C\""},
      {"<axis id='C' type='rotation' x='0' y='0' z='1' rzx='12,5' rzy='0' rzz='0'/>",
       L"Conversion from string to value failed:\n\"rzx\" is no number but \"12,5\":\n <axis> in line 1, "
       L"\"C\""},
      {"\n<geometry name='a' objtype='housing'/>",
       L"Unknown objtype: :\nhousing:\n <geometry> in line 2, \"a\""},
  };
  for (const auto& test : cases) {
    const misc::krException exception = misc::GetException([&] { ReadText(Document(test.element)); });
    EXPECT_EQ(exception.GetMessageWithHistory(), krstring(test.message));
  }
}

TEST(krV2XMLReader, KindsOfTransformsAndBodies) {
  const std::string colors = " clrr='1' clrg='0' clrb='0'/>";
  // Where objtype is missing, the element, its name, its file and the version decide. Head_Adapter
  // is a mount adapter in 1.7 but a plain transform in 1.8, and in 1.7 an unknown objtype of a
  // transform does no harm. Letter case counts too: type='Rotation' leaves the axis translational.
  const struct {
    std::string element, version;
    krObjType type;
  } cases[] = {
      {"<transform id='Head_Adapter'/>", "1.7", MountAdapter},
      {"<transform id='Head_Adapter'/>", "1.8", CoordinateTransform},
      {"<transform id='a' objtype='anything'/>", "1.7", CoordinateTransform},
      {"<transform id='a' objtype='mountadapter'/>", "1.8", MountAdapter},
      {"<revolving_set id='a'/>", "1.8", RevolvingSet},
      {"<axis id='a' x='1' y='0' z='0' type='Rotation'/>", "1.8", TranslationalAxis},
      {"<geometry name='tool1'/>", "1.8", HeldTool},
      {"<geometry name='Tool1' geo='t1.STL'" + colors, "1.8", PolygonalGeometry},
      {"<geometry name='tool_toolpath' geo='path.asc'" + colors, "1.8", ToolpathGeometry},
      {"<geometry name='werkstueck'" + colors, "1.8", WorkPiece},
      {"<geometry name='stock'" + colors, "1.8", StockGeometry},
      {"<base name='Workpiece' geo='part.stl'" + colors, "1.8", PolygonalGeometry},
  };
  // The files named in the table don't exist in the folder of ReadText, so reading may warn. The
  // object lives through the whole loop to take that in.
  const Warnings warnings;
  for (const auto& test : cases) {
    SCOPED_TRACE(test.element);
    const Machine machine = ReadText(Document(test.element, test.version));
    // The map is searched for the type because it can hold more than the element of the case; a
    // workpiece, for one, brings stock objects with it.
    bool isThere = false;
    for (const auto& [name, entry] : machine->GetObjectMap()) isThere |= entry.typeBit == test.type;
    EXPECT_TRUE(isThere);
  }
}

TEST(krV2XMLReader, FindsTheFilesOfMovedMachines) {
  const ScratchFolder folder;
  const auto mesh = cadcam::test::MakeTorus<float>(8, 6);
  std::filesystem::create_directories(folder.At("Machine/Parts"));
  cadcam::krSTLWriter::WriteFile(folder.Path("Machine/Parts/Base.STL"), mesh);
  // No file is called workpiece.stl, yet that case expects a mesh. It is found under this German
  // name, while the body keeps the path with workpiece.stl.
  cadcam::krSTLWriter::WriteFile(folder.Path("Machine/werkstueck.stl"), mesh);
  cadcam::krSTLWriter::WriteFile(folder.Path("other.stl"), mesh);
  folder.Store("Machine/Head.stl", "no mesh at all, but text that is long enough to be one");
  folder.Store("Machine/stock7.stl", folder.Stored("other.stl"));
  folder.Store("Machine/Sky.bmp", "sky");
  // The path is where the body must point after reading, and an empty one means no file name.
  // Names come with backslashes, without extension or in another letter case. A path from another
  // computer such as C:\Mill\STOCK7.stl is matched by its last part to the file beside the
  // definition.
  const struct {
    const char *name, *path;
    bool hasMesh;
  } cases[] = {
      {"parts\\base.stl", "Machine/Parts/Base.STL", true},
      {"Parts/Base", "Machine/Parts/Base.STL", true},
      {"..\\other.stl", "other.stl", true},
      {"C:\\Mill\\STOCK7.stl", "Machine/stock7.stl", true},
      {"workpiece.stl", "Machine/workpiece.stl", true},
      {"missing.stl", "Machine/missing.stl", false},
      {"", "", false},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    folder.Store("Machine/a.xml",
                 Document("<geometry name='w' objtype='workpiece' clrr='1' clrg='1' clrb='1' "
                          "reflectivityBitmapFileName='sky' geo='" +
                          std::string(test.name) + "'/>"));
    std::wstring notes;
    // The sink writes into a variable of this round, so it is taken away right after the reading,
    // before that variable ends.
    os::SetDebugOutputSink([&](std::wstring_view text) { notes += text; });
    const auto body = Get<mkdPolygonalGeometry>(krV2XMLReader::Read(folder.Path("Machine/a.xml")), L"w");
    os::SetDebugOutputSink({});
    // An empty geo is no missing file: the last case expects an empty mesh without a note.
    EXPECT_EQ(notes.find(L"Missing mesh file") != std::wstring::npos,
              test.name == std::string("missing.stl"));
    EXPECT_EQ(body->GetFileName(),
              misc::krFileName(*test.path ? folder.Path(test.path) : krstring()).GetFullName());
    // A body whose file wasn't found still has a mesh, one with 0 triangles, so the pointer can be
    // followed in those cases too.
    EXPECT_EQ(body->GetMesh()->GetNumberOfTriangles(), test.hasMesh ? mesh.GetNumberOfTriangles() : 0);
    // The definition says just sky; the extension and the capital letter come from the file on
    // disk.
    EXPECT_EQ(body->GetAppearance().GetReflectionImageFile(),
              misc::krFileName(folder.Path("Machine/Sky.bmp")).GetFullName());
  }
}

// They would go into the next job that the user gives away. Machines may share images and stocks.
TEST(krV2XMLReader, WarnsOfFilesFromElsewhere) {
  const ScratchFolder folder;
  for (const char* name :
       {"Letter.txt", "shared.wp", "sky.bmp", "mill/tool.dat", "mill/a/tool.dat", "mill/.key"})
    folder.Store(name, "text");
  // A link counts by its target: link.bmp leads out of mill and raises a warning, while own.dat
  // ends inside mill and doesn't.
  std::filesystem::create_symlink("../Letter.txt", folder.At("mill/link.bmp"));
  std::filesystem::create_symlink("tool.dat", folder.At("mill/own.dat"));
  // With these two the definition itself is reached through a link. The machine's own tool must
  // not look foreign then, whether the link stands for the folder or for the file.
  std::filesystem::create_symlink("mill", folder.At("link"));
  std::filesystem::create_symlink("mill/mill.xml", folder.At("link.xml"));
  // Leaving the folder of the definition raises a warning for tools and toolpaths, however the
  // path is spelled, but not for stocks. A hidden file raises one even inside the folder, as .KEY
  // does for mill/.key. An absolute path is no reason by itself.
  const struct {
    std::string type, name;
    bool warns;
    const char* definition = "mill/mill.xml";
  } cases[] = {
      {"tool", "../Letter.txt", true},
      {"toolpath", "..\\LETTER.TXT", true},
      {"stock", "../shared.wp", false},
      {"tool", folder.At("Letter.txt").string(), true},
      {"tool", "a/../../mill/../Letter.txt", true},
      {"tool", "link.bmp", true},
      {"tool", ".KEY", true},
      {"tool", "a/tool.dat", false},
      {"tool", "own.dat", false},
      {"tool", folder.At("mill/tool.dat").string(), false},
      {"tool", "tool.dat", false, "link/mill.xml"},
      {"tool", "mill/tool.dat", false, "link.xml"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    folder.Store("mill/mill.xml",
                 Document("<geometry name='a' clrr='1' clrg='1' clrb='1' reflectivityBitmapFileName='../sky' "
                          "objtype='" +
                          test.type + "' geo='" + test.name + "'/>"));
    const Warnings warnings;
    const Machine machine = krV2XMLReader::Read(folder.Path(test.definition));
    // The warning doesn't stop the reading: the body's file and the image are both there in each
    // case.
    EXPECT_EQ(machine->GetReferencedFiles().size(), 2u);
    // The flag counts as 0 or 1, so a foreign file gives exactly one warning. The image lies
    // outside mill in these cases and must not add a second.
    EXPECT_EQ(warnings.texts.size(), test.warns);
  }
}

// Pipes, devices and what the system makes up may never end.
TEST(krV2XMLReader, TakesOnlyOrdinaryFiles) {
  // Opening a pipe for reading blocks until somebody writes to it, and nobody does here. The kind
  // of a file therefore has to be known before it is opened in the ordinary way.
  const ScratchFolder folder;
  for (const char* name : {"pipe.stl", "pipe.wp", "pipe.dat"})
    ASSERT_EQ(mkfifo(folder.At(name).c_str(), 0600), 0);
  const std::pair<const char*, const char*> cases[] = {
      {"tool", "pipe.dat"}, {"toolpath", "pipe.dat"}, {"geometry", "pipe.stl"},         {"stock", "pipe.stl"},
      {"stock", "pipe.wp"}, {"tool", "/dev/null"},    {"toolpath", "/proc/self/status"}};
  alarm(60);  // ends the test where a pipe is read
  for (const auto& [type, name] : cases) {
    SCOPED_TRACE(name);
    folder.Store("m.xml",
                 Document("<geometry name='a' clrr='1' clrg='1' clrb='1' objtype='" + std::string(type) +
                          "' geo='" + name + "' reflectivityBitmapFileName='pipe.dat'/>"));
    const Warnings warnings;
    const Machine machine = krV2XMLReader::Read(folder.Path("m.xml"));
    // For pipes and devices the loop has nothing to go through. What /proc makes up looks like an
    // ordinary file of size 0, so it may be listed, but with no bytes.
    for (const auto& [path, bytes] : machine->GetReferencedFiles()) {
      EXPECT_EQ(path, krstring(L"\\proc\\self\\status"));
      EXPECT_EQ(*bytes, "");
    }
  }
  // The alarm belongs to the process, so without this it would end a later test.
  alarm(0);
}

TEST(krV2XMLReader, WorkpiecesGetStocks) {
  const std::string colors = " clrr='1' clrg='0' clrb='0'/>";
  // The transform is named stock7 on purpose: it takes the name that the stock of part7 would get.
  const Machine machine = ReadText(Document(
      "<transform id='stock7' initialvalue='1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1'><geometry name='part7' "
      "objtype='workpiece'" +
      colors + "</transform><geometry name='w' objtype='workpiece'" + colors +
      "<magazine><head name='M'><geometry name='v' objtype='workpiece'" + colors + "</head></magazine>"));
  // The number of part7 carries over to its stock, and as stock7 is taken, the stock becomes
  // stock7-1. The part without a number gets stock, and the one in magazine M gets stock-1, so
  // names are kept apart across magazines too.
  const auto stock = machine->FindStockChild(L"part7").DynamicCast<mkdGeometry>();
  EXPECT_EQ(stock->GetName(), krstring(L"stock7-1"));
  EXPECT_EQ(machine->FindInitialStockChild(L"part7")->GetName(), krstring(L"initialstock1"));
  EXPECT_EQ(machine->FindStockChild(L"w")->GetName(), krstring(L"stock"));
  EXPECT_EQ(machine->FindStockChild(L"v", L"M")->GetName(), krstring(L"stock-1"));
  EXPECT_EQ(
      machine->FindInitialStockChild(L"w").DynamicCast<mkdGeometry>()->GetAppearance().GetTransparency(),
      0.8f);
  EXPECT_EQ(stock->GetAppearance().GetColor(), (mmedia::krColor{110 / 255.0f, 168 / 255.0f, 1}));
}

TEST(krV2XMLReader, MatricesThatAreNotRigidBecomeTheIdentity) {
  // The corner is element (0, 0) of the matrix. It is 0 for the quarter turn, which is kept with
  // its shift, and 1 for the identity that replaces a scaling by 2, a mirroring by -1 or a list
  // that is too short. Version 1.0 gets the same replacement, but without a warning.
  const struct {
    const char *matrix, *version;
    size_t warnings;
    float corner;
  } cases[] = {
      {"0,-1,0,5,1,0,0,6,0,0,1,7,0,0,0,1", "1.8", 0, 0},
      {"2,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1", "1.8", 1, 1},
      {"-1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1", "1.8", 1, 1},
      {"1,0,0", "1.8", 1, 1},
      {"1,0,0", "1.0", 0, 1},
      {"2,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1", "1.0", 0, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.matrix);
    const Warnings warnings;
    const std::string element = "<transform id='T' initialvalue='" + std::string(test.matrix) + "'/>";
    const auto transform = Get<mkdCoordinateTransform>(ReadText(Document(element, test.version)), L"T");
    EXPECT_EQ(transform->GetBaseMatrix()(0, 0), test.corner);
    EXPECT_EQ(warnings.texts.size(), test.warnings);
  }
}

// Everything that a definition says, without the folders of its files.
std::string Describe(const Machine& machine) {
  // The definition is saved as m each time, so the name of the file can't make two equal machines
  // differ. The text holds the names and the bytes of the files that Write reports, meshes and
  // images included.
  const ScratchFolder folder;
  std::string text;
  for (const krstring& name : krV2XMLWriter::Write(folder.Path("m"), *machine)) {
    const std::string file = misc::ToNarrowString(name);
    text += file + ":\n" + folder.Stored(file) + "\n";
  }
  return text;
}

// The post definitions are read from the same file by a reader of their own and then set on the
// machine. Tests that compare whole machines need this instead of a plain Read.
Machine ReadWhole(const krstring& path) {
  const Machine machine = krV2XMLReader::Read(path);
  machine->SetPostDefinitions(krPostXMLReader().ReadFromMachineFile(path));
  return machine;
}

TEST(krV2XMLWriter, MachinesOutliveTheirFilesAndComeBackWhole) {
  // Declared outside the blocks because each block ends with its scratch folder. What is saved or
  // checked after a block has to come from memory.
  Machine machine;
  {
    const ScratchFolder folder;
    StoreEveryMachineObject(folder);
    machine = ReadWhole(folder.Path("mill.xml"));
  }
  const std::string first = Describe(machine);
  {
    const ScratchFolder folder;
    // Saving a clone shows that a copy carries the contents of the files too; the folder they came
    // from is already gone.
    const Names names = krV2XMLWriter::Write(folder.Path("copy.xml"), *machine->Clone());
    EXPECT_EQ(names, (Names{L"copy.xml", L"base-1.stl", L"base.stl", L"blank.wp", L"feeds.src", L"path.asc",
                            L"posx.bmp", L"sky.bmp", L"tool.dat", L"vice.stl"}));
    // As many entries as names means that nothing unreported is left over, such as a file used
    // only while saving.
    EXPECT_EQ(folder.CountEntries(), names.size());
    machine = ReadWhole(folder.Path("copy.xml"));
  }
  EXPECT_EQ(Describe(machine), first);

  // The texts would also be equal if the first reading had lost something, since both descriptions
  // come after it. So the values below are compared with what the source says.
  EXPECT_EQ(machine->GetVersion(), 1.8f);
  EXPECT_EQ(machine->GetName(), krstring(L"M\u00FChle"));
  EXPECT_EQ(machine->GetUnits(), measures::krUnitsFactory::Inch);
  EXPECT_EQ(machine->GetViewTransform()(1, 3), 6);
  // The first name has a comma in it, and the group must still come back as two names.
  EXPECT_EQ(machine->GetCollisionGroups().at(L"pair").group1, (Names{L"Z,1", L"bed"}));
  EXPECT_EQ(machine->FindObjectPosition(L"tool").parent->object->GetName(), krstring(L"adapter"));
  EXPECT_EQ(machine->GetObjectMap().at(L"empty adapter").typeBit, MountAdapter);
  EXPECT_EQ(machine->GetObjectMap(L"rack").size(), 5u);
  EXPECT_EQ(machine->GetMagazineNames(), (Names{L"rack"}));
  EXPECT_EQ(Get<mkdHeldTool>(machine, L"tool")->GetDefinedCuttingAppearance().GetColor(),
            (mmedia::krColor{0, 1, 0}));
  EXPECT_EQ(Get(machine, L"Z,1")->GetMinValue(), -std::numeric_limits<double>::infinity());
  const auto column = Get<mkdPolygonalGeometry>(machine, L"column"),
             part = Get<mkdPolygonalGeometry>(machine, L"part");
  EXPECT_FLOAT_EQ(column->GetMesh()->GetBoundingBox().max.x, 23);
  EXPECT_FLOAT_EQ(part->GetMesh()->GetBoundingBox().max.x, 13);
  EXPECT_TRUE(part->GetHeaderData().hasColor);
  EXPECT_EQ(*column->GetAppearance().GetReflectionMap().faces[0], "face");
  ASSERT_EQ(machine->GetPostDefinitions().size(), 2u);
  EXPECT_EQ(machine->GetPostDefinitions()[1].additionalAxes[0].second, 2.5);
  EXPECT_EQ(machine->GetPostDefinitions()[1].outputFormats.axes[0].max, 270);
  machine->ChangeUnits(kMetric);
  // The limits of the post definitions follow the change of units: 6 inches become 152.4 mm.
  EXPECT_NEAR(machine->GetPostDefinitions()[0].axes[1].maximum, 6 * 25.4, 1e-9);
}

TEST(krV2XMLWriter, BodiesOfHostsNeedNoFileName) {
  const ScratchFolder folder;
  const Machine machine = misc::MakeAutoPointer<krRigkitMachDef>(kMetric, true);
  const std::wstring longName(300, L'\u00E4');
  // These bodies give no usable file name: a slash can't be part of one, 300 letters are more than
  // common file systems take, and the plate has a path without extension. The writer has to find
  // names, and the bodies must still be found under their full ones.
  const std::pair<const wchar_t*, const wchar_t*> bodies[] = {
      {L"vice 1/2", L""}, {longName.c_str(), L""}, {L"plate", L"C:\\a\\plate"}};
  // The rings get the radii 11, 12 and 13, and the tube adds 1, so they reach to 12, 13 and 14.
  // Bodies that swapped their files would show.
  float radius = 10;
  for (const auto& [name, file] : bodies) {
    const auto mesh =
        misc::MakeAutoPointer<cadcam::krTMesh<float>>(cadcam::test::MakeTorus<float>(4, 4, ++radius, 1));
    machine->AddObject(misc::MakeAutoPointer<mkdPolygonalGeometry>(name, mesh, file, kMetric));
  }
  krV2XMLWriter::Write(folder.Path("a.xml"), *machine);
  const Machine read = krV2XMLReader::Read(folder.Path("a.xml"));
  // Counting starts again, so the bodies have to be visited in the order in which they were made.
  radius = 10;
  for (const auto& [name, file] : bodies)
    EXPECT_EQ(Get<mkdPolygonalGeometry>(read, name)->GetMesh()->GetBoundingBox().max.x, ++radius + 1);
}

// The body has no file name, so machines made here want the same one when they are saved to one
// folder. The radius tells them apart: with 10 the table reaches to 11.
Machine MakeTable(float radius) {
  const Machine machine = misc::MakeAutoPointer<krRigkitMachDef>(kMetric, true);
  const auto mesh =
      misc::MakeAutoPointer<cadcam::krTMesh<float>>(cadcam::test::MakeTorus<float>(30, 30, radius, 1));
  machine->AddObject(misc::MakeAutoPointer<mkdPolygonalGeometry>(L"table", mesh, krstring(), kMetric));
  return machine;
}

TEST(krV2XMLWriter, MachinesSavedAtTheSameMomentKeepTheirBodies) {
  constexpr int kMachines = 8;
  // Whether the threads meet depends on timing, so one round could pass by luck.
  for (int round = 0; round < 5; ++round) {
    const ScratchFolder folder;
    const auto getPath = [&](int i) { return folder.Path(std::to_string(i) + ".xml"); };
    std::vector<std::thread> threads;
    // The index is captured by value, because the loop goes on while the threads run. The rest is
    // captured by reference and outlives them, since they are joined before the round ends.
    for (int i = 0; i < kMachines; ++i)
      threads.emplace_back([&, i] { krV2XMLWriter::Write(getPath(i), *MakeTable(10.0f + i)); });
    for (std::thread& thread : threads) thread.join();
    for (int i = 0; i < kMachines; ++i) {
      const auto table = Get<mkdPolygonalGeometry>(krV2XMLReader::Read(getPath(i)), L"table");
      // Eight bodies called table were saved side by side, and each definition must lead to its
      // own: machine 3 has radius 13 and reaches to 14.
      EXPECT_EQ(table->GetMesh()->GetBoundingBox().max.x, 11.0f + i);
    }
  }
}

TEST(krV2XMLWriter, HostsMaySaveAMachineWhenTheyAreWarned) {
  const ScratchFolder folder;
  const Machine machine = MakeTable(10), other = MakeTable(20);
  // The view starts as the default matrix, and one negative element turns it into a mirroring.
  // Saving that raises the warning this test needs.
  krRigkitMachDef::Matrix mirrored;
  mirrored.values[0] = -1;
  machine->SetViewTransform(mirrored);
  const Warnings warnings;
  os::SetMessageBoxHandler([&](const std::wstring&, const std::wstring&, uint32_t) {
    // The handler waits for another thread that saves too. If Write held a lock while it warns,
    // each would wait for the other and the test would hang.
    std::thread([&] { krV2XMLWriter::Write(folder.Path("other.xml"), *other); }).join();
    return 1;
  });
  krV2XMLWriter::Write(folder.Path("m.xml"), *machine);
  // Two definitions and the mesh of each: the body of the second machine mustn't share or replace
  // that of the first.
  EXPECT_EQ(folder.CountEntries(), 4u);
  EXPECT_EQ(krV2XMLReader::Read(folder.Path("m.xml"))->GetViewTransform(), krRigkitMachDef::Matrix());
}

// They were never read with a definition. What the host took away doesn't come back.
TEST(krV2XMLWriter, FilesThatHostsGiveToBodiesAreSaved) {
  const ScratchFolder folder;
  // Each file holds its own name, so the bytes of a copy tell where it came from.
  for (const char* name : {"path.asc", "tool.dat", "blank.wp", "sky.bmp", "posx.bmp"})
    folder.Store(name, name);
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<float>>(cadcam::test::MakeTorus<float>(4, 4));
  cadcam::krSTLWriter::WriteFile(folder.Path("part.stl"), *mesh);
  const auto part = misc::MakeAutoPointer<mkdWorkPiece>(L"part", mesh, folder.Path("part.stl"), kMetric);
  mmedia::krAppearance appearance;
  // Nothing names posx.bmp, yet it is expected among the saved files: it comes along because it
  // lies beside sky.bmp.
  appearance.SetReflectionImageFile(folder.Path("sky.bmp"));
  part->SetAppearance(appearance);
  // The mesh goes away after the body was given its file. part.stl is still on disk, but it must
  // not be among the saved names.
  part->SetMesh({});
  const cadcam::krEndMill mill({kMetric, 1, 2, 3, cadcam::CreateCylindricalHolder(2, 1, kMetric),
                                cadcam::CreateCylindricalArbor(1, 1, kMetric)});
  const Machine machine = misc::MakeAutoPointer<krRigkitMachDef>(kMetric, true);
  machine->AddObject(part);
  machine->AddObject(misc::MakeAutoPointer<mkdToolpathGeometry>(L"path", folder.Path("path.asc"), kMetric));
  machine->AddObject(misc::MakeAutoPointer<mkdStockGeometry>(L"blank", mkdGeometry::Mesh(),
                                                             folder.Path("blank.wp"), kMetric));
  machine->AddObject(misc::MakeAutoPointer<mkdHeldTool>(L"tool", mill, 0.1, folder.Path("tool.dat"),
                                                        krHeldToolLook(), kMetric));
  // Write doesn't make folders. FailuresNameTheFileThatTheUserKnows relies on the same.
  std::filesystem::create_directories(folder.At("saved"));
  EXPECT_EQ(krV2XMLWriter::Write(folder.Path("saved/m.xml"), *machine),
            (Names{L"m.xml", L"blank.wp", L"path.asc", L"posx.bmp", L"sky.bmp", L"tool.dat"}));
  EXPECT_EQ(folder.Stored("saved/tool.dat"), "tool.dat");
}

TEST(krV2XMLWriter, FilesThatTurnUpLaterStayWhereTheyAre) {
  const ScratchFolder folder;
  // Neither file exists when the definition is read, so the machine has the paths but no contents.
  folder.Store("mill/m.xml", Document("<geometry name='a' objtype='tool' geo='../letter.txt' "
                                      "reflectivityBitmapFileName='../sky.bmp'/>"));
  const Machine machine = krV2XMLReader::Read(folder.Path("mill/m.xml"))->Clone();
  // If saving looked for the paths again, it would now pick up files that the machine never had.
  // posx.bmp is there because it would come along with sky.bmp.
  for (const char* name : {"letter.txt", "sky.bmp", "posx.bmp"}) folder.Store(name, "secret");
  EXPECT_EQ(krV2XMLWriter::Write(folder.Path("mill/m.xml"), *machine), (Names{L"m.xml"}));
  // Beside them the machine doesn't name them either.
  EXPECT_EQ(krV2XMLWriter::Write(folder.Path("m.xml"), *machine), (Names{L"m.xml"}));
  EXPECT_TRUE(krV2XMLReader::Read(folder.Path("m.xml"))->GetReferencedFiles().empty());
}

TEST(krV2XMLWriter, MountedObjectsStayInTheirMagazine) {
  const Machine machine = misc::MakeAutoPointer<krRigkitMachDef>(kMetric, true);
  const auto mount = misc::MakeAutoPointer<mkdMountAdapter>(L"mount", kMetric);
  const auto head = misc::MakeAutoPointer<mkdCoordinateTransform>(L"head", kMetric);
  machine->AddObject(mount);
  machine->AddObject(head, {}, L"rack");
  const std::string before = Describe(machine);
  // Mounting moves the head below the mount in the tree of the machine. The saved text must still
  // list it in the rack, exactly as before.
  machine->InsertObject(head, mount);
  EXPECT_EQ(Describe(machine), before);
}

// Files of the user or of other machines, and links to such files.
TEST(krV2XMLWriter, ReplacesOnlyFilesOfItsOwn) {
  const std::pair<const char*, const char*> cases[] = {{"table.stl", "geometry"}, {"Part.STEP", "workpiece"},
                                                       {"part.stl", "workpiece"}, {".bashrc", "tool"},
                                                       {"..bashrc", "geometry"},  {"tool.dat", "tool"},
                                                       {"blank.wp", "stock"},     {"path.asc", "toolpath"}};
  for (const auto& [name, type] : cases) {
    for (const bool isLink : {false, true}) {
      SCOPED_TRACE(name);
      const ScratchFolder folder;
      std::filesystem::create_directories(folder.At("machine"));
      // The same mesh is written whatever the extension says. For tools, stocks and paths it
      // merely serves as bytes of a known length.
      cadcam::krSTLWriter::WriteFile(folder.Path(std::string("machine/") + name),
                                     cadcam::test::MakeTorus<float>(8, 6));
      const std::string bytes = folder.Stored(std::string("machine/") + name),
                        mine = std::string("home/") + name;
      folder.Store("machine/m.xml", Document("<geometry name='a' clrr='1' clrg='1' clrb='1' objtype='" +
                                             std::string(type) + "' geo='" + name + "'/>"));
      // In the second pass the name in home is a link to sub/file. Writing through the link would
      // destroy that file, and reading the name back would then no longer give "mine".
      folder.Store(isLink ? "home/sub/file" : mine, "mine");
      if (isLink) std::filesystem::create_symlink("sub/file", folder.At(mine));
      Machine machine = krV2XMLReader::Read(folder.Path("machine/m.xml"));
      Names first;
      // Rounds 0 and 1 save the machine as it came from its own folder, rounds 2 and 3 as it was
      // read back from home. The name chosen in round 0 has to be used again, instead of a new
      // number each time.
      for (int i = 0; i < 4; ++i) {
        const Names names = krV2XMLWriter::Write(folder.Path("home/m.xml"), *machine);
        if (i == 0) first = names;
        EXPECT_EQ(names, first);
        EXPECT_EQ(names.size(), 2u);
        // The definition comes first in the names, so the last one is the file of the body.
        EXPECT_EQ(folder.Stored("home/" + misc::ToNarrowString(names.back())).size(), bytes.size());
        EXPECT_TRUE(folder.Stored(mine) == "mine");
        if (i == 1) machine = krV2XMLReader::Read(folder.Path("home/m.xml"));
      }
    }
  }
}

TEST(krV2XMLWriter, CopiesBesideTheirMachineLeaveItAlone) {
  const ScratchFolder folder;
  StoreEveryMachineObject(folder);
  std::map<krstring, std::string> original;
  // The machine is first saved as m.xml, and the bytes of that saving are kept by name for
  // comparison.
  for (const krstring& name : krV2XMLWriter::Write(folder.Path("m.xml"), *ReadWhole(folder.Path("mill.xml"))))
    original[name] = folder.Stored(misc::ToNarrowString(name));
  const Machine machine = ReadWhole(folder.Path("m.xml"));
  size_t entries = 0;
  // The changes between inches and millimetres give the copy other meshes, while the repeated
  // metric saves it once more unchanged. The machine still comes from m.xml, whose files must not
  // be touched by this.
  for (const auto units :
       {measures::krUnitsFactory::Inch, kMetric, kMetric, measures::krUnitsFactory::Inch}) {
    machine->ChangeUnits(units);
    krV2XMLWriter::Write(folder.Path("copy.xml"), *machine);
    const auto column = Get<mkdPolygonalGeometry>(krV2XMLReader::Read(folder.Path("copy.xml")), L"column");
    // The numbers in an STL file carry no unit, so the meshes have to be rewritten along with the
    // definition: 23 inches become 584.2 mm.
    EXPECT_FLOAT_EQ(column->GetMesh()->GetBoundingBox().max.x, units == kMetric ? 23 * 25.4f : 23);
    // The first copy may add files. The later ones have to do with those, or the folder would grow
    // with each saving.
    if (entries == 0) entries = folder.CountEntries();
    EXPECT_EQ(folder.CountEntries(), entries);
    for (const auto& [name, bytes] : original)
      EXPECT_TRUE(folder.Stored(misc::ToNarrowString(name)) == bytes);
  }
}

TEST(krV2XMLWriter, MachinesOfLinksStayWhole) {
  const ScratchFolder folder;
  std::filesystem::create_directories(folder.At("machine"));
  std::filesystem::create_directories(folder.At("links"));
  cadcam::krSTLWriter::WriteFile(folder.Path("machine/table.stl"),
                                 cadcam::test::MakeTorus<float>(8, 6, 20, 3));
  folder.Store(
      "machine/m.xml",
      Document("<geometry name='a' clrr='1' clrg='1' clrb='1' objtype='geometry' geo='table.stl'/>"));
  // The definition and its mesh are both links, so saving over links/m.xml concerns files in two
  // folders.
  for (const std::string name : {"m.xml", "table.stl"})
    std::filesystem::create_symlink("../machine/" + name, folder.At("links/" + name));
  const Machine machine = krV2XMLReader::Read(folder.Path("links/m.xml"));
  machine->ChangeUnits(measures::krUnitsFactory::Inch);
  krV2XMLWriter::Write(folder.Path("links/m.xml"), *machine);
  // Both ways must lead to the ring of 20 + 3 = 23 mm in inches, about 0.906. If one file were
  // replaced and the other kept, a definition in inches would meet a mesh in millimetres.
  for (const char* path : {"machine/m.xml", "links/m.xml"}) {
    const auto table = Get<mkdPolygonalGeometry>(krV2XMLReader::Read(folder.Path(path)), L"a");
    EXPECT_FLOAT_EQ(table->GetMesh()->GetBoundingBox().max.x, 23 / 25.4f);
  }
}

// The change scales the meshes, so what was read can't be saved again with the old files. Tests
// use this to force new ones.
Machine ReadInInches(const krstring& path) {
  const Machine machine = krV2XMLReader::Read(path);
  machine->ChangeUnits(measures::krUnitsFactory::Inch);
  return machine;
}

// By people, or by hosts that copied a machine with its names.
TEST(krV2XMLWriter, DefinitionsThatShareABody) {
  const ScratchFolder folder;
  const std::string body = "<geometry name='a' clrr='1' clrg='1' clrb='1' objtype='geometry' geo='";
  // Two files that differ in the case of one letter need a file system that tells them apart.
  for (const char* name : {"Table.stl", "table.stl"})
    cadcam::krSTLWriter::WriteFile(folder.Path(name), cadcam::test::MakeTorus<float>(8, 6));
  folder.Store("m.xml", Document(body + "table.stl'/>"));
  // This definition means the same body without saying so exactly: other letter case and no
  // extension. The writer must still see that table.stl is in use by somebody else.
  folder.Store("other.xml", Document(body + "TABLE'/>"));
  const std::string table = folder.Stored("table.stl");
  // After the first round m.xml names table-1.stl itself, so the next rounds may replace that file
  // and must not go on to a further number.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(krV2XMLWriter::Write(folder.Path("m.xml"), *ReadInInches(folder.Path("m.xml"))),
              (Names{L"m.xml", L"table-1.stl"}));
    EXPECT_TRUE(folder.Stored("table.stl") == table);
  }
  // Here the user's file and that of the old machine differ only in the case of a letter.
  std::filesystem::remove(folder.At("other.xml"));
  folder.Store("m.xml", Document(body + "table.stl'/>"));
  // The machine in b calls its body Table.stl, while m.xml, which it is saved over, owned
  // table.stl. So the Table.stl beside m.xml belongs to neither.
  folder.Store("b/m.xml", Document(body + "Table.stl'/>"));
  std::filesystem::copy(folder.At("table.stl"), folder.At("b/Table.stl"));
  krV2XMLWriter::Write(folder.Path("m.xml"), *ReadInInches(folder.Path("b/m.xml")));
  // Both files were written from the same ring, so the bytes of table.stl can stand for those of
  // Table.stl.
  EXPECT_TRUE(folder.Stored("Table.stl") == table);
}

TEST(krV2XMLWriter, MachinesThatAreSavedOverEachOtherGetNoMoreFiles) {
  const ScratchFolder folder;
  StoreEveryMachineObject(folder);
  krV2XMLWriter::Write(folder.Path("a.xml"), *ReadWhole(folder.Path("mill.xml")));
  size_t entries = 0;
  for (int i = 0; i < 4; ++i) {
    krV2XMLWriter::Write(folder.Path("b.xml"), *ReadInInches(folder.Path("a.xml")));
    // Counted once both definitions and their files are there. Each later saving meets files of
    // the definition it replaces and has to use them again.
    if (i == 0) entries = folder.CountEntries();
    krV2XMLWriter::Write(folder.Path("a.xml"), *ReadWhole(folder.Path("b.xml")));
  }
  EXPECT_EQ(folder.CountEntries(), entries);
}

// With some bodies in inches the old definition would be a damaged machine.
TEST(krV2XMLWriter, FullDisksLeaveTheOldMachineWhole) {
  const ScratchFolder folder;
  const std::string body = " clrr='1' clrg='1' clrb='1' objtype='geometry' geo='";
  cadcam::krSTLWriter::WriteFile(folder.Path("a.stl"), cadcam::test::MakeTorus<float>(4, 4));
  cadcam::krSTLWriter::WriteFile(folder.Path("b.stl"), cadcam::test::MakeTorus<float>(40, 40));
  folder.Store("m.xml",
               Document("<geometry name='a'" + body + "a.stl'/><geometry name='b'" + body + "b.stl'/>"));
  const std::string old = folder.Stored("a.stl");
  const Machine machine = ReadInInches(folder.Path("m.xml"));
  {
    // There is room for the new mesh of a, but not for that of b, which has 40 by 40 steps instead
    // of 4 by 4. The limit ends with the block, before the old files are checked.
    const FullDisk disk(2 * old.size());
    EXPECT_NE(GetCodes([&] { krV2XMLWriter::Write(folder.Path("m.xml"), *machine); }), "");
  }
  EXPECT_TRUE(folder.Stored("a.stl") == old);
  // The definition and its two meshes; a half-written file would be a fourth entry.
  EXPECT_EQ(folder.CountEntries(), 3u);
}

// Also when a definition names the user's files to make them its own.
TEST(krV2XMLWriter, FilesStayWhereTheyWereRead) {
  // The second element names the user's letter.txt once as a body and once in an element of an
  // unknown kind. Neither may give the writer a right to that file.
  for (const char* element : {"geometry", "ignored"}) {
    SCOPED_TRACE(element);
    const ScratchFolder folder;
    // The user's files say mine and those in folder a say other, so the contents show whose bytes
    // ended up under a name.
    for (const char* name : {"letter.txt", "posx.bmp"}) folder.Store(name, "mine");
    for (const char* name : {"a/Letter.txt", "a/posx.bmp"}) folder.Store(name, "other");
    folder.Store("m.xml", Document("<geometry name='a' objtype='tool' geo='a/letter.txt' "
                                   "reflectivityBitmapFileName='a/posx.bmp'/><" +
                                   std::string(element) + " name='b' objtype='tool' geo='letter.txt'/>"));
    Machine machine = krV2XMLReader::Read(folder.Path("m.xml"));
    for (int i = 0; i < 5; ++i) {
      krV2XMLWriter::Write(folder.Path("m.xml"), *machine);
      for (const char* name : {"letter.txt", "posx.bmp"}) EXPECT_EQ(folder.Stored(name), "mine");
      // The definition says letter.txt, but the copy is spelled like the file on disk, with a
      // capital letter and a number.
      for (const char* name : {"Letter-1.txt", "posx-1.bmp"}) EXPECT_EQ(folder.Stored(name), "other");
      // The definition, the user's two files, the folder a and the two copies. More would mean
      // that a round chose new names.
      EXPECT_EQ(folder.CountEntries(), 6u);
      // The first three rounds save the machine as it was read from the handwritten file; the last
      // two save what the writer itself has produced.
      if (i > 1) machine = krV2XMLReader::Read(folder.Path("m.xml"));
    }
  }
}

TEST(krV2XMLWriter, FailuresLeaveTheOldFile) {
  const ScratchFolder folder;
  folder.Store("a.xml", "old");
  folder.Store("feeds.src", "source");
  const Machine machine = misc::MakeAutoPointer<krRigkitMachDef>(kMetric, true);
  machine->AddPreprocessor({folder.Path("feeds.src"), L"feeds"});
  // The first source can be copied and the second can't, so saving fails after part of the work is
  // done. The old definition must not be replaced by then.
  machine->AddPreprocessor({folder.Path("missing.src"), L"more"});
  EXPECT_EQ(GetCodes([&] { krV2XMLWriter::Write(folder.Path("a.xml"), *machine); }), "182");
  EXPECT_EQ(folder.Stored("a.xml"), "old");
}

TEST(krV2XMLWriter, FailuresNameTheFileThatTheUserKnows) {
  const ScratchFolder folder;
  cadcam::krSTLWriter::WriteFile(folder.Path("bed.stl"), cadcam::test::MakeTorus<float>(4, 4));
  folder.Store("m.xml", Document("<geometry name='bed' clrr='1' clrg='1' clrb='1' geo='bed.stl'/>"));
  const Machine machine = krV2XMLReader::Read(folder.Path("m.xml"));
  // The folder missing doesn't exist, so the mesh can't be written. The message has to end with
  // the name that the body would get there, not with one that is used only while saving.
  const std::wstring message =
      misc::GetExceptionMessage([&] { krV2XMLWriter::Write(folder.Path("missing/m.xml"), *machine); });
  EXPECT_TRUE(message.ends_with(L"\\missing\\bed.stl to write an STL file.")) << message;
}

}  // namespace
