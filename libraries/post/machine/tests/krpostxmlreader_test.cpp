/*
 * Checks that machine files are read, written and refused as they should be. Pieces of XML are
 * joined by InMachine, stored in a scratch folder and read by Read, since the reader works on
 * files. For the way back, Write prints definitions and ReadWritten reads that text again.
 * Comparisons are made on text: Describe spells out a definition, and settings are compared as
 * printed XML. The last tests call WriteSettings and ReadSettings directly, or look at how
 * defaults and file come together.
 */
#include "post/machine/krpostxmlreader.h"

#include <gtest/gtest.h>
#include <tinyxml.h>

#include <sstream>

#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "post/machine/krpostxmlwriter.h"
#include "post/machine/settingsxml.h"

namespace {

using Modes = krGenericPostDef::DetectionMode;
using Machines = krGenericPostDef::MachineType;
using Point = krGenericPostDef::Point;

constexpr auto kMetric = measures::krUnitsFactory::Metric;
constexpr auto kInch = measures::krUnitsFactory::Inch;

// The data can be replaced to test other versions and units; the default is one that the reader
// accepts.
std::string InMachine(const std::string& definitions,
                      const std::string& data = "version='1.8' units='metric'") {
  return "<machine_definition><machine_data name='m' " + data + "/><post_definition>" + definitions +
         "</post_definition></machine_definition>";
}

// A test that needs default settings hands in a reader of its own.
std::vector<krGenericPostDef> Read(const std::string& text, const krPostXMLReader& reader = {}) {
  const ScratchFolder folder;
  folder.Store("m.xml", text);
  return reader.ReadFromMachineFile(folder.Path("m.xml"));
}

// The root is only there for the writer to append to. ReadWritten takes it off again.
std::string Write(const std::vector<krGenericPostDef>& definitions) {
  TiXmlElement root("root");
  krPostXMLWriter::Append(root, definitions);
  TiXmlPrinter printer;
  root.Accept(&printer);
  return printer.Str();
}

// X is on the table and the others in the head, which matters for the sign of the direction after
// reading. The different limits make a mix-up of axes visible, and Y has no upper end.
const std::string kXYZ =
    "<axis id='X' type='translation' order='first' pos='table' x='1' y='0' z='0' minvalue='-5' maxvalue='5'/>"
    "<axis id='Y' type='translation' order='second' pos='head' x='0' y='1' z='0' minvalue='-6' "
    "maxvalue='inf'/>"
    "<axis id='Z' type='translation' order='third' pos='head' x='0' y='0' z='1' minvalue='-7' maxvalue='7'/>";
const std::string kRotary =
    "<axis id='A' type='rotation' order='first' pos='table' x='1' y='0' z='0' minvalue='-90' maxvalue='90' "
    "rzx='1' rzy='2' rzz='3'/>";
// Stands in front of the definitions of the newer layout. It applies to those behind it until
// another such element follows, so the order of the pieces in a test matters.
const std::string kNewer = "<post_data version='1.0'/>";
// Has two spindles with different directions, so that the "use" element has something to choose.
// Only the saw has a cutting direction.
const std::string kSpindles =
    "<post_settings id='spindles'><post_data detection_mode='manual_mode' machine_type='laser'/>"
    "<machine_dynamics feed_rate='100' rapid_rate='200' tool_change_time='3'/>"
    "<axis id='saw' type='spindle' x='0' y='0' z='1' dx='1' dy='0' dz='0'/>"
    "<axis id='mill' type='spindle' x='0' y='1' z='0'/>" +
    kXYZ + kRotary +
    "<use tool_name='mill' workpiece='table'/><dynamic_direction x='0' y='0' z='-1'/></post_settings>";
// Of the older layout, though it says nothing of its tools.
const std::string kOlder =
    "<post_settings id='older'><post_data detection_mode='autodetect_semiautomatic' machine_type='mill'/>" +
    kXYZ + kRotary + "</post_settings>";
// The empty orxParam counts as settings that are present, though it names none. The transform is
// given row by row, so 10, 20 and 30 form its last column.
const std::string kManual =
    "<post_settings id='manual' detection_mode='manual_mode' machine_type='turn'><transform id='tool' "
    "initialvalue='1,0,0,10,0,1,0,20,0,0,1,30,0,0,0,1'/>" +
    kXYZ + kRotary + "<use tool_name='tool' workpiece_name='part'/><orxParam/></post_settings>";
// B has a value but no order, and W is given twice. Both cases are looked at below.
const std::string kNamed =
    "<post_settings id='named' detection_mode='autodetect_semiautomatic' machine_type='turn'>"
    "<axis id='X' type='translation' order='first'/><axis id='Y' type='translation' order='second'/>"
    "<axis id='Z' type='translation' order='third'/><axis id='C' type='rotation' order='first'/>"
    "<axis id='B' type='rotation' value='45'/><additional_axis id='W' value='12'/><additional_axis id='W' "
    "value='13'/>"
    "</post_settings>";
// Names no axes, but says all that the kinematics leave open.
const std::string kAutomatic =
    "<post_settings id='automatic' detection_mode='autodetect_full' machine_type='mill'>"
    "<transform id='tool2' initialvalue='1,0,0,10,0,1,0,20,0,0,1,30,0,0,0,1'/>"
    "<additional_axis id='W' value='12'/><use tool_name='tool2'/>"
    "<orxParam><param rot_axis_2_output_format_angle_type='custom_values' min='-10' max='350'/></orxParam>"
    "</post_settings>";
// Its second rotation has an order as well as a value, and the workpiece is named without a
// workpiece_name.
const std::string kLaser =
    "<post_settings id='laser' detection_mode='autodetect_semiautomatic' machine_type='laser'>"
    "<axis id='X' type='translation' order='first'/><axis id='Y' type='translation' order='second'/>"
    "<axis id='Z' type='translation' order='third'/><axis id='C' type='rotation' order='first'/>"
    "<axis id='A2' type='rotation' order='second' value='45'/><use workpiece='table'/></post_settings>";

TEST(krPostXMLReader, ReadsBothLayouts) {
  // The spindles come before the element that announces the newer layout and are read as the older
  // one.
  const auto definitions = Read(InMachine(kSpindles + kNewer + kManual + kNamed));
  ASSERT_EQ(definitions.size(), 3);
  const krGenericPostDef &spindles = definitions[0], &manual = definitions[1], &named = definitions[2];
  EXPECT_EQ(spindles.machineType, Machines::Laser);
  EXPECT_EQ(spindles.dynamics->toolChangeTime, 3);
  // The direction of the mill, which the "use" element names, and not that of the saw, which comes
  // first.
  EXPECT_EQ(spindles.spindleDirection, Point(0, 1, 0));
  EXPECT_EQ(spindles.spindles.at(L"saw").cuttingDirection, Point(1, 0, 0));
  EXPECT_EQ(spindles.workpiece, misc::krstring(L"table"));
  EXPECT_EQ(spindles.dynamicDirection, Point(0, 0, -1));
  EXPECT_EQ(spindles.axes[0].direction, Point(-1, 0, 0));  // the table moves against the tool
  // Unlike X, a rotation on the table keeps the direction that the file gives.
  EXPECT_EQ(spindles.axes[3].direction, Point(1, 0, 0));
  EXPECT_EQ(spindles.axes[3].rotationPoint, Point(1, 2, 3));
  EXPECT_EQ(spindles.axes[1].maximum, std::numeric_limits<double>::infinity());

  EXPECT_EQ(manual.id, misc::krstring(L"manual"));
  EXPECT_EQ(manual.transforms.at(L"tool").GetColumn(3), Point(10, 20, 30));
  EXPECT_EQ(manual.axisNames, (std::vector<misc::krstring>{L"X", L"Y", L"Z", L"A"}));
  // The manual definition has an orxParam element and the one with the spindles has none, which
  // the reader keeps apart.
  EXPECT_TRUE(manual.settings && !spindles.settings && manual.additionalAxes.empty());

  EXPECT_EQ(named.axisNames.back(), misc::krstring(L"B"));
  // The value makes B fixed. Its order isn't in the file; it follows C, which has order 0, and so
  // gets 1.
  EXPECT_TRUE(named.axes[4].IsFixed() && named.axes[4].order == 1);
  // W is in the file with 12 and with 13: the second is dropped without an exception.
  ASSERT_EQ(named.additionalAxes.size(), 1);
  EXPECT_EQ(named.additionalAxes[0].second, 12);
}

// What is written, in the place of a machine's file.
std::vector<krGenericPostDef> ReadWritten(const std::string& text) {
  // Cuts off the root that Write has added, from the first '>' to the last '<'. Of
  // "<root><a/></root>" it leaves "<a/>". Unlike InMachine it adds no post_definition, so the
  // written text has to bring its own.
  const size_t start = text.find('>') + 1;
  return Read("<machine_definition><machine_data version='1.8' units='metric'/>" +
              text.substr(start, text.rfind('<') - start) + "</machine_definition>");
}

// Spells out a definition as text, so that a failed comparison shows where two of them differ. A
// field that isn't added here can get lost on the way through the file without being noticed by
// this comparison. Of the settings it tells only whether there are any.
std::string Describe(const krGenericPostDef& definition) {
  std::ostringstream text;
  // Writes each value with a space behind it, so that neighbouring numbers don't run together.
  const auto add = [&](const auto&... values) { ((text << values << ' '), ...); };
  const auto addPoint = [&](const Point& p) { add(p.x, p.y, p.z); };
  // The quotes keep an empty name visible.
  const auto addName = [&](const misc::krstring& name) { add('"' + misc::ToNarrowString(name) + '"'); };
  for (const auto* name :
       {&definition.id, &definition.toolName, &definition.workpieceName, &definition.workpiece}) {
    addName(*name);
  }
  add(int(definition.detectionMode), int(definition.machineType), definition.postDataVersion, "\naxes");
  for (const GenericAxis& axis : definition.axes) {
    addName(axis.name);
    add(int(axis.type), axis.order, int(axis.position), axis.hasLimits, axis.minimum, axis.maximum);
    addPoint(axis.direction), addPoint(axis.rotationPoint);
  }
  for (const auto& [name, value] : definition.additionalAxes) addName(name), add(value);
  add("\ntransforms");
  for (const auto& [name, matrix] : definition.transforms) {
    addName(name);
    for (const double value : matrix.values) add(value);
  }
  add("\nspindles");
  for (const auto& [name, spindle] : definition.spindles) {
    // A missing cutting direction looks the same as a default point here.
    addName(name), addPoint(spindle.direction), addPoint(spindle.cuttingDirection.value_or(Point()));
  }
  addPoint(definition.spindleDirection), addPoint(definition.dynamicDirection.value_or(Point()));
  add("\nformats", definition.settings.has_value());
  for (const auto& axis : definition.outputFormats.axes) add(int(axis.format), axis.min, axis.max);
  if (definition.dynamics) add("\ndynamics", definition.dynamics->feedRate, definition.dynamics->rapidRate);
  return text.str();
}

TEST(krPostXMLWriter, WhatIsWrittenReadsTheSame) {
  // The layouts change twice: older at first, newer after version 1.0 and older again after
  // version 0. The writer has to keep all seven definitions apart in the same way.
  const auto definitions = Read(InMachine(kOlder + kSpindles + kNewer + kManual + kNamed + kAutomatic +
                                          kLaser + "<post_data version='0'/>" + kSpindles));
  const std::string text = Write(definitions);
  const auto again = ReadWritten(text);
  // Equal texts alone would not be enough: something lost in the first writing would be missing
  // from both. That is why each definition is also compared with the one first read.
  EXPECT_EQ(Write(again), text);
  ASSERT_EQ(again.size(), 7);
  for (size_t i = 0; i < again.size(); ++i) EXPECT_EQ(Describe(again[i]), Describe(definitions[i]));
}

TEST(krPostXMLWriter, ADefinitionWithoutModeAndTypeOpensAgain) {
  // A new definition has neither a mode nor a type that was read from a file. The text must still
  // be one that the reader accepts, and the mode then comes back as the full detection.
  const auto again = ReadWritten(Write({krGenericPostDef()}));
  ASSERT_EQ(again.size(), 1);
  EXPECT_EQ(again[0].detectionMode, Modes::AutodetectFull);
  EXPECT_EQ(again[0].machineType, Machines::NotSet);
}

// The text gives no machine type, so the reader has to find it from the axes.
TEST(krPostXMLReader, FiveAxesAreALatheWhenOneIsFixed) {
  // The limits are added to both rotations, A and B.
  const auto read = [](const std::string& limits) {
    std::string axes = kXYZ;
    for (const char* name : {"id='A' order='first' x='1'", "id='B' order='second' x='0'"}) {
      axes += "<axis type='rotation' pos='head' y='0' z='1' rzx='0' rzy='0' rzz='0' " + std::string(name) +
              limits + "/>";
    }
    return Read(
        InMachine(kNewer + "<post_settings detection_mode='manual_mode'>" + axes + "</post_settings>"))[0];
  };
  EXPECT_EQ(read("").machineType, Machines::Mill);
  // A range from -9 to 9 leaves the axes free to turn. In the next case both ends are 9, so they
  // are fixed.
  EXPECT_EQ(read(" minvalue='-9' maxvalue='9'").machineType, Machines::Mill);
  EXPECT_EQ(read(" minvalue='9' maxvalue='9'").machineType, Machines::Turn);
}

TEST(krPostXMLReader, TellsWhatIsWrong) {
  // Puts the content into the newer layout. The mode goes into the text as it is, so that a wrong
  // word can be tried, too.
  const auto settings = [](const std::string& content, const char* mode = "manual_mode") {
    return kNewer + "<post_settings id='a' detection_mode='" + mode + "'>" + content + "</post_settings>";
  };
  // Code 0 means that the text is read. Version and units matter only if there are definitions:
  // without units the empty machine passes, and the one with kManual ends in 5060. Units are
  // matched by case, so "Inch" is refused though "inch" is read below. A lower limit without an
  // upper one is refused, and so is "nan" as a coordinate. The tolerance of 11 shows that 5123
  // from ReadSettings reaches the caller unchanged.
  const struct {
    std::string text;
    unsigned int code;
  } cases[] = {
      {InMachine(kManual, "version='1.4'"), 5059},
      {InMachine(kManual, "version='1.8'"), 5060},
      {InMachine(kManual, "version='1.8' units='Inch'"), 5061},
      {InMachine("", "version='1.8'"), 0},
      {InMachine(settings("", "full")), 5062},
      {InMachine(settings("", "unknown_detection_mode")), 0},
      {InMachine(settings("<axis id='a' type='spindle' x='0' y='0' z='1'/>")), 5133},
      {InMachine(settings("<axis id='a' x='0' y='0' z='1' minvalue='1' maxvalue='2' pos='head'/>")), 5063},
      {InMachine(settings("<axis id='a' x='0' y='0' z='1' minvalue='1' maxvalue='2' order='first'/>")), 5064},
      {InMachine(settings("<axis id='a' x='0' y='0' z='1' minvalue='1' order='first' pos='head'/>")), 2579},
      {InMachine(settings("<axis id='a' x='nan' y='0' z='1' order='first' pos='head'/>")), 2579},
      {InMachine(settings("<axis id='a' x='0' y='0' z='1' order='first' pos='head'/>")), 5116},
      {InMachine(settings(kRotary + kRotary + kRotary)), 5070},
      {InMachine(settings("<orxParam><param pole_angle_tol_degree='11'/></orxParam>")), 5123},
      {InMachine("<post_settings><post_data detection_mode='manual_mode' machine_type='mill'/>"
                 "<use tool_name='t'/></post_settings>"),
       5074},
  };
  for (const auto& [text, code] : cases) {
    EXPECT_EQ(misc::GetExceptionCode([&] { Read(text); }), code) << text;
  }
  // A missing file and a broken one are told apart by their messages.
  EXPECT_EQ(misc::GetException([&] { krPostXMLReader().ReadFromMachineFile(L"missing"); }).GetMessage(),
            misc::krstring(L"Xml file not found."));
  EXPECT_EQ(misc::GetException([&] { Read("<machine"); }).GetMessage(),
            misc::krstring(L"Corrupted Xml file."));
}

std::string WriteSettingsText(const post::krORXParam& settings, const krGenericPostDef& definition) {
  TiXmlElement element("orxParam");
  post::WriteSettings(settings, definition, element);
  TiXmlPrinter printer;
  element.Accept(&printer);
  return printer.Str();
}

// Changes every setting that the text holds, so that none can hide behind its default.
TEST(PostSettings, EachOneGoesThroughTheFile) {
  krGenericPostDef definition;
  // With two rotation axes the formats of both are written, although they are still defaults.
  definition.axes.resize(2);
  for (GenericAxis& axis : definition.axes) axis.type = GenericAxis::Type::Rotation;
  TiXmlElement element("orxParam");
  post::WriteSettings(post::krORXParam(kMetric), definition, element);
  // Leads from each word that default settings write to a different one. A text that isn't in here
  // is taken for a number. If a new setting has a default word that is missing here, it gets the
  // number, which the reader doesn't know as a word, and the comparison at the end fails. The
  // "..." stays, since the direction is in the coordinates.
  const std::map<std::string, std::string> otherWords = {
      {"no_limits", "all_limits"},
      {"between_two_solutions", "third_solution"},
      {"use_first_solution", "use_second_solution"},
      {"smooth_interpolation", "linear_interpolation"},
      {"vectors", "axis"},
      {"use_x_plus", "use_custom"},
      {"no_formating", "custom_values"},
      {"...", "..."},
      {"true", "false"},
      {"false", "true"},
  };
  size_t changed = 0;
  for (auto param = element.FirstChildElement(); param; param = param->NextSiblingElement(), ++changed) {
    // The writer sets the key first, so the first attribute is the setting and min, max or
    // coordinates come behind it.
    TiXmlAttribute* value = param->FirstAttribute();
    const auto word = otherWords.find(value->Value());
    // Has six decimals, as the writer prints numbers. With "1.25" the texts would differ although
    // the values agree.
    value->SetValue(word != otherWords.end() ? word->second : "1.250000");
    const std::string name = value->Name();
    // The exceptions: this one is written with 13 decimals, the next gets the word for no limit,
    // and the count of normals must fit the coordinates set below.
    if (name == "toolpath_tolerance") value->SetValue("0.0000012500000");
    if (name == "filter_max_sweep_angle") value->SetValue("KR_MAX_DOUBLE");
    if (name == "filter_arc_plane_normals") value->SetValue("2");
    const auto set = [&](const char* attribute, const char* number) {
      param->SetAttribute(attribute, number);
    };
    // The start translation is now use_custom and needs a direction, which its default doesn't
    // have. New attributes go behind the key in the order x, y, z, just as the writer puts them.
    if (name == "solution_for_start_translation" || name == "additional_retract_direction") {
      set("x", "0.000000"), set("y", "3.000000"), set("z", "4.000000");
    } else if (name == "filter_arc_plane_normals") {
      for (const char* attribute : {"x0", "y0", "z0", "x1", "y1", "z1"}) set(attribute, "0.500000");
    } else if (name.starts_with("rot_axis")) {
      set("min", "-90.000000"), set("max", "270.000000");
    }
  }
  // The 44 settings of CodeSettings and two output formats. A setting added there changes this
  // number.
  EXPECT_EQ(changed, 46);
  TiXmlPrinter printer;
  element.Accept(&printer);
  // Starts from defaults, so a setting that the reader misses is written with its old value and
  // spoils the comparison. The output formats of the definition are replaced by the read ones
  // before they are written again.
  post::krORXParam settings(kMetric);
  post::ReadSettings(element, settings, definition.outputFormats);
  EXPECT_EQ(WriteSettingsText(settings, definition), printer.Str());
  // The text shows only that the word came back; this shows that it became the value for no limit.
  EXPECT_EQ(settings.filterMaxSweepAngle, post::krORXParam::NoLimit);
}

TEST(PostSettings, JobsDefaultsComeInTheUnitsOfTheMachine) {
  krPostXMLReader reader;
  // The defaults are metric, while the machine below is in inches.
  reader.SetDefaultSettings(post::krORXParam::MakeJobDefaults(kMetric, {}));
  const std::string definition = kNewer +
                                 "<post_settings id='a' detection_mode='autodetect_full'><orxParam>"
                                 "<param interpolation_step='7' angle_change_limit='8' filter_arcs='false'/>"
                                 "<param auto_angle_pair='no'/></orxParam></post_settings>";
  const post::krORXParam settings =
      *Read(InMachine(definition, "units='inch' version='1.8'"), reader)[0].settings;
  EXPECT_EQ(settings.GetUnits(), kInch);
  // The default of 5 mm becomes about 0.197 inches.
  EXPECT_NEAR(settings.interpolationDist, 5 / 25.4, 1e-12);
  // Not named in the file, so it comes from the job's defaults.
  EXPECT_EQ(settings.machineLimits, post::krORXParam::MachineLimits::All);
  EXPECT_EQ(settings.angleChangeLimit, 8);
  // The file says 7, but angle_change_limit comes earlier in the list of settings and is the one
  // taken from that element. The step keeps its default, and so does filter_arcs.
  EXPECT_EQ(settings.interpolationStep, 3);  // an element holds one setting
  EXPECT_TRUE(settings.filterArcs);
  // The word "no" isn't "true", and for this kind of flag that means false.
  EXPECT_FALSE(settings.autoAnglePair);
}

}  // namespace
