/*
 * Builds a krRigkitMachDef from the XML of a machine definition. One Reader serves one document:
 * it first takes version and units from machine_data, then walks the elements in their order and
 * adds the objects to the machine below their carriers. Version and units must be known before the
 * first object, since objects are made in the machine's units and transforms and matrices are
 * judged by its version. Collision pairs wait until the tree stands, and so do the stocks that are
 * made for workpieces without one. An empty magazine name stands for the main tree.
 */
#include "rigkitmachdef/files/krv2xmlreader.h"

#include "misc/files/krfileutils.h"
#include "misc/krstringtokenizer.h"
#include "misc/streams/krxmlfile.h"
#include "platform/os/messagebox.h"
#include "rigkitmachdef/files/krbodyreader.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/mkdaxis.h"

namespace rigkit {

using namespace xml;

namespace {

using Object = krRigkitMachDef::Object;
using Names = krRigkitMachDef::Names;

// Names or numbers between commas; those in quotes may hold one.
Names Split(const krstring& text) {
  misc::krStringTokenizer tokenizer(L",", L"\"", true);
  tokenizer.Tokenize(text);
  return tokenizer.GetTokens();
}

// An error in an element, with the code's own text as the cause.
[[noreturn]] void Refuse(const krstring& element, const krstring& id, unsigned int code) {
  krstring cause;
  krRigKitMachDefException::GetDefaultMessage(code, cause);
  throw krRigKitMachDefSemanticException(element, id, code, cause);
}

// Read hands out machine_ itself, so a Reader is good for one document: a second call would add to
// the same machine. The options are kept by reference and must outlive it.
class Reader {
 public:
  Reader(const krstring& path, const krMachineReadOptions& options)
      : options_(options),
        stream_(path, options.ownFolderOnly),
        machine_(
            misc::MakeAutoPointer<krRigkitMachDef>(measures::krUnitsFactory::Metric, options.attachTree)),
        bodies_(stream_, *machine_, options.loadMeshes) {}

  // The stages depend on each other. Objects need the units and version of machine_data, collision
  // pairs may name objects that stand further down in the file, and a workpiece can only be said
  // to lack a stock when all objects are in.
  misc::krAutoPointer<krRigkitMachDef> Read(const TiXmlDocument& document) {
    if (const TiXmlElement* data = FindMachineData(document)) At(*data, [&] { ReadMachineData(*data); });
    ReadContent(document);
    for (const auto& [id, pair] : collisionPairs_) machine_->AddCollisionGroup(id, pair.group1, pair.group2);
    if (options_.addMissingStocks) {
      AddMissingStocks({});
      for (const krstring& magazine : machine_->GetMagazineNames()) AddMissingStocks(magazine);
    }
    if (options_.warnUser && !options_.ownFolderOnly) WarnOfForeignFiles();
    return machine_;
  }

 private:
  static const TiXmlElement* FindMachineData(const TiXmlNode& parent);
  void ReadMachineData(const TiXmlElement& element);
  void ReadContent(const TiXmlNode& parent);
  void ReadCollisionCheck(const TiXmlElement& element);
  void ReadPreprocessor(const TiXmlElement& element);
  void ReadMagazines(const TiXmlElement& element);
  void ReadTopObject(const TiXmlElement& element, const krstring& magazine);

  void ReadChildren(const TiXmlElement& parent, const Object& carrier, const krstring& magazine);
  void ReadObject(const TiXmlElement& element, const Object& carrier, const krstring& magazine);
  void ReadBody(const TiXmlElement& element, const Object& carrier, const krstring& magazine);
  Matrix ReadMatrix(const TiXmlElement& element, const krstring& name) const;
  misc::krAutoPointer<mkdAxis> ReadAxis(const TiXmlElement& element, const krstring& name) const;
  misc::krAutoPointer<mkdCoordinateTransform> ReadTransform(const TiXmlElement& element, const krstring& name,
                                                            bool isInMagazine) const;
  Object ReadRevolvingSet(const TiXmlElement& element, const krstring& name) const;

  void AddMissingStocks(const krstring& magazine);
  krstring ChooseStockName(const wchar_t* baseName, const krstring& source, const krstring& magazine);
  template <class Stock>
  void AddStock(const krstring& name, const krBodyReader::MeshFile& file, float transparency,
                const krstring& source, const krstring& magazine);
  void WarnOfForeignFiles() const;

  const krMachineReadOptions& options_;
  const krIMachineStream stream_;
  const misc::krAutoPointer<krRigkitMachDef> machine_;
  // Is given stream_ and machine_ by the constructor, so it has to be declared after both: members
  // are made in the order of their declaration.
  krBodyReader bodies_;
  std::map<krstring, krRigkitMachDef::pairCollisionGroup> collisionPairs_;  // by id; the first one counts
  std::map<std::pair<krstring, krstring>, int> stockNumbers_;  // the last ones, by magazine and name
};

// Passes over other elements and goes down into the first machine_definition, without coming back
// to what follows it. A machine_data element beside machine_definition counts if it comes first.
// Returns null if there is none on this way.
const TiXmlElement* Reader::FindMachineData(const TiXmlNode& parent) {
  for (auto element = parent.FirstChildElement(); element; element = element->NextSiblingElement()) {
    if (element->ValueStr() == "machine_definition") return FindMachineData(*element);
    if (element->ValueStr() == "machine_data") return element;
  }
  return nullptr;
}

void Reader::ReadMachineData(const TiXmlElement& element) {
  machine_->SetName(Get(element, L"name"));
  machine_->SetController(Get(element, L"controller"));
  const krstring version = Get(element, L"version"), units = Get(element, L"units");
  // A file without a version counts as version 1. That reaches further: ReadTransform then finds
  // mount adapters by their names too, and ReadMatrix replaces bad matrices without a warning.
  machine_->SetVersion(version.IsEmpty() ? 1 : ToNumber(L"version", version));
  // The constructor made the machine in metric units, so only inch and the caller's default need a
  // change. Any other word raises, as a wrong guess would give the lengths a wrong size.
  if (Is(units, L"inch")) {
    machine_->ChangeUnits(measures::krUnitsFactory::Inch, true);
  } else if (units.IsEmpty()) {
    if (!options_.defaultUnits) Refuse(L"machine_data", L"machine_data", 100);
    machine_->ChangeUnits(*options_.defaultUnits, true);
  } else if (!Is(units, L"metric")) {
    throw krRigKitMachDefSemanticException(180, units);
  }
}

// What follows the "machine_definition" element isn't read.
void Reader::ReadContent(const TiXmlNode& parent) {
  for (auto element = parent.FirstChildElement(); element; element = element->NextSiblingElement()) {
    const krstring name = element->Value();
    if (Is(name, L"machine_definition")) return ReadContent(*element);
    if (Is(name, L"machine_data")) {
      for (auto view = element->FirstChildElement("view_transform"); view;
           view = view->NextSiblingElement("view_transform"))
        At(*view, [&] { machine_->SetViewTransform(ReadMatrix(*view, L"view_transform")); });
    } else if (Is(name, L"collcheck")) {
      ReadCollisionCheck(*element);
    } else if (Is(name, L"preprocessor")) {
      At(*element, [&] { ReadPreprocessor(*element); });
    } else if (Is(name, L"magazine")) {
      ReadMagazines(*element);
    } else {
      // Any other element is tried as an object. ReadObject drops kinds that it doesn't know,
      // together with all that is inside them.
      ReadTopObject(*element, {});
    }
  }
}

void Reader::ReadCollisionCheck(const TiXmlElement& element) {
  if (!options_.readCollisionGroups) return;
  const krstring id = Get(element, L"id");
  // The pairs are only stored here; Read adds them at the end. try_emplace leaves an existing
  // entry as it is, so a later collcheck element with the same id has no effect.
  collisionPairs_.try_emplace(id, id, Split(Get(element, L"group1")), Split(Get(element, L"group2")));
}

// The try block spans the whole body, so a krException from anywhere in it becomes the cause of
// one error about the preprocessor.
void Reader::ReadPreprocessor(const TiXmlElement& element) try {
  const krstring instance = Get(element, L"instance"), name = Get(element, L"fileName");
  if (instance.IsEmpty()) Refuse(L"preprocessor", L"instance", 185);
  if (name.IsEmpty()) Refuse(L"preprocessor", L"fileName", 186);
  // The name may differ in case from the file on the disk. The machine gets the spelling that was
  // found; if there is none, the error shows the path that was looked for.
  const krstring path = stream_.GetFullName(name), found = misc::krFileUtils::FindIgnoringCase(path);
  if (found.IsEmpty()) throw krRigKitMachDefSemanticException(182, path);
  machine_->AddPreprocessor({found, instance, Is(Get(element, L"type"), L"inserter")});
} catch (const misc::krException& exception) {
  throw krRigKitMachDefSemanticException(L"preprocessor", L"preprocessor", &exception);
}

void Reader::ReadMagazines(const TiXmlElement& element) {
  for (auto head = element.FirstChildElement("head"); head; head = head->NextSiblingElement("head")) {
    for (auto child = head->FirstChildElement(); child; child = child->NextSiblingElement())
      ReadTopObject(*child, Get(*head, L"name"));
  }
}

// Only here "base" is another word for "geometry".
void Reader::ReadTopObject(const TiXmlElement& element, const krstring& magazine) {
  if (element.ValueStr() == "base")
    ReadBody(element, {}, magazine);
  else
    ReadObject(element, {}, magazine);
}

void Reader::ReadChildren(const TiXmlElement& parent, const Object& carrier, const krstring& magazine) {
  for (auto child = parent.FirstChildElement(); child; child = child->NextSiblingElement())
    ReadObject(*child, carrier, magazine);
}

// A body carries nothing: what stands inside its element stands beside it.
void Reader::ReadBody(const TiXmlElement& element, const Object& carrier, const krstring& magazine) {
  At(element, [&] { machine_->AddObject(bodies_.ReadBody(element), carrier, magazine); });
  // The children get the body's own carrier. A transform inside a geometry that hangs on an axis X
  // is therefore added to X.
  ReadChildren(element, carrier, magazine);
}

void Reader::ReadObject(const TiXmlElement& element, const Object& carrier, const krstring& magazine) {
  const krstring kind = element.Value(), name = Get(element, L"id");
  if (Is(kind, L"geometry")) return ReadBody(element, carrier, magazine);
  const bool isAxis = Is(kind, L"axis"), isTransform = Is(kind, L"transform");
  if (!isAxis && !isTransform && !Is(kind, L"revolving_set")) return;

  // Stays outside the lambda because the children need it as their carrier once it has been added.
  Object object;
  At(element, [&] {
    if (name.IsEmpty()) throw krRigKitMachDefSemanticException(1, L": empty axis name encountered.");
    object = isAxis        ? Object(ReadAxis(element, name))
             : isTransform ? Object(ReadTransform(element, name, !magazine.IsEmpty()))
                           : ReadRevolvingSet(element, name);
    machine_->AddObject(object, carrier, magazine);
  });
  // What hung below a mount adapter has stood in magazines since 1.8.
  if (machine_->GetVersion() >= 1.8f && krObjGetType::GetType(*object) == MountAdapter) return;
  ReadChildren(element, object, magazine);
}

// Must be called after ReadLimits, because a stepped validator takes its range from the limits
// that the axis has at that moment. A null result stands for an axis without a fixed set of
// values; an empty list leads to it as well.
misc::krAutoPointer<const misc::krValueValidator> ReadValidator(const TiXmlElement& element,
                                                                const mkdAxis& axis) {
  const krstring type = Get(element, L"valuetype");
  if (Is(type, L"cont")) return {};
  if (Is(type, L"discrete_stepped")) {
    const double step = GetNumber<double>(element, L"step");
    return misc::MakeAutoPointer<const misc::krSteppingBasedDiscreteValueValidator>(
        axis.GetMinValue(), axis.GetMaxValue(), step == 0 ? 1 : step);
  }
  // The values may also stand in place of the type.
  std::vector<double> values;
  // With valuetype "0,90,180" the type matches no known word and is itself split into 0, 90 and
  // 180; with "discrete_list" the numbers come from the values attribute.
  const wchar_t* const attribute = Is(type, L"discrete_list") ? L"values" : L"valuetype";
  for (const krstring& value : Split(Get(element, attribute)))
    values.push_back(ToNumber<double>(attribute, value));
  if (values.empty()) return {};
  return misc::MakeAutoPointer<const misc::krListBasedDiscreteValueValidator>(values);
}

// 0, or the middle when 0 is out of reach. An axis that is open to one side starts at its other end.
double ChooseStart(double low, double high) {
  if (low <= 0 && 0 <= high) return 0;
  for (const double start : {(low + high) * 0.5, low, high}) {
    if (std::isfinite(start)) return start;
  }
  return 0;
}

void ReadLimits(const TiXmlElement& element, mkdAxis& axis) {
  const krstring minimum = Get(element, L"minvalue"), maximum = Get(element, L"maxvalue");
  if (minimum.IsEmpty() && maximum.IsEmpty()) return;
  const double low = ToLimit<double>(L"minvalue", minimum), high = ToLimit<double>(L"maxvalue", maximum);
  const double start = ChooseStart(low, high);
  axis.SetMinValue(low);
  axis.SetMaxValue(high);
  axis.SetInitialValue(start);
  // If the limits are the wrong way round, no value lies between them. They are kept as the file
  // has them, but the current value isn't touched.
  if (high >= low) axis.SetValue(start);
}

// The steps build on each other: limits, then the validator that uses them, then an explicit
// initial_value, which replaces the start that ReadLimits chose. Any type but rotation makes a
// translational axis.
misc::krAutoPointer<mkdAxis> Reader::ReadAxis(const TiXmlElement& element, const krstring& name) const {
  const Point direction = GetPoint(element, kDirection);
  misc::krAutoPointer<mkdAxis> axis;
  if (Is(Get(element, L"type"), L"rotation"))
    axis = misc::MakeAutoPointer<mkdRotationalAxis>(name, direction, GetPoint(element, kRotationPoint),
                                                    machine_->GetUnits());
  else
    axis = misc::MakeAutoPointer<mkdTranslationalAxis>(name, direction, machine_->GetUnits());
  ReadLimits(element, *axis);
  axis->SetValueValidator(ReadValidator(element, *axis));
  const krstring initialValue = Get(element, L"initial_value"), showSlider = Get(element, L"show_slider");
  if (!initialValue.IsEmpty()) {
    const double value = ToNumber<double>(L"initial_value", initialValue);
    // The initial value is taken over even outside the limits, while the current value moves only
    // within them. With limits 0 and 100 and an initial_value of 150, SetInitialValue gets 150 but
    // the current value stays at the 0 from ReadLimits.
    axis->SetInitialValue(value);
    if (axis->GetMinValue() <= value && value <= axis->GetMaxValue()) axis->SetValue(value);
  }
  // A file that says nothing about the slider shows it; the writer counts on this and writes the
  // attribute only to hide it.
  axis->SetShowSlider(showSlider.IsEmpty() || Is(showSlider, L"true"));
  return axis;
}

// The objtype mountadapter counts in every version. Up to 1.7 the name decides as well:
// "Tool_Adapter_1" in the main tree becomes an adapter, while in a magazine it stays a plain
// transform, and other types are ignored. Later versions raise on an unknown type and pay no heed
// to the name.
misc::krAutoPointer<mkdCoordinateTransform> Reader::ReadTransform(const TiXmlElement& element,
                                                                  const krstring& name,
                                                                  bool isInMagazine) const {
  const krstring type = Get(element, L"objtype");
  bool isAdapter = Is(type, L"mountadapter");
  if (!isAdapter && machine_->GetVersion() <= 1.7f) {
    isAdapter = !isInMagazine && ToLower(name).Wide().find(L"adapter") != std::wstring::npos;
  } else if (!isAdapter && !type.IsEmpty()) {
    throw krRigKitMachDefSemanticException(181, type);
  }
  misc::krAutoPointer<mkdCoordinateTransform> transform;
  if (isAdapter)
    transform = misc::MakeAutoPointer<mkdMountAdapter>(name, machine_->GetUnits());
  else
    transform = misc::MakeAutoPointer<mkdCoordinateTransform>(name, machine_->GetUnits());
  transform->SetBaseMatrix(ReadMatrix(element, name));
  return transform;
}

Object Reader::ReadRevolvingSet(const TiXmlElement& element, const krstring& name) const {
  const krstring type = Get(element, L"objtype");
  const bool isWorkpieceSpindle = Is(type, kWorkpieceSpindle.type);
  if (!isWorkpieceSpindle && !type.IsEmpty() && !Is(type, kHolderSpindle.type))
    throw krRigKitMachDefSemanticException(181, type);
  const auto set = misc::MakeAutoPointer<mkdRevolvingSet>(name, isWorkpieceSpindle, machine_->GetUnits());
  // Each kind of spindle has its own attribute for the reversed flag, so the kind must be settled
  // first. A missing objtype means a holder spindle.
  const SpindleWords& words = isWorkpieceSpindle ? kWorkpieceSpindle : kHolderSpindle;
  set->SetReversed(Is(Get(element, words.reversed), L"true"));
  return set;
}

// Gives back either a rigid motion or the identity. A wrong count of numbers, as with a missing
// attribute, is turned into a matrix that can't be rigid and so goes the same way as bad numbers.
// In files of version 1 this happens without a warning.
Matrix Reader::ReadMatrix(const TiXmlElement& element, const krstring& name) const {
  const Names numbers = Split(Get(element, L"initialvalue"));
  Matrix matrix;
  if (numbers.size() == std::size(matrix.values)) {
    for (size_t i = 0; i < numbers.size(); ++i) matrix.values[i] = ToNumber(L"initialvalue", numbers[i]);
  } else {
    matrix.values[0] = 0;  // not rigid: the user learns of it
  }
  if (!cadcam::IsNotRigidMotion(matrix)) return matrix;
  if (machine_->GetVersion() > 1 && options_.warnUser) WarnOfMatrix(name, L"used");
  return {};
}

// The base name with the number at the end of the source's name, and a counter where that is taken.
krstring Reader::ChooseStockName(const wchar_t* baseName, const krstring& source, const krstring& magazine) {
  const std::wstring& text = source.Wide();
  // If the name is all digits, find_last_not_of returns npos, and adding 1 wraps it to 0: the
  // whole name is taken. Without digits at the end the sum is the length, and substr gives an
  // empty text.
  const size_t digits = text.find_last_not_of(L"0123456789") + 1;
  const krstring name = baseName + krstring(text.substr(digits));
  krstring free = name;
  // Kept between calls, so a further search for the same name goes on after the last number
  // instead of starting from 1 again.
  int& number = stockNumbers_[{magazine, name}];
  while (!machine_->IsNameFree(free, magazine)) free = name + L"-" + misc::ToString(++number);
  return free;
}

void Reader::AddMissingStocks(const krstring& magazine) {
  // The names are collected first, because AddStock puts objects into the machine, which could
  // change the map during the loop over it.
  Names workpieces;
  for (const auto& [name, entry] : machine_->GetObjectMap(magazine)) {
    if (entry.typeBit == WorkPiece) workpieces.push_back(name);
  }
  for (const krstring& workpiece : workpieces) {
    if (!machine_->FindStockChild(workpiece, magazine)) {
      const krstring name = ChooseStockName(L"stock", workpiece, magazine);
      AddStock<mkdStockGeometry>(name, bodies_.ReadMesh(name + L".stl"), 0, workpiece, magazine);
    }
    const auto stock = machine_->FindStockChild(workpiece, magazine).DynamicCast<mkdStockGeometry>();
    if (machine_->FindInitialStockChild(workpiece, magazine)) continue;
    // The number comes from the stock's name, not the workpiece's: "stock12" leads to
    // "initialstock12", but "stock12-1" to "initialstock1", since the digits reach back only to
    // the hyphen.
    const krstring name = ChooseStockName(L"initialstock", stock->GetName(), magazine);
    const krBodyReader::MeshFile file{stock->GetFileName(), stock->GetMesh(), stock->GetHeaderData()};
    // The initial stock takes over mesh, path and header data of its stock. Only when the stock
    // names no file is one looked for under the initial stock's own name.
    AddStock<mkdInitialStock>(name, file.path.IsEmpty() ? bodies_.ReadMesh(name + L".stl") : file, 0.8f,
                              stock->GetName(), magazine);
  }
}

// Beside the source, and in its place.
template <class Stock>
void Reader::AddStock(const krstring& name, const krBodyReader::MeshFile& file, float transparency,
                      const krstring& source, const krstring& magazine) {
  // The source decides units, coordinate system and parent, so it must already be in the machine.
  const mkdKinematicNode& node = machine_->FindObjectPosition(source, magazine);
  const auto stock = misc::MakeAutoPointer<Stock>(name, file.mesh, file.path, node.object->GetUnits());
  stock->SetHeaderData(file.headerData);
  mmedia::krAppearance appearance;
  appearance.SetColor({110 / 255.0f, 168 / 255.0f, 1});
  appearance.SetSecondColor(appearance.GetColor());
  appearance.SetTransparency(transparency);
  stock->SetAppearance(appearance);
  stock->SetCoordinateSystem(node.object->GetCoordinateSystem());
  machine_->AddObject(stock, node.parent->object, magazine);
}

// A definition from a stranger could take along any file of the user.
void Reader::WarnOfForeignFiles() const {
  krstring names;
  for (const auto& [path, bytes] : machine_->GetReferencedFiles()) {
    if (stream_.IsForeign(path)) names += L"\n" + path;
  }
  if (names.IsEmpty()) return;
  const krstring text =
      L"The machine definition " + stream_.GetFullName() +
      L" names files that don't lie with it. Jobs with this machine will hold copies of them:";
  os::ShowWarning((text + names).Wide());
}

}  // namespace

misc::krAutoPointer<krRigkitMachDef> krV2XMLReader::Read(const krstring& path,
                                                         const krMachineReadOptions& options) {
  const krstring fullName = krIMachineStream(path).GetFullName();
  // Checked ahead of parsing, so that a missing file gets error 175, while one that can't be
  // loaded gets 179 with the loader's exception as its cause.
  if (!misc::krFileUtils::FileExists(fullName)) throw krRigKitMachDefSemanticException(175, fullName);
  TiXmlDocument document;
  try {
    misc::LoadXmlFile(fullName, document);
  } catch (const misc::krException& exception) {
    throw krRigKitMachDefSemanticException(179, fullName, &exception);
  }
  return Read(path, document, options);
}

misc::krAutoPointer<krRigkitMachDef> krV2XMLReader::Read(const krstring& path, const TiXmlDocument& document,
                                                         const krMachineReadOptions& options) {
  // A parsed document still needs its path: the stream uses it to find the files that the document
  // names.
  return Reader(path, options).Read(document);
}

}  // namespace rigkit
