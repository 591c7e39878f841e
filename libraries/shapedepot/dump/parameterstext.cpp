/*
 * Writes a parameter object as indented text by walking its table of values. WriteTable opens a
 * block and hands each value to WriteValue, which writes simple kinds as one line and sends the
 * rest through WriteNested to WriteContent. WriteContent calls WriteTable or WriteList for nested
 * data, so the depth of the text follows that of the data. WriteLine and WriteNested catch what
 * fails inside them and put a failure text in its place, so the lines after it can still follow.
 */
#include "shapedepot/dump/parameterstext.h"

#include "mathdef/krboundingbox.h"
#include "mathdef/krcoordinatesystem.h"
#include "mathdef/krmatrix.h"
#include "misc/streams/krindentedtxtwriter.h"
#include "misc/threads/krfloatingpointstate.h"
#include "params/kr5axparams.h"
#include "params/krparamstable.h"

namespace {

using krtpengine::krDumpForm;
using krtpengine::krParamsTable;
using krtpengine::krParamsValue;
using krtpengine::krValueKind;
using misc::krstring;
using Writer = misc::krIndentedTxtWriter;
using Point2 = cadcam::krTPoint2d<double>;
using Point3 = cadcam::krTPoint3d<double>;
using Box2 = cadcam::kr2dBoundingBox<double>;
using Matrix = cadcam::krMatrix<double, 4, 4>;

const wchar_t kFailure[] = L"exception catched";

// A block's lines stand one level deeper, also when writing one of them fails.
class Block {
 public:
  Block(Writer& writer, const krstring& name) : writer_(writer) { writer.BeginClass(name); }
  // This also runs while an exception unwinds, so the level is closed before WriteNested writes
  // its failure text.
  ~Block() { writer_.EndClass(); }

 private:
  Writer& writer_;
};

// A line with a value that may fail to be read.
template <class Read>
void WriteLine(Writer& writer, const krstring& key, Read read) {
  try {
    // read() runs before WriteParam is entered, so a value that can't be read has not yet written
    // its key, and the handler writes the line once.
    writer.WriteParam(key, read());
  } catch (...) {
    writer.WriteParam(key, kFailure);
  }
}

// A line that goes on with what the function writes: a block, or another key with its value.
template <class Write>
void WriteNested(Writer& writer, const krstring& key, Write write) {
  // The key is out before write() runs, so the handler adds only the failure text. What write()
  // put out before it failed stays.
  writer.WriteKey(key);
  try {
    write();
  } catch (...) {
    writer.WriteRaw(kFailure);
  }
  writer.MarkLineStart();
}

void WriteBlock(Writer& writer, const Point2& p) {
  Block block(writer, L"krTPoint2d");
  writer.WriteParam(L"Length2", p.SquaredLength());
  writer.WriteParam(L"x", p.x);
  writer.WriteParam(L"y", p.y);
}

void WriteBlock(Writer& writer, const Point3& p) {
  Block block(writer, L"krTPoint3d");
  writer.WriteParam(L"IsExactlyZero", p == Point3());
  writer.WriteParam(L"Length2", p.SquaredLength());
  writer.WriteParam(L"ToString", misc::ToString(p));
  writer.WriteParam(L"x", p.x);
  writer.WriteParam(L"y", p.y);
  writer.WriteParam(L"z", p.z);
}

void WriteBlock(Writer& writer, const Matrix& matrix) {
  Block block(writer, L"krMatrix");
  writer.WriteParam(L"Data", misc::ToString(matrix));
  writer.WriteParam(L"IsHomogenous", true);
}

// An empty box has no center and no sizes: these lines show the failure.
void WriteBlock(Writer& writer, const Box2& box) {
  Block block(writer, L"kr2dBoundingBox");
  // read() is evaluated before WriteBlock is entered, so a corner or center that can't be computed
  // leaves the failure text behind its key and no half-written block.
  const auto writePoint = [&](const wchar_t* key, auto read) {
    WriteNested(writer, key, [&] { WriteBlock(writer, read()); });
  };
  // The keys are in alphabetical order, and some share a value: BottomLeftCorner repeats Min,
  // TopRightCorner repeats Max, and Width and Height repeat SizeX and SizeY.
  const auto getMin = [&] { return box.min; };
  const auto getMax = [&] { return box.max; };
  const auto getWidth = [&] { return box.GetSizeX(); };
  const auto getHeight = [&] { return box.GetSizeY(); };
  writePoint(L"BottomLeftCorner", getMin);
  writePoint(L"Center", [&] { return box.GetCenter(); });
  WriteLine(writer, L"DiagonalLength", [&] { return box.GetDiagonalLength(); });
  WriteLine(writer, L"Height", getHeight);
  writer.WriteParam(L"IsInitialized", box.IsInitialized());
  writer.WriteParam(L"IsLine", box.IsDegenerate());
  writer.WriteParam(L"IsSinglePoint", box.min == box.max);
  writePoint(L"Max", getMax);
  writer.WriteParam(L"MaxX", box.max.x);
  writer.WriteParam(L"MaxY", box.max.y);
  writePoint(L"Min", getMin);
  writer.WriteParam(L"MinX", box.min.x);
  writer.WriteParam(L"MinY", box.min.y);
  writePoint(L"Size", [&] { return Point2(box.GetSizeX(), box.GetSizeY()); });
  WriteLine(writer, L"SizeX", getWidth);
  WriteLine(writer, L"SizeY", getHeight);
  writePoint(L"TopRightCorner", getMax);
  writer.WriteParam(L"ToString", misc::ToString(box));
  WriteLine(writer, L"Width", getWidth);
}

// Nothing checks the type here. The kind in the table must match what really stands at the
// address.
template <class T>
const T& As(const void* address) {
  return *static_cast<const T*>(address);
}

krstring GetEnumText(const krParamsValue& value, const void* address) {
  int number;
  // The object there has its own enumeration type, so its bytes are copied instead of being read
  // through an int reference. The enumeration must therefore be as wide as an int.
  std::memcpy(&number, address, sizeof number);
  return value.GetEnumText(number);
}

void WriteTable(Writer& writer, const krParamsTable& table, const void* object);

void WriteContent(Writer& writer, const krParamsValue& value, const void* address);

// Enumeration values are numbered keys; other elements stand in a block of their own.
void WriteList(Writer& writer, const krParamsValue& value, const void* address) {
  const krtpengine::krParamsList& list = value.GetList();
  const size_t size = list.getSize(address);
  // A list with the key Mode and two elements gives Mode0 and Mode1. An empty one leaves only the
  // key that WriteNested wrote, whereas an empty list of another kind still shows its Collection
  // block.
  if (list.element.kind == krValueKind::Enum) {
    for (size_t i = 0; i < size; ++i) {
      writer.WriteParam(value.key + misc::ToString(i),
                        GetEnumText(list.element, list.GetElement(address, i)));
    }
    return;
  }
  Block block(writer, L"Collection");
  for (size_t i = 0; i < size; ++i) {
    writer.WriteKey(L"Item#" + misc::ToString(i));
    // Elements have no handler of their own. A failure that nothing deeper catches ends the list
    // and shows up in the WriteNested around it.
    WriteContent(writer, list.element, list.GetElement(address, i));
    writer.MarkLineStart();
  }
}

// What stands on a value's line behind its key, for values that are more than a text.
void WriteContent(Writer& writer, const krParamsValue& value, const void* address) {
  switch (value.kind) {
    case krValueKind::Size:
      return writer.WriteParam(L"Data", As<size_t>(address));
    case krValueKind::Point2:
      return WriteBlock(writer, As<Point2>(address));
    case krValueKind::Point3:
    case krValueKind::Direction3:
      return WriteBlock(writer, As<Point3>(address));
    case krValueKind::Box2:
      return WriteBlock(writer, As<Box2>(address));
    case krValueKind::Matrix:
      return WriteBlock(writer, As<Matrix>(address));
    case krValueKind::Frame:
    case krValueKind::Class:
    case krValueKind::Record:
      return WriteTable(writer, value.GetTable(), address);
    case krValueKind::List:
      return WriteList(writer, value, address);
    case krValueKind::Pointer:
      // The address is taken as that of the pointee. When it is null, a Required value shows the
      // failure text and the others leave their key with nothing behind it.
      if (address) return WriteContent(writer, value.GetPointee(), address);
      if (value.dumpForm == krDumpForm::Required) writer.WriteRaw(kFailure);
      return;
    case krValueKind::Enum:
      return writer.WriteParam(value.key, GetEnumText(value, address));
    default:  // the numbers of a list
      // Whatever has no case above is read as a double, so a new kind of list element or pointee
      // that isn't a double needs its own case.
      return writer.WriteParam(L"Data", As<double>(address));
  }
}

void WriteValue(Writer& writer, const krstring& key, const krParamsValue& value, const void* object) {
  krtpengine::krValueBuffer buffer;
  // Find is put off until the lambda is called, which the cases of the switch do inside the try of
  // WriteLine or WriteNested. The buffer lives until this call is over, so an address into it
  // stays valid while the text is written.
  const auto find = [&] { return value.Find(object, buffer); };
  // Another description takes over under the same key, and the address found here becomes the
  // object in which it looks up its value.
  if (value.dumped) return WriteValue(writer, key, *value.dumped, find());
  // The value isn't even read.
  if (value.dumpForm == krDumpForm::KeyOnly) return WriteNested(writer, key, [] {});
  // List is chosen here only to reach the default branch; WriteContent goes by the real kind
  // again. An enumeration with the key Mode thus gets its key from WriteNested and once more, with
  // its text, from WriteContent.
  switch (value.dumpForm == krDumpForm::KeyTwice ? krValueKind::List : value.kind) {
    case krValueKind::Bool:
      return WriteLine(writer, key, [&] { return As<bool>(find()); });
    case krValueKind::Int:
      return WriteLine(writer, key, [&] { return As<int>(find()); });
    case krValueKind::UInt:
      return WriteLine(writer, key, [&] { return As<unsigned int>(find()); });
    case krValueKind::Text:
      return WriteLine(writer, key, [&] { return As<krstring>(find()); });
    case krValueKind::Enum:
      return WriteLine(writer, key, [&] { return GetEnumText(value, find()); });
    case krValueKind::Length:
    case krValueKind::Feed:
    case krValueKind::Area:
    case krValueKind::Angle:
    case krValueKind::Number:
      return WriteLine(writer, key, [&] { return As<double>(find()); });
    default:
      return WriteNested(writer, key, [&] { WriteContent(writer, value, find()); });
  }
}

void WriteTable(Writer& writer, const krParamsTable& table, const void* object) {
  Block block(writer, table.name);
  // The order of the table is the order of the text.
  for (const krParamsValue& value : table.values) WriteValue(writer, value.key, value, object);
}

}  // namespace

void krGeoSaver::SaveParametersText(std::wostream& stream, const kr5axParams& given) {
  // Some values that follow from others have none here, such as the size of an empty box.
  const misc::krFloatingPointState hostState;
  // hostState is declared before all else, so it is destroyed last, after the writer and the copy.
  misc::ResetFloatingPoint();
  // UnifyUnits changes the object, so it works on a copy and the caller's parameters keep their
  // units.
  kr5axParams params = given;
  params.UnifyUnits();
  Writer writer(&stream);
  WriteTable(writer, params.GetTable(), &params);
}
