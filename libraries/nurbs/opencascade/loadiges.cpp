#include "nurbs/opencascade/loadiges.h"

#include <IGESData_FileProtocol.hxx>
#include <IGESData_IGESEntity.hxx>
#include <IGESData_IGESModel.hxx>
#include <IGESDraw.hxx>
#include <IGESDraw_Protocol.hxx>
#include <IGESSolid.hxx>
#include <IGESSolid_Protocol.hxx>
#include <Interface_EntityIterator.hxx>
#include <Interface_Graph.hxx>
#include <Interface_HGraph.hxx>
#include <XSControl_WorkSession.hxx>
#include <algorithm>
#include <fstream>
#include <iterator>
#include <queue>
#include <unordered_map>
#include <utility>
#include <vector>

#include "nurbs/opencascade/extent.h"
#include "nurbs/opencascade/igestext.h"

namespace kit::exchange {
namespace {

Status GetStatus(IFSelect_ReturnStatus status) {
  switch (status) {
    case IFSelect_RetDone:
      return Status::Success;
    case IFSelect_RetError:
      return Status::OutsideOfDomain;
    default:
      return Status::InvalidInput;
  }
}

// Whether a curve, a surface or a part of a solid couldn't be read: the transfer looks into it all the same.
bool HasEmptyEntities(const IGESData_IGESModel& model) {
  constexpr std::pair<int, int> kGeometry[] = {{100, 114}, {126, 130}, {140, 144}, {186, 186}, {502, 514}};
  for (int i = 1; i <= model.NbEntities(); ++i) {
    const int type = model.IsErrorEntity(i) ? model.Entity(i)->TypeNumber() : 0;
    for (const auto& [first, last] : kGeometry) {
      if (type >= first && type <= last) return true;
    }
  }
  return false;
}

// Also those that place what others hold.
bool IsGroup(const IGESData_IGESEntity& entity) {
  constexpr int kGroups[] = {1, 7, 9, 14, 15};
  const int type = entity.TypeNumber();
  return type == 308 || type == 408 ||
         (type == 402 && std::count(std::begin(kGroups), std::end(kGroups), entity.FormNumber()) > 0);
}

// Whether the transfer of one of the file's roots would never end, or crash: it goes into parts of parts,
// also into those of themselves, and doesn't know offsets of offsets.
class NestingChecker {
 public:
  explicit NestingChecker(const Interface_Graph& graph)
      : graph_(graph), entities_(static_cast<size_t>(graph.Size()) + 1) {
    entities_[0].isKnown = true;  // for those that aren't in the file
  }

  bool HasEnd(const Handle(Standard_Transient) & root) {
    Enter(graph_.EntityNumber(root));
    while (!path_.empty()) {
      auto& [whole, parts] = path_.back();
      if (!parts.More()) {
        whole->isOpen = false;
        if (whole->extent.IsTooLarge(entities_.size())) return false;
        path_.pop_back();
        continue;
      }
      Entity& part = entities_[static_cast<size_t>(graph_.EntityNumber(parts.Value()))];
      if (part.isOpen) return false;
      if (!part.isKnown) {
        Enter(graph_.EntityNumber(parts.Value()));
        continue;
      }
      parts.Next();
      if (!part.isShape) continue;
      if (whole->type == kOffset && part.holdsOffset) return false;
      whole->holdsOffset |= part.holdsOffset;
      // Edges and vertices stand in lists that all faces share.
      const bool isList = part.type == 502 || part.type == 504;
      whole->extent.Add(part.extent, isList || (whole->isGroup && !part.isGroup));
    }
    return !HasManyCopies(graph_.EntityNumber(root));
  }

 private:
  static constexpr int kOffset = 140;  // of a surface
  struct Entity {
    int type = 0;
    bool isKnown = false, isOpen = false, isShape = false, isGroup = false, holdsOffset = false;
    Extent extent;
  };
  struct Step {
    Entity* whole;
    Interface_EntityIterator parts;
  };

  // Of a shape in the same place, for which the transfer takes time by the square of their number.
  bool HasManyCopies(int root) const {
    if (!entities_[static_cast<size_t>(root)].isGroup) return false;
    // Seconds: 500 copies of one shape, or some of each in a large file.
    const double mostSquares = 500 * 500 + 10 * static_cast<double>(entities_.size());
    std::unordered_map<int, double> copies{{root, 1}};
    std::priority_queue<std::pair<double, int>> open;  // wholes before their parts
    open.emplace(0, root);
    double squares = 0;
    while (!open.empty() && squares <= mostSquares) {
      const int number = open.top().second;
      const Entity& whole = entities_[static_cast<size_t>(number)];
      const double count = copies[number];
      open.pop();
      if (!whole.isGroup) squares += count * (count - 1);
      if (!whole.isGroup) continue;
      for (Interface_EntityIterator parts = graph_.Shareds(graph_.Entity(number)); parts.More();
           parts.Next()) {
        const int partNumber = graph_.EntityNumber(parts.Value());
        const Entity& part = entities_[static_cast<size_t>(partNumber)];
        if (!part.isShape) continue;
        const auto [found, isNew] = copies.try_emplace(partNumber, 0);
        constexpr int kPlacement = 408;
        found->second = whole.type == kPlacement ? std::max(found->second, 1.0) : found->second + count;
        if (isNew) open.emplace(part.extent.levels, partNumber);
      }
    }
    return squares > mostSquares;
  }

  void Enter(int number) {
    const auto source = Handle(IGESData_IGESEntity)::DownCast(graph_.Entity(number));
    Entity& entity = entities_[static_cast<size_t>(number)];
    if (entity.isKnown) return;
    entity.isKnown = true;
    entity.type = source->TypeNumber();
    entity.isGroup = IsGroup(*source);
    const bool isMatrix = entity.type == 124;
    entity.isShape =
        entity.isGroup || (entity.type >= 100 && entity.type < 200 && !isMatrix) || entity.type >= 500;
    entity.holdsOffset = entity.type == kOffset;
    if (!entity.isShape) return;
    entity.isOpen = true;
    path_.push_back({&entity, graph_.Shareds(source)});
  }

  const Interface_Graph& graph_;
  std::vector<Entity> entities_;  // by their numbers, from 1
  std::vector<Step> path_;
};

bool IsNestedWithoutEnd(IGESControl_Reader& reader) {
  reader.WS()->ComputeGraph();
  NestingChecker checker(reader.WS()->HGraph()->Graph());
  const int roots = reader.NbRootsForTransfer();
  for (int i = 1; i <= roots; ++i) {
    if (!checker.HasEnd(reader.RootForTransfer(i))) return true;
  }
  return false;
}

}  // namespace

Status LoadIges(const std::string& path, IGESControl_Reader& reader) {
  std::ifstream stream(path, std::ios::binary);
  if (!stream) return Status::OutsideOfDomain;
  if (!HasWholeRecords({std::istreambuf_iterator<char>(stream), {}})) return Status::InvalidInput;
  // Not finite elements, attributes and macros, on whose damaged records the reader crashes: it takes them
  // for unknown ones now. Drawings say which curves are none of the part.
  const Handle(IGESData_FileProtocol) protocol = new IGESData_FileProtocol;
  protocol->Add(IGESSolid::Protocol());
  protocol->Add(IGESDraw::Protocol());
  reader.WS()->SetProtocol(protocol);
  const Status status = GetStatus(reader.ReadFile(path.c_str()));
  if (status != Status::Success) return status;
  const Handle(IGESData_IGESModel) model = reader.IGESModel();
  const bool isGood = model->NbEntities() > 0 &&  // none in other texts
                      !HasEmptyEntities(*model) && !IsNestedWithoutEnd(reader);
  return isGood ? Status::Success : Status::InvalidInput;
}

}  // namespace kit::exchange
