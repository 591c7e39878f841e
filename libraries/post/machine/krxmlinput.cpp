/*
 * Derives the axes, transforms and machine object of a post-processor from the kinematic tree of a
 * machine. The constructor settles which tool and workpiece count; Run then folds the additional
 * axes into matrices, walks the tree to collect axes and transforms, sorts the axes and builds the
 * machine from them. The steps share the members of one Interpreter, and their order is fixed: the
 * walk uses the movements that folding leaves, and the transform check uses the final axis names.
 * An Interpreter serves for one run, since its lists are only added to. Interpret wraps all this
 * and works on a copy of the machine.
 */
#include "post/machine/krxmlinput.h"

#include <algorithm>

#include "post/assignlinearaxes.h"
#include "post/krpostexception.h"
#include "rigkitmachdef/krrigkitmachdefhelper.h"
#include "rigkitmachdef/mkdaxis.h"

using misc::krstring;
using post::krMachDef;
using post::krMachDefData;
using post::krPostException;
using rigkit::krRigkitMachDef;
using Helper = rigkit::krRigkitMachDefHelper;

namespace {

using Names = std::vector<krstring>;
using Point = krMachDef::Point;
using Matrix = krTransfMatrix::Matrix;
using Kinds = krMachDef::NumbersOfAxes;

// Masks of object types, used both to collect ancestors and to test a type with a bitwise and.
constexpr uint32_t kAxes = rigkit::TranslationalAxis | rigkit::RotationalAxis,
                   kTransforms = rigkit::CoordinateTransform | rigkit::MountAdapter;

Matrix ToDoubles(const cadcam::krMatrix<float, 4, 4>& matrix) {
  Matrix result;
  std::copy(std::begin(matrix.values), std::end(matrix.values), result.values);
  return result;
}

// Where a host has put the transform in its carrier, and what the machine's file says of it.
Matrix GetMatrix(const rigkit::mkdCoordinateTransform& transform) {
  return ToDoubles(transform.GetCoordinateSystem() * transform.GetBaseMatrix());
}

bool IsIdentity(const Matrix& matrix) {
  const Matrix identity;
  // The tolerance holds for each element and absorbs the rounding of matrices that were multiplied
  // as floats.
  return std::equal(std::begin(matrix.values), std::end(matrix.values), std::begin(identity.values),
                    [](double a, double b) { return std::abs(a - b) <= 1e-5; });
}

bool IsIn(const Names& names, const krstring& name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

bool IsAdapter(const krstring& name) {
  return name.Wide().find(L"adapter") != std::wstring::npos;
}

struct RotaryAxis {
  krstring name;
  krMachDef::RotationAxis axis;
  double initialValue = 0;
};

// Goes through the machine's main tree, each object before what it carries.
class Interpreter {
 public:
  // Machine and options are kept by reference and have to outlive the object.
  Interpreter(const krRigkitMachDef& machine, const krXMLInputOptions& options);
  krXMLInput Run();

 private:
  bool AreNamesGiven() const { return !options_.axisNames.empty(); }
  bool Carries(const krstring& carrier, const krstring& name) const {
    return Helper::IsInSubtree(objects_, carrier, name);
  }
  bool CarriesKind(const krstring& carrier, rigkit::krObjType type) const {
    return !Helper::FindDescendantOfType(objects_, carrier, type).IsEmpty();
  }
  // Used only where no names are given: an axis that carries neither the tool nor the workpiece is
  // then none of the post-processor's.
  bool IsOnTheWay(const krstring& axis) const {
    return Carries(axis, result_.toolName) || Carries(axis, result_.workpieceName);
  }
  krstring FindTool() const;
  // Its value, or null.
  const double* FindAdditionalAxis(const krstring& name) const;
  // Whether the transform says where the object sits: the post-processor moves nothing between them.
  bool Places(const krstring& transform, const krstring& object) const;

  // What the additional axes above an object do to it, with its fixed transforms; nothing where they and the
  // given transforms leave it alone. Notes what they do to the axes below them.
  krMachDef::MatrixPointer FoldAdditionalAxes(const krstring& target);
  Matrix GetMovement(const krstring& axis) const;

  void VisitTree(const rigkit::mkdKinematicNode& node);
  void VisitTranslation(const rigkit::mkdAxis& axis);
  void VisitRotation(const rigkit::mkdRotationalAxis& axis);
  void VisitTool();
  void VisitWorkpiece();

  void VisitTransform(const rigkit::mkdCoordinateTransform& transform);
  bool RecordAdapter(const krstring& name, const Matrix& matrix, const Names& below);
  void RecordTransform(const krstring& name, const Matrix& matrix, bool isTool, const krstring& target);
  void RecordChain(const Matrix& matrix, krTransfMatrix::Transforms& chains, const krstring& target) const;

  void OrderRotations();
  void OrderAxes();
  krstring DescribeTranslations() const;
  Kinds GetKind() const;
  krMachDefData MakeData() const;
  misc::krAutoPointer<krMachDef> MakeMachine() const;
  void CheckTransforms() const;
  void SetResults();

  const krRigkitMachDef& machine_;
  const krXMLInputOptions& options_;
  const krRigkitMachDef::ObjectMap& objects_;
  const float version_;
  krXMLInput result_;
  bool isCarrierGiven_ = false;           // in place of the workpiece
  // Filled by FoldAdditionalAxes before the walk; an axis without an entry isn't moved.
  std::map<krstring, Matrix> movements_;  // of axes that additional axes carry

  // With names given, both lists have their full size from the start and each axis goes into the
  // slot of its name, so an empty name marks one that wasn't found. Otherwise they grow in the
  // order of the walk until OrderAxes sorts them.
  std::vector<post::LinearAxis> linearAxes_;
  std::vector<RotaryAxis> rotaryAxes_;
  // Counted apart from the list, whose size says nothing about progress when names are given.
  int rotationsFound_ = 0;
  bool isToolFirst_ = false, isWorkpieceFirst_ = false;  // as the tree goes
  int fourAxisPosition_ = 0, fiveAxisType_ = 0;
  Names transformsToCheck_;
};

Interpreter::Interpreter(const krRigkitMachDef& machine, const krXMLInputOptions& options)
    : machine_(machine), options_(options), objects_(machine.GetObjectMap()), version_(machine.GetVersion()) {
  // Five names make three translations and two rotations. No names at all is valid and means that
  // the axes are found; one or two names can't be.
  const size_t count = options.axisNames.size();
  if (count > 6) throw krPostException(5038);
  if (count > 0 && count < 3) throw krPostException(5037);
  if (AreNamesGiven()) {
    linearAxes_.resize(3);
    rotaryAxes_.resize(count - 3);
  }
  result_.toolName = FindTool();
  if (options.workpieceName.IsEmpty()) {
    result_.workpieceName = Helper::GetWorkpieceObjectName(objects_);
  } else {
    result_.workpieceName = Helper::GetWorkpieceOfObject(objects_, options.workpieceName);
    // The helper turns the name of a carrier into that of its workpiece, so a different name shows
    // that a carrier was given. VisitTransform treats adapters differently then.
    isCarrierGiven_ = result_.workpieceName != options.workpieceName;
  }
}

// With one or two rotations given, the tool that they carry.
krstring Interpreter::FindTool() const {
  if (!options_.toolName.IsEmpty()) return options_.toolName;
  const size_t count = options_.axisNames.size();
  // The loop runs for four or five names only; with three rotations, or if none of them carries a
  // tool, the machine's own tool is taken.
  for (size_t i = 3; i < count && count < 6; ++i) {
    const krstring tool = Helper::FindDescendantOfType(objects_, options_.axisNames[i], rigkit::HeldTool);
    if (!tool.IsEmpty()) return tool;
  }
  return Helper::GetToolObjectName(objects_);
}

Matrix Interpreter::GetMovement(const krstring& axis) const {
  const auto movement = movements_.find(axis);
  return movement == movements_.end() ? Matrix() : movement->second;
}

const double* Interpreter::FindAdditionalAxis(const krstring& name) const {
  const auto& axes = options_.additionalAxes;
  const auto found =
      std::find_if(axes.begin(), axes.end(), [&](const auto& axis) { return axis.first == name; });
  return found == axes.end() ? nullptr : &found->second;
}

// True if the transform carries the object and no axis of the post-processor lies between them.
// For a transform above axis B that carries the tool it is false, for one between B and the tool
// it is true. Additional axes in between don't count, as they stand still.
bool Interpreter::Places(const krstring& transform, const krstring& object) const {
  const auto axes = Helper::CollectAncestors(machine_, object, kAxes);
  return Carries(transform, object) && std::none_of(axes.begin(), axes.end(), [&](const auto& axis) {
           return Carries(transform, axis->GetName()) && !FindAdditionalAxis(axis->GetName());
         });
}

// Multiplies from the outermost ancestor inwards. An additional axis at 90 degrees above a fixed
// transform T of the tool gives R(90) * T. A transform given in the options replaces the fixed
// ones, which are then skipped, and comes last in the product.
krMachDef::MatrixPointer Interpreter::FoldAdditionalAxes(const krstring& target) {
  if (!machine_.ObjectExists(target)) return {};
  const krMachDef::MatrixPointer given = krTransfMatrix::Find(options_.transforms, target);
  Matrix movement;
  bool isMoved = false;
  for (const auto& object : Helper::CollectAncestors(machine_, target, kAxes | kTransforms)) {
    const krstring& name = object->GetName();
    if (!(rigkit::krObjGetType::GetType(*object) & kAxes)) {
      if (!given && Places(name, target))
        movement = movement * GetMatrix(*object.DynamicCast<rigkit::mkdCoordinateTransform>());
    } else if (const double* value = FindAdditionalAxis(name)) {
      // The value is set on a clone, so the axis in the machine keeps its own.
      const auto copy = object->Clone().DynamicCast<rigkit::mkdAxis>();
      copy->SetValue(*value);
      movement = movement * ToDoubles(copy->CalculateValueMatrix());
      isMoved = true;
    } else if (isMoved) {
      // This axis belongs to the post-processor but sits on an additional one: what has been
      // gathered so far turns and shifts it, and VisitTranslation and VisitRotation apply that.
      movements_[name] = movement;
    }
  }
  if (given) return misc::MakeAutoPointer<Matrix>(movement * *given);
  // Without an additional axis the result is null even if fixed transforms were multiplied, and
  // the machine keeps the transform that MakeData finds.
  return isMoved ? misc::MakeAutoPointer<Matrix>(movement) : nullptr;
}

// Going depth first with each object before its children matters: VisitTool and VisitWorkpiece
// judge by the rotations counted so far, and RecordChain multiplies outer transforms before inner
// ones.
void Interpreter::VisitTree(const rigkit::mkdKinematicNode& node) {
  for (const auto& child : node.children) {
    const rigkit::mkdKinematicObject& object = *child->object;
    switch (rigkit::krObjGetType::GetType(object)) {
      case rigkit::TranslationalAxis:
        VisitTranslation(dynamic_cast<const rigkit::mkdAxis&>(object));
        break;
      case rigkit::RotationalAxis:
        VisitRotation(dynamic_cast<const rigkit::mkdRotationalAxis&>(object));
        break;
      case rigkit::HeldTool:
        if (object.GetName() == result_.toolName) VisitTool();
        break;
      case rigkit::WorkPiece:
        if (object.GetName() == result_.workpieceName) VisitWorkpiece();
        break;
      case rigkit::CoordinateTransform:
      case rigkit::MountAdapter:
        VisitTransform(dynamic_cast<const rigkit::mkdCoordinateTransform&>(object));
        break;
      default:
        break;
    }
    VisitTree(*child);
  }
}

void Interpreter::VisitTranslation(const rigkit::mkdAxis& axis) {
  const krstring& name = axis.GetName();
  if (!AreNamesGiven() && !IsOnTheWay(name)) return;
  // With names given, an axis is on the table if it carries no tool of any kind; otherwise it is
  // enough that it doesn't carry the chosen one.
  const bool isOnTable =
      AreNamesGiven() ? !CarriesKind(name, rigkit::HeldTool) : !Carries(name, result_.toolName);
  Point direction = Point(axis.GetInitialDirection()).Transform(GetMovement(name), true);
  const post::LinearAxis record{name,
                                direction * (isOnTable ? -1.0 : 1.0),
                                axis.GetMinValue(),
                                axis.GetMaxValue(),
                                axis.GetInitialValue(),
                                isOnTable};
  if (!AreNamesGiven()) {
    linearAxes_.push_back(record);
    // A fourth translation on the way to the tool or the workpiece can't be assigned to X, Y or Z.
    if (linearAxes_.size() > 3) throw krPostException(5038);
    return;
  }
  for (size_t i = 0; i < 3; ++i) {
    // Axes that aren't among the given names match no slot and are passed over.
    if (options_.axisNames[i] == name) linearAxes_[i] = record;
  }
}

void Interpreter::VisitRotation(const rigkit::mkdRotationalAxis& axis) {
  const krstring& name = axis.GetName();
  if (!AreNamesGiven() && !IsOnTheWay(name)) return;
  const Matrix movement = GetMovement(name);
  const RotaryAxis record{name,
                          {.direction = Point(axis.GetInitialDirection()).Transform(movement, true),
                           .point = Point(axis.GetRotationPoint()).Transform(movement),
                           .min = axis.GetMinValue(),
                           .max = axis.GetMaxValue(),
                           .isOnTable = !CarriesKind(name, rigkit::HeldTool)},
                          axis.GetInitialValue()};
  if (!AreNamesGiven()) {
    rotaryAxes_.push_back(record);
    ++rotationsFound_;
    if (rotaryAxes_.size() > 3) throw krPostException(5040);
    return;
  }
  for (size_t i = 0; i < rotaryAxes_.size(); ++i) {
    if (options_.axisNames[i + 3] != name) continue;
    rotaryAxes_[i] = record;
    ++rotationsFound_;
  }
}

// The rotations that come before the tool or the workpiece carry it, those behind carry the other.
void Interpreter::VisitTool() {
  if (isWorkpieceFirst_) return;
  isToolFirst_ = true;
  fourAxisPosition_ = rotationsFound_ == 0 ? 1 : 0;
  fiveAxisType_ = std::max(3 - rotationsFound_, 1);
}

// Does the same from the other side: if the workpiece comes first, the rotations found so far are
// those of the table, so none gives type 1 and two give type 3. It also brings two found rotations
// into the order from workpiece to tool. A table is walked from the base to the workpiece and so
// comes out backwards, and a head found before the table has to go behind it. Given names keep
// their order.
void Interpreter::VisitWorkpiece() {
  bool isSwapped = false;
  if (isToolFirst_) {
    isSwapped = rotationsFound_ == 2 && fiveAxisType_ >= 2;
  } else {
    isWorkpieceFirst_ = true;
    fourAxisPosition_ = rotationsFound_ == 0 ? 0 : 1;
    fiveAxisType_ = std::min(1 + rotationsFound_, 3);
    isSwapped = rotationsFound_ >= 2;
  }
  if (isSwapped && !AreNamesGiven()) std::swap(rotaryAxes_[0], rotaryAxes_[1]);
}

void Interpreter::VisitTransform(const rigkit::mkdCoordinateTransform& transform) {
  // Transforms of machines below version 1.5 have no effect here.
  if (version_ < 1.5f) return;
  const krstring& name = transform.GetName();
  const Matrix matrix = GetMatrix(transform);
  if (isCarrierGiven_) {
    const Names transforms = Helper::CollectDescendantNames(objects_, name, rigkit::CoordinateTransform),
                adapters = Helper::CollectDescendantNames(objects_, name, rigkit::MountAdapter);
    if (RecordAdapter(name, matrix, transforms) || RecordAdapter(name, matrix, adapters)) return;
    // An adapter with no further transform below is skipped: RecordAdapter has already been asked
    // when the walk passed what carries it.
    if (transforms.empty() && adapters.empty() && IsAdapter(name)) return;
  }
  // A transform that carries both the tool and the workpiece moves them together, so it isn't
  // checked against the axes.
  const bool isForOne = CarriesKind(name, rigkit::WorkPiece) != CarriesKind(name, rigkit::HeldTool);
  if (options_.checkTransforms && isForOne && !IsIdentity(matrix)) transformsToCheck_.push_back(name);
  for (const rigkit::krObjType kind : {rigkit::WorkPiece, rigkit::HeldTool}) {
    for (const krstring& target : Helper::CollectDescendantNames(objects_, name, kind)) {
      if (Places(name, target)) RecordTransform(name, matrix, kind == rigkit::HeldTool, target);
    }
  }
}

// A workpiece in an adapter is placed by what carries the adapter.
bool Interpreter::RecordAdapter(const krstring& name, const Matrix& matrix, const Names& below) {
  for (const krstring& adapter : below) {
    const krstring workpiece = Helper::FindChildOfType(objects_, adapter, rigkit::WorkPiece);
    if (!IsAdapter(adapter) || workpiece.IsEmpty()) continue;
    if (Places(name, workpiece)) {
      result_.transforms.workpieces.insert_or_assign(workpiece, matrix);
      RecordChain(matrix, result_.transforms.workpieceChains, workpiece);
    }
    return true;
  }
  return false;
}

void Interpreter::RecordTransform(const krstring& name, const Matrix& matrix, bool isTool,
                                  const krstring& target) {
  krTransfMatrix& transforms = result_.transforms;
  // Ancestors come from the outermost to the nearest, so only the last transform above the target
  // becomes its single matrix; the others count in the chain alone.
  if (Helper::CollectAncestors(machine_, target, kTransforms).back()->GetName() == name) {
    // Before version 1.7 the transform of the chosen workpiece is recorded as the identity.
    const bool isOldWorkpiece = !isTool && target == result_.workpieceName && version_ < 1.7f;
    const bool isNew = (isTool ? transforms.tools : transforms.workpieces)
                           .emplace(target, isOldWorkpiece ? Matrix() : matrix)
                           .second;
    // A target that already has its matrix means that two objects share its name.
    if (!isNew) throw krPostException(isTool ? 5072 : 5073);
  }
  RecordChain(matrix, isTool ? transforms.toolChains : transforms.workpieceChains, target);
}

void Interpreter::RecordChain(const Matrix& matrix, krTransfMatrix::Transforms& chains,
                              const krstring& target) const {
  if (version_ < 1.8f) return;
  Matrix& chain = chains[target];  // a new one is the identity
  // Outer times inner: if A carries B and B the tool, the chain becomes A * B.
  chain = chain * matrix;
}

// From the workpiece to the tool: down the table to the base, then out along the head.
void Interpreter::OrderRotations() {
  std::stable_partition(rotaryAxes_.begin(), rotaryAxes_.end(),
                        [](const RotaryAxis& rotation) { return rotation.axis.isOnTable; });
  for (const auto& [i, j] : {std::pair(0, 1), std::pair(0, 2), std::pair(1, 2)}) {
    RotaryAxis &first = rotaryAxes_[static_cast<size_t>(i)], &second = rotaryAxes_[static_cast<size_t>(j)];
    if (first.axis.isOnTable != second.axis.isOnTable) continue;
    // On the table the carried rotation is nearer to the workpiece and comes first; in the head
    // the carrying one is nearer to the base and comes first.
    const bool isWrong =
        first.axis.isOnTable ? Carries(first.name, second.name) : Carries(second.name, first.name);
    if (isWrong) std::swap(first, second);
  }
}

// What the machine has of a tool, a workpiece and the translations between them.
krstring Interpreter::DescribeTranslations() const {
  const auto isMissing = [&](const krstring& name) { return !objects_.contains(name); };
  if (isMissing(result_.toolName)) return L"The tool is missing: a <geometry> with the objtype \"tool\"";
  if (isMissing(result_.workpieceName))
    return L"The workpiece is missing: a <geometry> with the objtype \"workpiece\"";
  krstring found;
  for (const post::LinearAxis& axis : linearAxes_) {
    if (!axis.name.IsEmpty()) found += (found.IsEmpty() ? L" \"" : L", \"") + axis.name + L"\"";
  }
  return L"Translations that carry the tool or the workpiece:" +
         (found.IsEmpty() ? krstring(L" none") : found);
}

void Interpreter::OrderAxes() {
  const auto isMissing = [](const auto& axis) { return axis.name.IsEmpty(); };
  if (linearAxes_.size() < 3 || std::any_of(linearAxes_.begin(), linearAxes_.end(), isMissing)) {
    // The exception carries a cause that says which translations were found, as the number alone
    // doesn't tell what the machine lacks.
    const misc::krException cause(0, DescribeTranslations());
    throw krPostException(5037, &cause);
  }
  if (std::any_of(rotaryAxes_.begin(), rotaryAxes_.end(), isMissing)) throw krPostException(5003);
  if (!AreNamesGiven()) {
    const std::vector<post::LinearAxis> found = linearAxes_;
    const std::array<size_t, 3> order = post::AssignLinearAxes({found[0], found[1], found[2]});
    // The result says for X, Y and Z which of the found axes to take: with {2, 0, 1} the third one
    // found becomes X. The copy is needed because the slots are overwritten on the way.
    for (size_t i = 0; i < 3; ++i) linearAxes_[i] = found[order[i]];
    if (rotaryAxes_.size() == 3) OrderRotations();
  }
  if (version_ > 1.3f) return;
  // Older machines have no directions.
  for (size_t i = 0; i < 3; ++i) {
    // The directions read from the tree are replaced only after the assignment, which still uses
    // them.
    linearAxes_[i].direction = Point(i == 0, i == 1, i == 2);
    if (AreNamesGiven()) linearAxes_[i].isOnTable = false;
  }
}

Kinds Interpreter::GetKind() const {
  // The cast relies on the first enumerators being numbered by their count of rotations. With
  // three found rotations a fixed third one gives Six and a moving one SixContour.
  if (rotaryAxes_.size() < 3) return static_cast<Kinds>(rotaryAxes_.size());
  return AreNamesGiven() || rotaryAxes_[2].axis.IsFixed() ? Kinds::Six : Kinds::SixContour;
}

krMachDefData Interpreter::MakeData() const {
  krMachDefData data;
  data.units = machine_.GetUnits();
  const bool isVector = options_.spindleDirection.SquaredLength() > 1e-12;
  // Without given names a direction only says that the tool is defined by a vector, and z takes
  // its place. A zero direction is passed on as it is, for the holder's transform to decide.
  data.spindleDir = isVector && !AreNamesGiven() ? Point(0, 0, 1) : options_.spindleDirection;
  data.translationX = linearAxes_[0].direction;
  data.translationY = linearAxes_[1].direction;
  data.translationZ = linearAxes_[2].direction;
  data.transAxisMinLimit = {linearAxes_[0].min, linearAxes_[1].min, linearAxes_[2].min};
  data.transAxisMaxLimit = {linearAxes_[0].max, linearAxes_[1].max, linearAxes_[2].max};
  for (size_t i = 0; i < rotaryAxes_.size(); ++i) data.rotationAxes[i] = rotaryAxes_[i].axis;
  const krTransfMatrix& transforms = result_.transforms;
  // The f matters: 1.8 as a float is slightly less than the double 1.8, so a comparison with the
  // latter would exclude version 1.8 itself. From there on the whole chain counts, before it only
  // the nearest transform.
  const bool hasChains = version_ >= 1.8f;
  data.workpieceTransform = krTransfMatrix::Find(
      hasChains ? transforms.workpieceChains : transforms.workpieces, result_.workpieceName);
  data.holderTransform =
      krTransfMatrix::Find(hasChains ? transforms.toolChains : transforms.tools, result_.toolName);
  // Without a post definition nothing but its transform says where an angle head points.
  const bool isTurned =
      data.holderTransform && Distance(data.holderTransform->GetColumn(2), Point(0, 0, 1)) > 1e-5;
  if (isTurned && machine_.GetPostDefinitions().empty()) data.spindleDir = {};
  data.validations = options_.validations;
  data.fourAxisPosition = fourAxisPosition_;
  data.fiveAxisType = fiveAxisType_;
  const Kinds kind = GetKind();
  // The first rotation of a head is measured from the second.
  if (kind == Kinds::Five && fiveAxisType_ == 1) data.rotationAxes[0].point -= data.rotationAxes[1].point;
  if (kind == Kinds::Six && AreNamesGiven()) data.rotationAxes[2].max = 0;  // the post definition knows it
  if (kind == Kinds::SixContour) data.machineDefinitionType = krMachDef::MachineDefinitionType::Contour;
  return data;
}

// Without a transform the tool points along z. Only afterwards the machine hears that the holder decides:
// what is wrong with it until then are its axes.
misc::krAutoPointer<krMachDef> Interpreter::MakeMachine() const {
  krMachDefData data = MakeData();
  // A zero direction together with a holder transform isn't plain and reaches the machine
  // unchanged.
  const bool isPlain = !data.holderTransform && data.spindleDir.SquaredLength() <= 1e-12;
  if (isPlain) data.spindleDir = Point(0, 0, 1);
  const auto machine = post::krMachDefUtils::CreateMachDef(GetKind(), data);
  if (isPlain) machine->SetSpindleDefinedAsVector(false);
  return machine;
}

// Relies on the names that SetResults stores. It runs after the machine is made, so errors in the
// axes are raised before 5126.
void Interpreter::CheckTransforms() const {
  for (const krstring& transform : transformsToCheck_) {
    for (const krstring& axis : result_.axisNames) {
      if (Carries(transform, axis)) throw krPostException(5126);
    }
  }
}

void Interpreter::SetResults() {
  for (size_t i = 0; i < 3; ++i) {
    result_.axisNames.push_back(linearAxes_[i].name);
    result_.initialValues.push_back(linearAxes_[i].initialValue);
    // Taken after OrderAxes, which clears the flag for given axes of machines up to version 1.3.
    result_.isReversed[i] = linearAxes_[i].isOnTable;
  }
  for (const RotaryAxis& axis : rotaryAxes_) {
    result_.axisNames.push_back(axis.name);
    result_.initialValues.push_back(axis.initialValue);
  }
}

krXMLInput Interpreter::Run() {
  for (const auto& [name, value] : options_.additionalAxes) {
    // An additional axis has to be in the machine and can't be one of the post-processor's at the
    // same time.
    if (!machine_.ObjectExists(name) || IsIn(options_.axisNames, name)) throw krPostException(5137);
  }
  // Has to come before the walk, which needs the movements noted here.
  const krMachDef::MatrixPointer holder = FoldAdditionalAxes(result_.toolName),
                                 workpiece = FoldAdditionalAxes(result_.workpieceName);
  VisitTree(machine_.GetKinematicTree().GetRoot());
  OrderAxes();
  SetResults();
  result_.machine = MakeMachine();
  CheckTransforms();
  // The folded matrices replace what MakeData took from the kinematics; the transforms in the
  // result stay those of the kinematics.
  if (holder) result_.machine->SetHolderTransform(holder, false);
  if (workpiece) result_.machine->SetWorkpieceTransform(workpiece, false);
  return result_;
}

}  // namespace

krXMLInput krXMLInput::Interpret(const krRigkitMachDef& machine, const krXMLInputOptions& options) {
  // The job's own machine stays as it is.
  const auto copy = machine.CloneUnattached();
  // Mounting comes before the Interpreter is built, because its constructor already looks for the
  // tool and may find it in a magazine.
  for (const auto& [target, magazine] : options.magazineMounts)
    Helper::MountMagazine(*copy, target, magazine);
  return Interpreter(*copy, options).Run();
}
