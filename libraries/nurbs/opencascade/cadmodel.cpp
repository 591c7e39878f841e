#include "nurbs/opencascade/cadmodel.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <IGESControl_Controller.hxx>
#include <IGESControl_Reader.hxx>
#include <IGESControl_Writer.hxx>
#include <IGESData_IGESEntity.hxx>
#include <IGESData_IGESModel.hxx>
#include <IGESGeom_BSplineCurve.hxx>
#include <IGESGeom_CurveOnSurface.hxx>
#include <IGESSolid_EdgeList.hxx>
#include <IGESSolid_Loop.hxx>
#include <Interface_Static.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_PrinterOStream.hxx>
#include <Precision.hxx>
#include <STEPControl_Reader.hxx>
#include <ShapeAlgo.hxx>
#include <ShapeAlgo_AlgoContainer.hxx>
#include <ShapeAnalysis_Wire.hxx>
#include <ShapeExtend_WireData.hxx>
#include <Standard_Failure.hxx>
#include <Standard_NullObject.hxx>
#include <TColStd_SequenceOfAsciiString.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_TShape.hxx>
#include <TopoDS_Vertex.hxx>
#include <TransferBRep.hxx>
#include <Transfer_TransientProcess.hxx>
#include <XSAlgo.hxx>
#include <XSControl_TransferReader.hxx>
#include <XSControl_WorkSession.hxx>
#include <algorithm>
#include <fstream>
#include <iterator>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "nurbs/opencascade/convertshape.h"
#include "nurbs/opencascade/loadiges.h"
#include "nurbs/opencascade/loadstep.h"
#include "nurbs/opencascade/repairshape.h"
#include "nurbs/opencascade/tomodeller.h"

namespace kit::exchange {
namespace {

// The readers share tables: two at a time can crash.
std::mutex& GetReaderMutex() {
  static std::mutex mutex;
  return mutex;
}

// While a file is read or written: the modeller has one set of settings and messages for the whole program,
// and the host may use it, too.
class ModellerScope {
 public:
  ModellerScope() {
    for (const auto& [name, value] : kSettings) {
      if (!Interface_Static::IsPresent(name)) continue;  // nobody has changed it yet
      settings_.emplace_back(name, Interface_Static::IVal(name));
      Interface_Static::SetIVal(name, value);
    }
    // A library writes nothing to the program's output.
    for (const Handle(Message_Printer) & printer : Message::DefaultMessenger()->Printers()) {
      if (!printer->IsKind(STANDARD_TYPE(Message_PrinterOStream))) continue;
      printers_.emplace_back(printer, printer->GetTraceLevel());
      printer->SetTraceLevel(static_cast<Message_Gravity>(Message_Fail + 1));
    }
  }
  ~ModellerScope() {
    for (const auto& [name, value] : settings_) Interface_Static::SetIVal(name, value);
    for (const auto& [printer, level] : printers_) printer->SetTraceLevel(level);
  }
  ModellerScope(const ModellerScope&) = delete;
  ModellerScope& operator=(const ModellerScope&) = delete;

 private:
  using Setting = std::pair<const char*, int>;
  // Those that change sizes or leave something out. Here they are as a new program has them.
  static constexpr Setting kSettings[] = {
      {"xstep.cascade.unit", 2},            // mm
      {"step.angleunit.mode", 0},           // that of the file
      {"read.step.assembly.level", 1},      // all
      {"read.step.product.context", 1},     // all
      {"read.step.shape.relationship", 1},  // on
      {"read.iges.onlyvisible", 0},         // off
      {"read.surfacecurve.mode", 0},        // that of the file
  };
  const std::lock_guard<std::mutex> lock_{GetReaderMutex()};
  std::vector<Setting> settings_;
  std::vector<std::pair<Handle(Message_Printer), Message_Gravity>> printers_;
};

// The IGES reader joins the curves of a border, also those that it couldn't convert.
class BorderJoiner : public ShapeAlgo_AlgoContainer {
 public:
  Standard_Boolean ConnectNextWire(const Handle(ShapeAnalysis_Wire) & border,
                                   const Handle(ShapeExtend_WireData) & next, Standard_Real tolerance,
                                   Standard_Real& distance, Standard_Boolean& isBorderReversed,
                                   Standard_Boolean& isNextReversed) const override {
    if (border->WireData().IsNull() || next.IsNull()) throw Standard_NullObject("a border without a curve");
    return ShapeAlgo_AlgoContainer::ConnectNextWire(border, next, tolerance, distance, isBorderReversed,
                                                    isNextReversed);
  }
};

// While a file is read: the modeller asks the same object when it writes.
class RepairScope {
 public:
  RepairScope() {
    XSAlgo::SetAlgoContainer(new ShapeRepairer);
    ShapeAlgo::SetAlgoContainer(new BorderJoiner);
  }
  ~RepairScope() {
    XSAlgo::SetAlgoContainer(repairs_);
    ShapeAlgo::SetAlgoContainer(borders_);
  }
  RepairScope(const RepairScope&) = delete;
  RepairScope& operator=(const RepairScope&) = delete;

 private:
  const Handle(XSAlgo_AlgoContainer) repairs_ = XSAlgo::AlgoContainer();
  const Handle(ShapeAlgo_AlgoContainer) borders_ = ShapeAlgo::AlgoContainer();
};

// While a STEP file is read: the modeller finds parameter curves for borders only as exact as the file claims
// to be, which may be a tenth of a millimetre. It uses the same settings for IGES files.
class PrecisionScope {
 public:
  PrecisionScope() {
    Interface_Static::SetIVal(kMode, 1);  // ours, not that of the file
    Interface_Static::SetRVal(kValue, 1e-4);
  }
  ~PrecisionScope() {
    Interface_Static::SetIVal(kMode, mode_);
    Interface_Static::SetRVal(kValue, value_);
  }
  PrecisionScope(const PrecisionScope&) = delete;
  PrecisionScope& operator=(const PrecisionScope&) = delete;

 private:
  static constexpr char kMode[] = "read.precision.mode", kValue[] = "read.precision.val";
  const int mode_ = Interface_Static::IVal(kMode);
  const double value_ = Interface_Static::RVal(kValue);
};

// Of lengths, in mm. Other names count as mm, which the reader turns all lengths into.
double GetUnit(TCollection_AsciiString name) {
  name.LowerCase();
  constexpr std::pair<const char*, double> kUnits[] = {
      {"millimetre", 1},    {"inch", 25.4},  {"metre", 1000},    {"centimetre", 10}, {"foot", 304.8},
      {"micrometre", 1e-3}, {"mil", 0.0254}, {"kilometre", 1e6}, {"yard", 914.4},    {"mile", 1609344}};
  const auto* unit = std::find_if(std::begin(kUnits), std::end(kUnits),
                                  [&](const auto& candidate) { return name.IsEqual(candidate.first); });
  return unit == std::end(kUnits) ? 1 : unit->second;
}

void Scale(CadModel& model, double factor) {
  const auto scale = [&](std::vector<cadcam::krControlPoint>& points) {
    for (cadcam::krControlPoint& p : points) p = {factor * p.x, factor * p.y, factor * p.z, p.weight};
  };
  for (Point& p : model.points) p *= factor;
  for (ModelFace& face : model.faces) {
    scale(face.surface.net);
    for (std::vector<Curve>& border : face.borders) {
      for (Curve& curve : border) scale(curve.points);
    }
  }
  for (CurveChain& chain : model.curves) {
    for (ModelCurve& curve : chain) {
      scale(curve.curve.points);
      curve.centre *= factor;
    }
  }
}

// IGES faces have no flag for their outer side: it becomes that of Su x Sv.
void TurnOuterSideUp(ModelFace& face) {
  if (!face.isReversed) return;
  face.surface = Transpose(face.surface);
  for (Curve& loop : face.loops) {
    for (cadcam::krControlPoint& p : loop.points) std::swap(p.x, p.y);
  }
  face.isReversed = false;
}

bool IsEmpty(const CadModel& model) {
  return model.faces.empty() && model.curves.empty() && model.points.empty();
}

// Of faces, curves and points, with all copies that an assembly places: thirty levels of two make a billion.
double CountPlaced(const TopoDS_Shape& shape, std::unordered_map<const TopoDS_TShape*, double>& counts) {
  if (shape.IsNull()) return 0;
  const auto [found, isNew] = counts.try_emplace(shape.TShape().get(), 1);
  double& count = found->second;
  if (!isNew || shape.ShapeType() == TopAbs_FACE) return count;
  for (TopoDS_Iterator part(shape); part.More(); part.Next()) count += CountPlaced(part.Value(), counts);
  return count;
}

// The reader leaves out what it can't make a shape of.
Result<CadModel> Transfer(XSControl_Reader& reader, double unit,
                          const std::vector<Handle(Standard_Transient)>& faces) {
  CadModel model;
  model.unit = unit;
  // Not all roots at once, for which the reader looks into each copy.
  const int roots = reader.NbRootsForTransfer();
  for (int i = 1; i <= roots; ++i) reader.TransferOneRoot(i);
  std::unordered_map<const TopoDS_TShape*, double> counts;
  double placed = 0;
  for (int i = 1; i <= reader.NbShapes(); ++i) placed += CountPlaced(reader.Shape(i), counts);
  const auto entities = static_cast<size_t>(reader.Model()->NbEntities());
  if (placed > 1e6 + static_cast<double>(entities)) return {{}, Status::InvalidInput};
  std::unordered_set<const TopoDS_TShape*> found;
  // 3 GB for copies, about as much as in drawings. Parts alone have up to 140 points for each entity in real
  // files.
  size_t mostPoints = 100'000'000 + 200 * entities;
  for (int i = 1; i <= reader.NbShapes(); ++i) {
    const TopoDS_Shape shape = reader.Shape(i);
    mostPoints -= ConvertShape(shape, model, mostPoints);
    for (TopExp_Explorer part(shape, TopAbs_FACE); part.More(); part.Next())
      found.insert(part.Current().TShape().get());
  }
  const Handle(Transfer_TransientProcess) results = reader.WS()->TransferReader()->TransientProcess();
  model.failedFaces += static_cast<size_t>(
      std::count_if(faces.begin(), faces.end(), [&](const Handle(Standard_Transient) & face) {
        const TopoDS_Shape shape = face.IsNull() ? TopoDS_Shape() : TransferBRep::ShapeResult(results, face);
        TopExp_Explorer part(shape, TopAbs_FACE);
        while (part.More() && !found.contains(part.Current().TShape().get())) part.Next();
        return !part.More();
      }));
  const Status status = IsEmpty(model) && model.failedFaces > 0 ? Status::InvalidInput : Status::Success;
  return {std::move(model), status};
}

// Trimmed surfaces, and the faces of solids.
std::vector<Handle(Standard_Transient)> FindFaces(const IGESData_IGESModel& model) {
  std::vector<Handle(Standard_Transient)> faces;
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const int type = model.Entity(i)->TypeNumber();
    if (type == 143 || type == 144 || type == 510) faces.push_back(model.Entity(i));
  }
  return faces;
}

// Curves of a border in space and in the parameter plane, where there may be none.
struct BorderCurves {
  Handle(IGESData_IGESEntity) inSpace, inPlane;
};

// Of a trimmed surface, or of a solid's face if it has a single edge.
BorderCurves GetBorderCurves(const Handle(IGESData_IGESEntity) & border) {
  if (const auto curve = Handle(IGESGeom_CurveOnSurface)::DownCast(border); !curve.IsNull())
    return {curve->Curve3D(), curve->CurveUV()};
  const auto loop = Handle(IGESSolid_Loop)::DownCast(border);
  if (loop.IsNull() || loop->NbEdges() != 1) return {};
  const auto edges = Handle(IGESSolid_EdgeList)::DownCast(loop->Edge(1));
  const int index = loop->ListIndex(1);
  if (edges.IsNull() || index < 1 || index > edges->NbEdges()) return {};
  return {edges->Curve(index), loop->NbParameterCurves(1) > 0 ? loop->ParametricCurve(1, 1) : nullptr};
}

// Some programs lose borders so: their curve in space is a point. At the pole of a ball it is one, too, but
// there the curve in the parameter plane is open.
bool IsEmptyBorder(const BorderCurves& border, double tolerance) {
  const auto inSpace = Handle(IGESGeom_BSplineCurve)::DownCast(border.inSpace);
  if (inSpace.IsNull()) return false;
  for (int i = 1; i <= inSpace->UpperIndex(); ++i)
    if (inSpace->Pole(i).Distance(inSpace->Pole(0)) > tolerance) return false;
  if (border.inPlane.IsNull()) return true;
  const auto inPlane = Handle(IGESGeom_BSplineCurve)::DownCast(border.inPlane);
  return !inPlane.IsNull() &&
         (inPlane->IsClosed() ||
          inPlane->Pole(0).Distance(inPlane->Pole(inPlane->UpperIndex())) <= Precision::Confusion());
}

size_t CountEmptyBorders(const IGESData_IGESModel& model) {
  const double tolerance = 1e-5 / model.GlobalSection().UnitValue();  // writers leave up to 3e-7 mm
  size_t count = 0;
  for (int i = 1; i <= model.NbEntities(); ++i)
    count += IsEmptyBorder(GetBorderCurves(model.Entity(i)), tolerance);
  return count;
}

template <class Function>
Result<CadModel> ReadGuarded(Function&& read) {
  const ModellerScope scope;
  try {
    return read();
  } catch (const Standard_Failure&) {
    return {{}, Status::InvalidInput};
  } catch (const std::ios_base::failure&) {  // of a folder, too, which opens like a file
    return {{}, Status::OutsideOfDomain};
  }
}

}  // namespace

Result<CadModel> ReadStep(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  if (!stream) return {{}, Status::OutsideOfDomain};
  return ReadStep(stream);
}

Result<CadModel> ReadStep(std::istream& stream) {
  return ReadGuarded([&]() -> Result<CadModel> {
    STEPControl_Reader reader;
    const RepairScope repairs;
    const PrecisionScope precision;
    const Result<StepContents> contents = LoadStep({std::istreambuf_iterator<char>(stream), {}}, reader);
    if (contents.status != Status::Success) return {{}, contents.status};
    TColStd_SequenceOfAsciiString lengths, angles, solidAngles;
    reader.FileUnits(lengths, angles, solidAngles);
    const double unit = lengths.IsEmpty() ? 1 : GetUnit(lengths.First());
    reader.SetSystemLengthUnit(1);  // the reader's tolerances are made for mm
    Result<CadModel> model = Transfer(reader, unit, contents.value.faces);
    model.value.lostPlacements = contents.value.lostPlacements;
    if (IsEmpty(model.value) && !contents.value.isWhole) model.status = Status::InvalidInput;
    if (unit != 1) Scale(model.value, 1 / unit);
    return model;
  });
}

Result<CadModel> ReadIges(const std::string& path) {
  return ReadGuarded([&]() -> Result<CadModel> {
    IGESControl_Reader reader;
    const RepairScope repairs;
    const Status status = LoadIges(path, reader);
    if (status != Status::Success) return {{}, status};
    const double unit = reader.IGESModel()->GlobalSection().UnitValue();
    Result<CadModel> model = Transfer(reader, unit, FindFaces(*reader.IGESModel()));
    model.value.emptyBorders = CountEmptyBorders(*reader.IGESModel());
    model.value.resolution = reader.IGESModel()->GlobalSection().Resolution();
    if (unit != 1) Scale(model.value, 1 / unit);  // the reader gives mm, whatever the file has
    return model;
  });
}

Status WriteIges(const std::string& path, const CadModel& model) {
  const ModellerScope scope;
  try {
    // The writer takes mm and turns them into the file's unit.
    CadModel scaled = model;
    Scale(scaled, model.unit);
    IGESControl_Controller::Init();
    IGESControl_Writer writer(model.unit == 25.4 ? "INCH" : "MM", 0);
    for (ModelFace& face : scaled.faces) {
      TurnOuterSideUp(face);
      if (!face.borders.empty() || !writer.AddShape(MakeFace(face.surface, face.loops)))
        return Status::InvalidInput;
    }
    for (const CurveChain& chain : scaled.curves) {
      std::vector<Curve> curves;
      for (const ModelCurve& piece : chain) curves.push_back(piece.curve);
      writer.AddGeom(ToModeller(Join(curves).value));
    }
    for (const Point& p : scaled.points) {
      writer.AddShape(BRepBuilderAPI_MakeVertex(gp_Pnt(p.x, p.y, p.z)).Vertex());
    }
    writer.ComputeModel();
    return writer.Write(path.c_str()) ? Status::Success : Status::OutsideOfDomain;
  } catch (const Standard_Failure&) {
    return Status::InvalidInput;
  }
}

}  // namespace kit::exchange
