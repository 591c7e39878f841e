/*
 * Fills parameters from a text file of names and values, or from a binary job. Each line of text
 * goes to ApplyValue, which finds the name in a table and calls the setter there. Text touches
 * only the parameters that it names, and an error midway leaves the earlier lines applied. A
 * binary job is read into a job of its own first, and its parameters then replace the caller's as
 * a whole.
 */
#include "shapedepot/jobfile/kr5axparamsimporter.h"

#include <algorithm>

#include "misc/files/krfileutils.h"
#include "misc/files/krfstream.h"
#include "misc/hasdecimalcomma.h"
#include "misc/krstringtokenizer.h"
#include "params/kr2dcontainmentparams.h"
#include "params/kr5axparams.h"
#include "params/krfirstentry.h"
#include "params/krlinkparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "platform/os/files.h"
#include "shapedepot/jobfile/jobfile.h"
#include "shapedepot/krshapedepotint.h"

namespace {

using Params = kr5axParams;

// Becomes what the setter takes: a number, true for 1, or the choice with that number.
class Value {
 public:
  explicit Value(const misc::krstring& text) : text_(text) {}
  // The setter's parameter type picks the operator at compile time: the text "2" becomes 2.0 for a
  // double, false for a bool and the choice with number 2 for an enumeration.
  operator double() const { return Read<double>(); }
  operator bool() const { return Read<int>() == 1; }
  template <class Choice>
    requires std::is_enum_v<Choice>
  operator Choice() const {
    return Choice(Read<int>());
  }

 private:
  template <class T>
  T Read() const {
    T value;
    misc::FromString(text_, value);
    return value;
  }
  misc::krstring text_;
};

struct Setting {
  const wchar_t* name;
  void (*apply)(Params& params, const Value& value);
};

// The setter may be a chain such as GetLinkParams().SetClearanceType, as the macro only puts
// params and a dot before it.
#define KR_VALUE(name, Setter) {name, [](Params& params, const Value& value) { params.Setter(value); }}
// Changes one coordinate of a copy and sets the whole point again, so the other two keep their
// values. With the point at (1, 2, 3), a Y of 5 gives (1, 5, 3); the three lines may come in any
// order, and some may be absent.
#define KR_COORDINATE(name, Point, axis)          \
  {name, [](Params& params, const Value& value) { \
     auto point = params.Get##Point();            \
     point.axis = value;                          \
     params.Set##Point(point);                    \
   }}
const Setting kSettings[] = {
    KR_VALUE(L"CutType", SetCurCutType),
    KR_VALUE(L"MachiningAngleInXY", SetParallelMachAngleInYX),
    KR_VALUE(L"MachiningAngleFromZ", SetParallelMachAngleFromZ),
    KR_VALUE(L"MachiningType", SetCurMachType),
    KR_VALUE(L"StockRemain", SetStockRemain),
    KR_VALUE(L"MaximumDistance", SetDistance),
    KR_VALUE(L"MaximumStepover", SetMaxStepoverDistance),
    KR_VALUE(L"CutTolerance", SetCutTolerance),
    KR_VALUE(L"UseStartPoint", SetStartPosFlag),
    KR_VALUE(L"StartPointSelectionType", SetStartPointSelectionType),
    KR_COORDINATE(L"StartPointX", StartPosition, x),
    KR_COORDINATE(L"StartPointY", StartPosition, y),
    KR_COORDINATE(L"StartPointZ", StartPosition, z),
    KR_VALUE(L"FlipStepOver", SetReverseCutsFlg),
    KR_VALUE(L"FeedRate", SetFeedRate),
    KR_VALUE(L"PlungeFeedRate", SetPlungeFeedRate),
    KR_VALUE(L"RetractFeedRate", SetRetractFeedRate),
    KR_VALUE(L"UseRapidFeedRate", SetRapidFeedFlg),
    KR_VALUE(L"RapidFeedRate", SetRapidFeedrate),
    KR_VALUE(L"ClearanceType", GetLinkParams().SetClearanceType),
    KR_VALUE(L"ClearanceAxis", GetLinkParams().SetClearanceAxis),
    KR_VALUE(L"ClearanceHeight", GetLinkParams().SetClearancePlaneHeight),
    KR_VALUE(L"FirstEntryType", GetLinkParams().GetFirstEntry().SetType),
    KR_VALUE(L"2dContainmentParamsIsUsedFlg", Get2dContainmentParams().SetIsUsedFlg),
    KR_VALUE(L"CurOutputType", GetToolAxisControlParams().SetCurOutputType),
    KR_VALUE(L"CuttingAreaType", SetCuttingAreaType),
    KR_COORDINATE(L"LimitPoint1X", LimitPoint1, x),
    KR_COORDINATE(L"LimitPoint1Y", LimitPoint1, y),
    KR_COORDINATE(L"LimitPoint1Z", LimitPoint1, z),
    KR_COORDINATE(L"LimitPoint2X", LimitPoint2, x),
    KR_COORDINATE(L"LimitPoint2Y", LimitPoint2, y),
    KR_COORDINATE(L"LimitPoint2Z", LimitPoint2, z),
};

void ApplyValue(const misc::krstring& key, const misc::krstring& value, Params& params) {
  const auto setting = std::find_if(std::begin(kSettings), std::end(kSettings),
                                    [&](const Setting& candidate) { return key == candidate.name; });
  // Both checks run before the setter, so a refused line changes nothing itself.
  if (setting == std::end(kSettings))
    throw misc::krException(
        0, L"kr5axParamsImporter::ApplyValue: Unknown parameter name found in the text file:" + key);
  if (misc::HasDecimalComma(value))
    throw misc::krException(0, L"Decimal comma in the text file: " + key + L" " + value);
  setting->apply(params, Value(value));
}

}  // namespace

void kr5axParamsImporter::ImportFromTXT(kr5axParams& params, const misc::krFileName& file) {
  const misc::krstring path = file.GetFullName();
  if (!misc::krFileUtils::FileExists(path))
    throw misc::krException(0, L"kr5axParamsImporter::ImportFromTXT: File not found: " + path);
  misc::krStringTokenizer words(L" ", L"\"", true);
  misc::krIFStream stream(path);
  for (std::wstring line; std::getline(stream, line);) {
    words.Tokenize(line);
    // Empty lines and those of spaces alone are skipped; any other line must give exactly two
    // words.
    if (line.find_first_not_of(L' ') == line.npos) continue;
    if (words.GetTokenCount() != 2)
      throw misc::krException(0, L"kr5axParamsImporter::ImportFromTXT: Unknown text file format.");
    // Applied at once, so if a name comes twice the later line holds.
    ApplyValue(words.GetToken(0), words.GetToken(1), params);
  }
}

void kr5axParamsImporter::ImportFromBinFile(kr5axParams& params, std::istream& stream) {
  // The caller's units are what the job starts with. Its parameters aren't touched until reading
  // has succeeded, so an exception leaves them as they were.
  krShapeDepotInt job(params.GetUnits());
  ReadShapeDepotFromStream(stream, job);
  params = job.params;
}

void kr5axParamsImporter::ImportFromBinFile(kr5axParams& params, const misc::krFileName& file) {
  std::ifstream stream;
  // The file is opened on the stream's buffer, which doesn't set the stream's own state on
  // failure; only the returned value tells.
  if (!os::OpenInput(*stream.rdbuf(), file.GetFullName().Wide()))
    throw misc::krException(0, L"kr5axParamsImporter::ImportFromBinFile: Bin file is not found.");
  ImportFromBinFile(params, stream);
}
