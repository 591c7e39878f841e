/*
 * Writes a slicing job with its parameters and, if there is one, its result to an XML file and
 * reads it back. Saving goes through Writer, which puts out elements while walking the data;
 * loading builds the whole document with TinyXML and picks elements from it. Names and nesting of
 * elements are therefore stated twice, in a Write and a Read function, and have to change
 * together. Saving works on a replacement file and loading on copies, which take effect only at
 * the end.
 */
#include "meshtools/slicing/krrotaryslicenotoolserializer.h"

#include <tinyxml.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfileutils.h"
#include "misc/files/krfstream.h"
#include "misc/parsenumber.h"
#include "misc/streams/krxmlfile.h"

namespace meshtools {
namespace {

using Params = krRotarySliceNoToolParams;
using PrivateParams = krRotarySliceNoToolPrivateParams;
using Result = krRotarySliceNoToolResult;
using Units = measures::krUnitsFactory;
using Point2d = cadcam::krTPoint2d<double>;
using Point3d = cadcam::krTPoint3d<double>;

// The place in this list is the value of CutType: WriteCut looks names up by it, and ReadCut turns
// the place back into a type. So the order has to be that of the enum, and a changed name makes
// ReadCut refuse files with the former one.
constexpr const wchar_t* kTypeNames[] = {
    L"Open", L"Closed", L"Closed Inside", L"Closed Outside", L"360 Deg", L"360 Deg Below", L"360 Deg Above",
};

[[noreturn]] void Fail(const wchar_t* operation, const misc::krstring& reason) {
  throw misc::krException(
      0, misc::krstring(L"meshtools::krRotarySliceNoToolSerializerInt::") + operation + L": " + reason);
}

// Elements on lines of their own, each level one tab farther in.
class Writer {
 public:
  explicit Writer(std::wostream& stream) : stream_(stream) {}

  // Open and Close have to come in pairs, as the depth is only counted: Open indents and then goes
  // one level in, Close goes one level out and then indents, so both tags stand in the same
  // column.
  void Open(const wchar_t* name) { Indent(level_++) << L'<' << name << L">\n"; }
  void Close(const wchar_t* name) { Indent(--level_) << L"</" << name << L">\n"; }
  template <class Value>
  void WriteValue(const wchar_t* name, const Value& value) {
    // Values go out as they are, without escaping, so text has to be free of quotes and markup
    // characters. A bool comes out as 1 or 0, which ReadFlag takes.
    Indent(level_) << L'<' << name << L" value=\"" << value << L"\" />\n";
  }
  // One attribute for each letter.
  void WriteValues(const wchar_t* name, std::wstring_view letters, std::initializer_list<double> values) {
    Indent(level_) << L'<' << name;
    for (size_t i = 0; i < letters.size(); ++i)
      stream_ << L' ' << letters[i] << L"=\"" << values.begin()[i] << L'"';
    stream_ << L" />\n";
  }
  void WritePoint(const wchar_t* name, const Point2d& p) { WriteValues(name, L"xy", {p.x, p.y}); }
  void WritePoint(const wchar_t* name, const Point3d& p) { WriteValues(name, L"xyz", {p.x, p.y, p.z}); }
  void WriteContour(const wchar_t* name, const Params::Contour& contour) {
    // No contour gives no element, while a contour without points gives an empty one, so that
    // reading can tell the two apart.
    if (!contour) return;
    Open(name);
    for (const Point2d& point : contour->GetPoints()) WritePoint(L"Point", point);
    Close(name);
  }
  void WriteMesh(const wchar_t* name, const Params::Mesh& mesh) {
    if (!mesh) return;
    // CDATA keeps the line ends of the STL text, which GetMeshText has to put back into plain
    // text.
    Indent(level_) << L'<' << name << L"><![CDATA[";
    cadcam::krSTLWriter::WriteAscii(stream_, *mesh, false);
    stream_ << L"]]></" << name << L">\n";
  }

 private:
  std::wostream& Indent(int level) {
    for (; level > 0; --level) stream_ << L'\t';
    return stream_;
  }

  std::wostream& stream_;
  int level_ = 0;
};

void WriteParams(Writer& writer, const Params& params) {
  // One unit stands for the whole file. It comes from the mesh to be sliced or else from the floor
  // mesh; without either, nothing is written, and ReadUnits takes Metric.
  const Params::Mesh& measured =
      params.GetMeshToBeSliced() ? params.GetMeshToBeSliced() : params.GetFloorMesh();
  if (measured) writer.WriteValue(L"Units", measured->GetUnits() == Units::Inch ? L"Inch" : L"Metric");
  writer.WriteMesh(L"FloorMesh", params.GetFloorMesh());
  writer.WriteContour(L"FloorContour", params.GetFloorContour());
  writer.WriteMesh(L"MeshToBeSliced", params.GetMeshToBeSliced());
  writer.WritePoint(L"RotaryAxisBasePoint", params.GetRotaryAxisBasePoint());
  writer.WritePoint(L"RotaryAxisDirection", params.GetRotaryAxisDirection());
  writer.WriteValue(L"FirstFloorOffset", params.GetFirstFloorOffset());
  writer.WriteValue(L"FloorOffsetStep", params.GetFloorOffsetStep());
  writer.WriteValue(L"Tolerance", params.GetTolerance());
  writer.WriteValue(L"LineConnectTolerance", params.GetLineConnectTolerance());
}

void WriteParams(Writer& writer, const PrivateParams& params) {
  // The cast picks the overload for the public parameters; without it the function would call
  // itself without end.
  WriteParams(writer, static_cast<const Params&>(params));
  writer.WriteValue(L"IgnoreCutDirection", params.IgnoreCutDirection);
  writer.WriteMesh(L"ShroudMesh", params.ShroudMesh);
  writer.WriteContour(L"ShroudContour", params.ShroudContour);
  writer.WriteValue(L"ShroudOffset", params.ShroudOffset);
  writer.WriteValue(L"NumberSlicingSteps", params.NumberSlicingSteps);
}

template <class Element, class WriteElement>
void WriteList(Writer& writer, const wchar_t* name, const wchar_t* elementName,
               const std::vector<Element>& list, const WriteElement& writeElement) {
  // Written for an empty list, too, since reading demands Points and Layers even if nothing is in
  // them.
  writer.Open(name);
  for (const Element& element : list) {
    writer.Open(elementName);
    writeElement(element);
    writer.Close(elementName);
  }
  writer.Close(name);
}

void WriteCut(Writer& writer, const Result::Cut& cut) {
  const auto type = static_cast<size_t>(cut.Type);
  // Checked before it becomes an index. Save hasn't committed its file at this point, so a cut of
  // unknown type leaves the old one.
  if (type >= std::size(kTypeNames)) Fail(L"WriteResult", L"Unknown type");
  writer.WriteValue(L"Type", kTypeNames[type]);
  if (cut.Parent) writer.WriteValue(L"Parent", *cut.Parent);
  if (cut.Partner) writer.WriteValue(L"Partner", *cut.Partner);
  WriteList(writer, L"Points", L"Point", cut.Points, [&](const CutPoint& point) {
    writer.WritePoint(L"Location", point.position);
    writer.WriteValues(L"Parametric", L"uv", {point.u, point.v});
    writer.WritePoint(L"Normal", point.normal);
  });
}

void WriteResult(Writer& writer, const Result& result) {
  writer.Open(L"Result");
  WriteList(writer, L"Layers", L"Layer", result.Layers, [&](const Result::Layer& layer) {
    writer.WriteValue(L"OffsetBlendValue", layer.OffsetBlendValue);
    writer.Open(L"Contour");
    WriteList(writer, L"Points", L"Point", layer.Contour, [&](const Result::ContourPoint& point) {
      writer.WritePoint(L"Location", point.Location);
      writer.WriteValues(L"Parametric", L"v", {point.Parametric});
    });
    writer.Close(L"Contour");
    WriteList(writer, L"Cuts", L"Cut", layer.Cuts, [&](const Result::Cut& cut) { WriteCut(writer, cut); });
  });
  writer.Close(L"Result");
}

// Widens text as it is read, so that that of a large mesh isn't there in wide characters, too.
class TextBuffer : public std::wstreambuf {
 public:
  // Holds only a view, so the text has to outlive the buffer; ReadMesh declares them in that
  // order.
  explicit TextBuffer(std::string_view text) : rest_(text) {}

 protected:
  int_type underflow() override {
    // The stream asks for more when a block is used up: 10000 characters come as 4096, 4096 and
    // 1808, then the end is told. Each char becomes one wide character, with no decoding.
    const size_t count = std::min(rest_.size(), std::size(block_));
    if (count == 0) return traits_type::eof();
    std::copy_n(rest_.begin(), count, block_);
    rest_.remove_prefix(count);
    setg(block_, block_, block_ + count);
    return traits_type::to_int_type(block_[0]);
  }

 private:
  std::string_view rest_;
  wchar_t block_[4096];
};

// For elements that have to be there; what may be missing is looked up with FirstChildElement or
// ReadIfThere.
const TiXmlElement& GetChild(const TiXmlElement& element, const char* name) {
  const TiXmlElement* child = element.FirstChildElement(name);
  if (!child) Fail(L"Load", misc::krstring(L"No such node (") + name + L")");
  return *child;
}

const char* GetAttribute(const TiXmlElement& element, const char* name) {
  const char* text = element.Attribute(name);
  if (!text) Fail(L"Load", misc::krstring(L"No such node (") + element.Value() + L"." + name + L")");
  return text;
}

[[noreturn]] void FailForValue(std::string_view text, const wchar_t* type) {
  Fail(L"Load", misc::krstring(L"conversion of data to type ") + type + L" failed: " + std::string(text));
}

template <class Value>
Value ReadValue(const TiXmlElement& element, const char* name = "value") {
  std::string_view text = GetAttribute(element, name);
  constexpr const char* kBlanks = " \t\r\n";
  // Text with blanks around it, such as " 1.5 ", becomes 1.5. Text of nothing but blanks ends up
  // empty: the first search finds nothing and min takes all away, then the second gives npos, and
  // adding 1 makes that 0.
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  Value value;
  if (!ParseNumber(text, value)) FailForValue(text, std::is_integral_v<Value> ? L"integer" : L"double");
  return value;
}

bool ReadFlag(const TiXmlElement& element) {
  // Compared as it stands: unlike numbers, flags may not have blanks around them.
  const std::string_view text = GetAttribute(element, "value");
  if (text == "1" || text == "true") return true;
  if (text == "0" || text == "false") return false;
  FailForValue(text, L"bool");
}

Point2d ReadPoint2d(const TiXmlElement& element) {
  return {ReadValue<double>(element, "x"), ReadValue<double>(element, "y")};
}

Point3d ReadPoint3d(const TiXmlElement& element) {
  return {ReadValue<double>(element, "x"), ReadValue<double>(element, "y"), ReadValue<double>(element, "z")};
}

// Child elements may have any name.
template <class Function>
void ForEachChild(const TiXmlElement& element, const Function& function) {
  for (auto* child = element.FirstChildElement(); child; child = child->NextSiblingElement())
    function(*child);
}

Units::Units ReadUnits(const TiXmlElement& root) {
  const TiXmlElement* element = root.FirstChildElement("Units");
  // A missing element means Metric, but an existing one has to name its unit exactly.
  const std::string_view name = element ? GetAttribute(*element, "value") : "Metric";
  if (name == "Metric") return Units::Metric;
  if (name == "Inch") return Units::Inch;
  Fail(L"ReadUnits", L"Unknown units");
}

// Other programs save such a file with comments, and with plain text in place of CDATA. All blanks and line
// ends of that have become single blanks, but the name of a solid goes on to the end of its line.
std::string GetMeshText(const TiXmlElement& element) {
  // The pieces of text are put together in order, because a comment splits them into several
  // nodes. Nodes that aren't text are passed over.
  std::string all;
  for (const TiXmlNode* node = element.FirstChild(); node; node = node->NextSibling()) {
    if (!node->ToText()) continue;
    if (node->ToText()->CDATA()) {
      all += node->ValueStr();
      continue;
    }
    // The blank in front lets a keyword at the very start be found, too.
    std::string text = ' ' + node->ValueStr();
    for (const char* word : {" facet ", " outer ", " vertex ", " endloop", " endfacet", " endsolid"}) {
      // Only the blank before the word becomes a line end, so "solid a facet normal 0 0 1 outer
      // loop" is parted before facet and before outer. The search goes on at the same place, where
      // nothing matches any longer.
      for (size_t at = text.find(word); at != text.npos; at = text.find(word, at)) text[at] = '\n';
    }
    all += text;
  }
  return all;
}

Params::Mesh ReadMesh(const TiXmlElement& element, Units::Units units) {
  const std::string text = GetMeshText(element);
  TextBuffer buffer(text);
  std::wistream stream(&buffer);
  // STL text has no unit of its own, so the mesh gets that of the file.
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  cadcam::krSTLReader::ReadTextStream(stream, *mesh);
  // No triangles are right for an empty mesh, but if the text has the word facet, there was
  // something in it that reading didn't take in.
  if (mesh->GetNumberOfTriangles() == 0 && text.find("facet") != text.npos)
    Fail(L"Load", misc::krstring(L"no triangles in the text of ") + element.Value());
  return mesh;
}

Params::Contour ReadContour(const TiXmlElement& element) {
  auto contour = misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>();
  ForEachChild(element, [&](const TiXmlElement& point) { contour->AddPoint(ReadPoint2d(point)); });
  return contour;
}

using Element = const TiXmlElement&;

template <class Read>
void ReadIfThere(Element root, const char* name, const Read& read) {
  // Without such an element read isn't called and the parameter keeps its value. Of several with
  // the same name the first counts.
  if (const TiXmlElement* element = root.FirstChildElement(name)) read(*element);
}

void ReadParams(Element root, Params& params) {
  const Units::Units units = ReadUnits(root);
  const auto readIfThere = [&](const char* name, const auto& read) { ReadIfThere(root, name, read); };
  readIfThere("FloorMesh", [&](Element element) { params.SetFloorMesh(ReadMesh(element, units)); });
  readIfThere("FloorContour", [&](Element element) { params.SetFloorContour(ReadContour(element)); });
  readIfThere("MeshToBeSliced", [&](Element element) { params.SetMeshToBeSliced(ReadMesh(element, units)); });
  readIfThere("RotaryAxisBasePoint",
              [&](Element element) { params.SetRotaryAxisBasePoint(ReadPoint3d(element)); });
  readIfThere("RotaryAxisDirection",
              [&](Element element) { params.SetRotaryAxisDirection(ReadPoint3d(element)); });
  readIfThere("FirstFloorOffset",
              [&](Element element) { params.SetFirstFloorOffset(ReadValue<double>(element)); });
  readIfThere("FloorOffsetStep",
              [&](Element element) { params.SetFloorOffsetStep(ReadValue<double>(element)); });
  readIfThere("Tolerance", [&](Element element) { params.SetTolerance(ReadValue<double>(element)); });
  readIfThere("LineConnectTolerance",
              [&](Element element) { params.SetLineConnectTolerance(ReadValue<double>(element)); });
}

void ReadParams(Element root, PrivateParams& params) {
  ReadParams(root, static_cast<Params&>(params));
  const auto readIfThere = [&](const char* name, const auto& read) { ReadIfThere(root, name, read); };
  readIfThere("IgnoreCutDirection", [&](Element element) { params.IgnoreCutDirection = ReadFlag(element); });
  readIfThere("ShroudMesh", [&](Element element) { params.ShroudMesh = ReadMesh(element, ReadUnits(root)); });
  readIfThere("ShroudContour", [&](Element element) { params.ShroudContour = ReadContour(element); });
  readIfThere("ShroudOffset", [&](Element element) { params.ShroudOffset = ReadValue<double>(element); });
  readIfThere("NumberSlicingSteps",
              [&](Element element) { params.NumberSlicingSteps = ReadValue<int32_t>(element); });
}

Result::Cut ReadCut(const TiXmlElement& element) {
  Result::Cut cut;
  const misc::krstring name = GetAttribute(GetChild(element, "Type"), "value");
  const auto type = std::find(std::begin(kTypeNames), std::end(kTypeNames), name);
  if (type == std::end(kTypeNames)) Fail(L"ReadResult", L"Unknown type");
  // The place of the name is the value of the type: "Closed Inside" stands at 2, which is
  // ClosedInside.
  cut.Type = static_cast<Result::CutType>(type - kTypeNames);
  if (const auto* parent = element.FirstChildElement("Parent")) cut.Parent = ReadValue<uint64_t>(*parent);
  if (const auto* partner = element.FirstChildElement("Partner")) cut.Partner = ReadValue<uint64_t>(*partner);
  ForEachChild(GetChild(element, "Points"), [&](const TiXmlElement& point) {
    const TiXmlElement& place = GetChild(point, "Parametric");
    cut.Points.push_back({ReadPoint3d(GetChild(point, "Location")), ReadValue<double>(place, "u"),
                          ReadValue<double>(place, "v"), ReadPoint3d(GetChild(point, "Normal"))});
  });
  return cut;
}

Result::Layer ReadLayer(const TiXmlElement& element) {
  Result::Layer layer;
  // Each part of a layer may be missing and then stays 0 or empty, but a Contour has to have its
  // Points.
  if (const auto* value = element.FirstChildElement("OffsetBlendValue"))
    layer.OffsetBlendValue = ReadValue<double>(*value);
  if (const auto* contour = element.FirstChildElement("Contour")) {
    ForEachChild(GetChild(*contour, "Points"), [&](const TiXmlElement& point) {
      layer.Contour.push_back(
          {ReadPoint2d(GetChild(point, "Location")), ReadValue<double>(GetChild(point, "Parametric"), "v")});
    });
  }
  if (const auto* cuts = element.FirstChildElement("Cuts"))
    ForEachChild(*cuts, [&](const TiXmlElement& cut) { layer.Cuts.push_back(ReadCut(cut)); });
  return layer;
}

template <class AnyParams>
void Save(const misc::krstring& path, const AnyParams& params, const misc::krAutoPointer<Result>& result) {
  // Writing goes to the path that this object gives, and only Commit puts the new file in place of
  // the old one. An exception on the way therefore leaves the old one.
  misc::krFileReplacement file(path);
  misc::krOFStream stream(file.GetPath(), std::ios_base::out | std::ios_base::binary);
  // 17 digits are enough to get the same double back; with 20, 0.1 is written as
  // 0.10000000000000000555.
  stream.precision(20);
  stream << L"<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n";
  Writer writer(stream);
  writer.Open(L"krRotarySliceNoTool");
  WriteParams(writer, params);
  if (result) WriteResult(writer, *result);
  writer.Close(L"krRotarySliceNoTool");
  // Closing writes out what is still buffered and can fail itself, so the stream is tested after
  // it and before Commit.
  stream.close();
  if (!stream) Fail(L"Save", L"can't write " + path);
  file.Commit();
}

template <class AnyParams>
void Load(const misc::krstring& path, AnyParams& params, misc::krAutoPointer<Result>& result) {
  TiXmlDocument document;
  misc::LoadXmlFile(path, document);
  const TiXmlElement* root = document.FirstChildElement("krRotarySliceNoTool");
  if (!root) Fail(L"Load", L"No such node (krRotarySliceNoTool)");
  // Starts from the caller's values instead of defaults, because ReadParams sets only what it
  // finds in the file.
  AnyParams readParams = params;
  ReadParams(*root, readParams);
  if (const TiXmlElement* stored = root->FirstChildElement("Result")) {
    auto readResult = misc::MakeAutoPointer<Result>();
    ForEachChild(GetChild(*stored, "Layers"),
                 [&](const TiXmlElement& layer) { readResult->Layers.push_back(ReadLayer(layer)); });
    // Set only here, when the parameters and all layers have been read. Without a stored result
    // the caller's pointer stays.
    result = readResult;
  }
  params = readParams;
}

}  // namespace

namespace krRotarySliceNoToolSerializer {

// Save goes by the static type of the parameters: private ones handed over as
// krRotarySliceNoToolParams are written without their own settings.
void Serialize(const misc::krstring& path, const krRotarySliceNoToolParams& params, const Result& result) {
  Save(path, params, result);
}

void Serialize(const misc::krstring& path, const krRotarySliceNoToolPrivateParams& params,
               const Result& result) {
  Save(path, params, result);
}

void Deserialize(const misc::krstring& path, krRotarySliceNoToolParams& params, Result& result) {
  Load(path, params, result);
}

void Deserialize(const misc::krstring& path, krRotarySliceNoToolPrivateParams& params, Result& result) {
  Load(path, params, result);
}

}  // namespace krRotarySliceNoToolSerializer
}  // namespace meshtools
