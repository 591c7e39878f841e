/*
 * Builds a cutting tool either from lines of text or from a job stream. For text, ReadPair hands
 * over one name and value at a time: the first pair must give the type, the others go through
 * Values::Apply, and MakeTool builds the mill once the lines have ended. The lines after the first
 * may therefore stand in any order. For a binary file a temporary job is read and its tool is
 * cloned.
 */
#include "shapedepot/jobfile/krtoolimporter.h"

#include <fstream>
#include <map>

#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "cadcam/tools/krmills.h"
#include "misc/files/krfileutils.h"
#include "misc/files/krfstream.h"
#include "misc/hasdecimalcomma.h"
#include "misc/krstringtokenizer.h"
#include "platform/os/files.h"
#include "shapedepot/jobfile/jobfile.h"
#include "shapedepot/krshapedepotint.h"

using misc::krstring;

namespace {

[[noreturn]] void FailImport(const krstring& text) {
  throw misc::krException(0, L"krToolImporter::" + text);
}

// Collects what the text gives until the whole file is read. A member still at -1 was not given,
// and GetDimensions hands that on as it is, so the holder, the arbor and the tool decide what it
// means.
struct Values {
  double holderDiameter = -1, holderHeight = -1, arborDiameter = -1, arborHeight = -1;
  double toolDiameter = -1, fluteLength = -1, shoulderLength = -1, cornerRadius = -1;
  int cornerRadiusType = -1, units = -1;

  // Converts one value into the member that its name stands for. ToolType is not among the names,
  // so a second such line raises like an unknown one.
  void Apply(const krstring& key, const krstring& value) {
    // Tested before the name is looked up, so a decimal comma is what gets reported even if the
    // name is unknown too.
    if (misc::HasDecimalComma(value))
      throw misc::krException(0, L"Decimal comma in the text file: " + key + L" " + value);
    // Holds addresses of members of this very object. Made static, it would keep writing to the
    // first Values ever used.
    const std::map<krstring, double*> numbers = {
        {krToolImporter::KR_PARAM_NAME_HOLDER_DIAMETER, &holderDiameter},
        {krToolImporter::KR_PARAM_NAME_HOLDER_HEIGHT, &holderHeight},
        {krToolImporter::KR_PARAM_NAME_ARBOR_DIAMETER, &arborDiameter},
        {krToolImporter::KR_PARAM_NAME_ARBOR_HEIGHT, &arborHeight},
        {krToolImporter::KR_PARAM_NAME_TOOL_DIAMETER, &toolDiameter},
        {krToolImporter::KR_PARAM_NAME_SHOULDER_LENGTH, &shoulderLength},
        {krToolImporter::KR_PARAM_NAME_FLUTE_LENGTH, &fluteLength},
        {krToolImporter::KR_PARAM_NAME_CORNER_RADIUS, &cornerRadius}};
    if (const auto found = numbers.find(key); found != numbers.end())
      misc::FromString(value, *found->second);
    else if (key == krToolImporter::KR_PARAM_NAME_CORNER_RADIUSTYPE)
      misc::FromString(value, cornerRadiusType);
    else if (key == krToolImporter::KR_PARAM_NAME_UNITS)
      misc::FromString(value, units);
    else
      FailImport(L"ApplyValue: Unknown parameter name found in the text file:" + key);
  }

  cadcam::krTypedRevolvedTool::Dimensions GetDimensions() const {
    const auto own = static_cast<measures::krUnitsFactory::Units>(units);
    return {own,
            toolDiameter,
            fluteLength,
            shoulderLength,
            cadcam::CreateCylindricalHolder(holderDiameter, holderHeight, own),
            cadcam::CreateCylindricalArbor(arborDiameter, arborHeight, own)};
  }
};

// End mills and spherical mills take the dimensions alone: a corner radius or its type in their
// files is read but has no effect.
krToolImporter::Tool MakeTool(const Values& values, const krstring& type) {
  if (type == krToolImporter::KR_END_MILL)
    return misc::MakeAutoPointer<cadcam::krEndMill>(values.GetDimensions());
  if (type == krToolImporter::KR_SPHER_MILL)
    return misc::MakeAutoPointer<cadcam::krSpherMill>(values.GetDimensions());
  // FailImport doesn't return, so from here on the type is a slot mill.
  if (type != krToolImporter::KR_SLOT_MILL)
    FailImport(L"CreateTool: Unknown tool type found in the text file:" + type);
  const auto cornerType = static_cast<cadcam::krCornerRadiusType>(values.cornerRadiusType);
  return misc::MakeAutoPointer<cadcam::krSlotMill>(
      values.GetDimensions().WithoutShank(),
      cadcam::krSlotMill::Corners{values.cornerRadius, values.cornerRadius, cornerType});
}

// The next line with anything in it: a name and a value. False at the end.
bool ReadPair(std::wistream& stream, krstring& key, krstring& value) {
  misc::krStringTokenizer words(L" ", L"\"", true);
  for (std::wstring line; std::getline(stream, line);) {
    // For a line of blanks the search finds nothing and this erases all of it; the next search
    // then gives npos, which plus 1 is 0, so erasing from there is valid on the empty line. Only
    // spaces are trimmed, not tabs.
    line.erase(0, line.find_first_not_of(L' '));
    line.erase(line.find_last_not_of(L' ') + 1);
    if (line.empty()) continue;
    words.Tokenize(line);
    if (words.GetTokenCount() != 2)
      FailImport(L"GetNextPairOfStrings: Unknown text file format on line:" + krstring(line));
    key = words.GetToken(0);
    value = words.GetToken(1);
    return true;
  }
  return false;
}

}  // namespace

krToolImporter::Tool krToolImporter::ImportFromTXT(const misc::krFileName& file) {
  const krstring path = file.GetFullName();
  if (!misc::krFileUtils::FileExists(path)) FailImport(L"ImportFromTXT: File not found: " + path);
  misc::krIFStream stream(path);
  krstring key, value, type;
  // The value of the first pair goes straight into the type; its name is checked next.
  if (!ReadPair(stream, key, type)) FailImport(L"ImportFromTXT: Empty file found: " + path);
  if (key != krToolImporter::KR_PARAM_NAME_TOOL_TYPE)
    FailImport(L"ImportFromTXT: First parameter in the file must be ToolType");
  Values values;
  while (ReadPair(stream, key, value)) values.Apply(key, value);
  return MakeTool(values, type);
}

krToolImporter::Tool krToolImporter::ImportFromBinFile(Units units, std::istream& stream) {
  krShapeDepotInt job(units);
  ReadShapeDepotFromStream(stream, job);
  // The job ends with this method, so the caller gets a clone of its tool.
  return job.tool->Clone();
}

krToolImporter::Tool krToolImporter::ImportFromBinFile(Units units, const misc::krFileName& file) {
  std::ifstream stream;
  // This opens the buffer and not the stream, whose state stays good on failure. The result is the
  // only sign that the file couldn't be opened.
  if (!os::OpenInput(*stream.rdbuf(), file.GetFullName().Wide()))
    FailImport(L"ImportFromBinFile: Bin file not found.");
  return ImportFromBinFile(units, stream);
}
