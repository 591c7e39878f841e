/*
 * Turns a krRigkitMachDef into an XML document and saves it together with the files that it names.
 * MakeDocument walks the main tree and then the magazines; on the way it hands bodies, reflection
 * images and preprocessors to krSideFiles, which answers with the names to put into the XML. So
 * the document must be complete before the side files are written, and both must be written before
 * either is committed. Matrices that aren't rigid are noted during the walk and reported at the
 * very end.
 */
#include "rigkitmachdef/files/krv2xmlwriter.h"

#include <algorithm>
#include <mutex>

#include "misc/streams/krxmlfile.h"
#include "post/machine/krpostxmlwriter.h"
#include "rigkitmachdef/files/krsidefiles.h"
#include "rigkitmachdef/krimachinestream.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/machinexml.h"
#include "rigkitmachdef/mkdaxis.h"
#include "rigkitmachdef/mkdheldtool.h"

namespace rigkit {

using namespace xml;

namespace {

using Names = krRigkitMachDef::Names;

// The parent takes ownership of the new element, so nobody else deletes it, and the reference
// holds as long as the element stays in the parent.
TiXmlElement& Append(TiXmlNode& parent, const char* name) {
  auto* element = new TiXmlElement(name);
  parent.LinkEndChild(element);
  return *element;
}

void SetBool(TiXmlElement& element, const krstring& name, bool value) {
  Set(element, name, value ? L"true" : L"false");
}

// Names with a comma go between quotes, so that the reader's Split keeps them whole: the names A
// and B,C become A,"B,C".
krstring JoinNames(const Names& names) {
  krstring text;
  for (const krstring& name : names) {
    const bool needsQuotes = name.Wide().find(L',') != std::wstring::npos;
    text += (text.IsEmpty() ? L"" : L",") + (needsQuotes ? L"\"" + name + L"\"" : name);
  }
  return text;
}

// A null validator stays null through both casts and ends as cont, like a validator of another
// kind. Lists are written in one form, with the numbers in values; the short form with numbers in
// valuetype is only read.
void WriteValidator(TiXmlElement& element, const misc::krValueValidator* validator) {
  if (const auto* steps = dynamic_cast<const misc::krSteppingBasedDiscreteValueValidator*>(validator)) {
    Set(element, L"valuetype", L"discrete_stepped");
    Set(element, L"step", misc::ToString(steps->GetStep()));
  } else if (const auto* list = dynamic_cast<const misc::krListBasedDiscreteValueValidator*>(validator)) {
    krstring values;
    for (const double value : list->GetValues())
      values += (values.IsEmpty() ? L"" : L",") + misc::ToString(value, 8);
    Set(element, L"valuetype", L"discrete_list");
    Set(element, L"values", values);
  } else {
    Set(element, L"valuetype", L"cont");
  }
}

// Writes the definition of the axis, not its pose: the initial direction and the initial value are
// saved, and where the axis stands at the moment is left out.
void WriteAxis(TiXmlElement& element, const mkdAxis& axis) {
  const auto* rotational = dynamic_cast<const mkdRotationalAxis*>(&axis);
  Set(element, L"type", rotational ? L"rotation" : L"translation");
  SetPoint(element, kDirection, axis.GetInitialDirection());
  Set(element, L"minvalue", misc::ToString(axis.GetMinValue()));
  Set(element, L"maxvalue", misc::ToString(axis.GetMaxValue()));
  WriteValidator(element, axis.GetValueValidator().Get());
  if (!axis.GetShowSlider()) SetBool(element, L"show_slider", false);
  Set(element, L"initial_value", misc::ToString(axis.GetInitialValue()));
  if (rotational) SetPoint(element, kRotationPoint, rotational->GetRotationPoint());
}

void WriteRevolvingSet(TiXmlElement& element, const mkdRevolvingSet& set) {
  // Must follow the same rule as ReadRevolvingSet: the objtype tells the reader under which
  // attribute the reversed flag lies.
  const SpindleWords& words = set.IsWorkpieceSpindle() ? kWorkpieceSpindle : kHolderSpindle;
  SetBool(element, words.reversed, set.IsReversed());
  Set(element, L"objtype", words.type);
}

void WriteToolColors(TiXmlElement& element, const mkdHeldTool& tool) {
  const auto write = [&](const Triple& triple, const mmedia::krAppearance& part) {
    SetPoint(element, triple, ToPoint(part.GetColor()));
  };
  write(kCuttingColor, tool.GetDefinedCuttingAppearance());
  write(kNonCuttingColor, tool.GetDefinedNonCuttingAppearance());
  write(kArborColor, tool.GetDefinedArborAppearance());
  write(kHolderColor, tool.GetDefinedHolderAppearance());
}

// Gathers two things while the document is made: the files to write and the names of replaced
// matrices. Both are complete only after MakeDocument, which is meant to run once.
class Writer {
 public:
  Writer(const krRigkitMachDef& machine, const krstring& path) : machine_(machine), files_(machine, path) {}

  TiXmlDocument MakeDocument();
  krSideFiles& GetFiles() { return files_; }
  // The objects of matrices that were written as the identity.
  const Names& GetReplacedMatrices() const { return replacedMatrices_; }

 private:
  void SetMatrix(TiXmlElement& element, const krstring& name, const Matrix& matrix);
  void WriteMachineData(TiXmlElement& root);
  void WritePreprocessors(TiXmlElement& root);
  void WriteCollisionChecks(TiXmlElement& root) const;
  void WriteMagazines(TiXmlElement& root);

  std::vector<const mkdKinematicNode*> GetOwnChildren(const mkdKinematicNode& node,
                                                      const krstring& magazine) const;
  void WriteChildren(TiXmlElement& parent, const mkdKinematicNode& node, const krstring& magazine);
  void WriteBody(TiXmlElement& element, const mkdGeometry& body, const krstring& magazine);

  const krRigkitMachDef& machine_;
  krSideFiles files_;
  Names replacedMatrices_;
};

TiXmlDocument Writer::MakeDocument() {
  TiXmlDocument document;
  document.LinkEndChild(new TiXmlDeclaration("1.0", "UTF-8", ""));
  TiXmlElement& root = Append(document, "machine_definition");
  WriteMachineData(root);
  WritePreprocessors(root);
  WriteChildren(root, machine_.GetKinematicTree().GetRoot(), {});
  WriteCollisionChecks(root);
  WriteMagazines(root);
  krPostXMLWriter::Append(root, machine_.GetPostDefinitions());
  return document;
}

// The reader would replace such a matrix by the identity too, so the identity goes into the file
// and the name is noted. The warning waits until Write has let go of its lock.
void Writer::SetMatrix(TiXmlElement& element, const krstring& name, const Matrix& matrix) {
  const bool isRigid = !cadcam::IsNotRigidMotion(matrix);
  if (!isRigid) replacedMatrices_.push_back(name);
  krstring text;
  for (const float value : (isRigid ? matrix : Matrix()).values)
    text += (text.IsEmpty() ? L"" : L",") + misc::ToString(value, 8);
  Set(element, L"initialvalue", text);
}

void Writer::WriteMachineData(TiXmlElement& root) {
  TiXmlElement& data = Append(root, "machine_data");
  Set(data, L"name", machine_.GetName());
  // An old definition rises to the current version, since it is written by the present rules:
  // marked 1.7 or older, a transform with "adapter" in its name would come back as a mount
  // adapter. A machine with a higher version keeps it.
  Set(data, L"version", misc::ToString(std::max(machine_.GetVersion(), machine_.GetCurrentVersion()), 1));
  Set(data, L"units", machine_.GetUnits() == measures::krUnitsFactory::Inch ? L"inch" : L"metric");
  Set(data, L"controller", machine_.GetController());
  SetMatrix(Append(data, "view_transform"), L"view_transform", machine_.GetViewTransform());
}

void Writer::WritePreprocessors(TiXmlElement& root) {
  for (const krRigKitPreprocessor& preprocessor : machine_.GetPreprocessors()) {
    // Without its source the definition couldn't be read again.
    if (!machine_.GetReferencedFiles().contains(preprocessor.fileName))
      throw krRigKitMachDefSemanticException(182, preprocessor.fileName);
    TiXmlElement& element = Append(root, "preprocessor");
    Set(element, L"fileName", files_.AddPreprocessor(preprocessor));
    Set(element, L"instance", preprocessor.instance);
    if (preprocessor.isInserter) Set(element, L"type", L"inserter");
  }
}

void Writer::WriteCollisionChecks(TiXmlElement& root) const {
  for (const auto& [id, pair] : machine_.GetCollisionGroups()) {
    TiXmlElement& element = Append(root, "collcheck");
    Set(element, L"id", id);
    Set(element, L"name", pair.name.IsEmpty() ? id : pair.name);
    Set(element, L"group1", JoinNames(pair.group1));
    Set(element, L"group2", JoinNames(pair.group2));
  }
}

void Writer::WriteMagazines(TiXmlElement& root) {
  const Names names = machine_.GetMagazineNames();
  if (names.empty()) return;
  // One magazine element holds a head for each magazine, which is the shape that ReadMagazines
  // takes apart.
  TiXmlElement& magazine = Append(root, "magazine");
  for (const krstring& name : names) {
    TiXmlElement& head = Append(magazine, "head");
    Set(head, L"name", name);
    WriteChildren(head, machine_.GetMagazineTree(name).GetRoot(), name);
  }
}

// Without what a magazine has lent to the main tree. In their order: of several tools on an axis the first
// one says what the axis carries.
std::vector<const mkdKinematicNode*> Writer::GetOwnChildren(const mkdKinematicNode& node,
                                                            const krstring& magazine) const {
  // An object of the main tree counts as lent if some magazine has one of the same name. It is
  // left out there with all that it carries, and is written with its magazine.
  const auto isLent = [&](const krstring& name) {
    const Names magazines = machine_.GetMagazineNames();
    return std::any_of(magazines.begin(), magazines.end(),
                       [&](const krstring& lender) { return machine_.ObjectExists(name, lender); });
  };
  std::vector<const mkdKinematicNode*> children;
  for (const auto& child : node.children) {
    // Within a magazine the question must not be asked: its objects do exist in a magazine, so all
    // of them would be dropped.
    if (!magazine.IsEmpty() || !isLent(child->object->GetName())) children.push_back(child.get());
  }
  return children;
}

// Goes down the tree depth first, so the nesting of the elements says what carries what, just as
// ReadChildren takes it.
void Writer::WriteChildren(TiXmlElement& parent, const mkdKinematicNode& node, const krstring& magazine) {
  for (const mkdKinematicNode* child : GetOwnChildren(node, magazine)) {
    const mkdKinematicObject& object = *child->object;
    if (const auto* body = dynamic_cast<const mkdGeometry*>(&object)) {
      WriteBody(Append(parent, "geometry"), *body, magazine);
      // Nothing is written inside a body, as the reader would hang it on the body's carrier
      // instead.
      continue;
    }
    const auto* axis = dynamic_cast<const mkdAxis*>(&object);
    const auto* set = dynamic_cast<const mkdRevolvingSet*>(&object);
    TiXmlElement& element = Append(parent, axis ? "axis" : set ? "revolving_set" : "transform");
    Set(element, L"id", object.GetName());
    if (axis) {
      WriteAxis(element, *axis);
    } else if (set) {
      WriteRevolvingSet(element, *set);
    } else {
      // What is neither body, axis nor revolving set has to be a coordinate transform; for another
      // type the cast to a reference throws std::bad_cast.
      SetMatrix(element, object.GetName(),
                dynamic_cast<const mkdCoordinateTransform&>(object).GetBaseMatrix());
      // Readers pass over what stands in a mount adapter, so one that carries objects of its own becomes a
      // transform.
      if (krObjGetType::GetType(object) == MountAdapter && GetOwnChildren(*child, magazine).empty())
        Set(element, L"objtype", L"mountadapter");
    }
    WriteChildren(element, *child, magazine);
  }
}

void Writer::WriteBody(TiXmlElement& element, const mkdGeometry& body, const krstring& magazine) {
  const krObjType type = krObjGetType::GetType(body);
  const auto* tool = dynamic_cast<const mkdHeldTool*>(&body);
  // A tool has no single color: its holder's look supplies alpha and reflectivity for the whole,
  // and the colors of its parts follow in WriteToolColors.
  const mmedia::krAppearance& look = tool ? tool->GetDefinedHolderAppearance() : body.GetDefinedAppearance();
  Set(element, L"name", body.GetName());
  Set(element, L"geo", files_.AddBody(body, magazine));
  if (!tool) SetPoint(element, kColor, ToPoint(look.GetColor()));
  Set(element, L"alpha", misc::ToString(look.GetTransparency(), 2));
  Set(element, L"reflectivity", misc::ToString(look.GetReflectivity(), 2));
  Set(element, L"reflectivityBitmapFileName",
      files_.AddReflectionImage(look.GetReflectionImageFile(), body, magazine));
  const auto* word = std::find_if(std::begin(kBodyTypes), std::end(kBodyTypes),
                                  [&](const TypeWord& candidate) { return candidate.type == type; });
  Set(element, L"objtype", word->word);
  if (tool) WriteToolColors(element, *tool);
  if (const auto* head = dynamic_cast<const mkdWireEDMHead*>(&body))
    Set(element, L"associatedheadname", head->GetAssociatedHeadName());
}

}  // namespace

// Old files are replaced when all new ones are complete: with a body of other units a machine would be
// damaged. The XML file comes last: it never names files that aren't there.
Names krV2XMLWriter::Write(const krstring& path, const krRigkitMachDef& machine) {
  const misc::krFileName file(krIMachineStream(path).GetFullName());
  // From the look at what lies in the folder until all files have their names there.
  static std::mutex mutex;
  // One mutex serves all folders, so writes within the process go one after another. If something
  // below throws, the lock is released on the way out.
  std::unique_lock<std::mutex> lock(mutex);
  Writer writer(machine, file.GetFullName());
  const TiXmlDocument document = writer.MakeDocument();
  Names names = writer.GetFiles().Write();
  misc::krFileReplacement definition(file.GetFullName());
  misc::SaveXmlFile(definition.GetPath(), document);
  writer.GetFiles().Commit();
  definition.Commit();
  // A std::mutex must not be locked again by the thread that holds it, and a save from inside the
  // warning could come back to the lock above on this same thread.
  lock.unlock();  // the host may save a machine when it is warned
  for (const krstring& name : writer.GetReplacedMatrices()) WarnOfMatrix(name, L"saved");
  names.insert(names.begin(), file.GetFileName());
  return names;
}

}  // namespace rigkit
