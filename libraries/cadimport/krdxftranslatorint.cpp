#include "cadimport/krdxftranslatorint.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "cadimport/dropcopies.h"
#include "cadimport/dxfentities.h"
#include "cadimport/vexception.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"
#include "platform/os/messagebox.h"

namespace {

using Matrix = cadcam::krMatrix<double, 4, 4>;

constexpr size_t kMaxCurves = 10'000'000;
constexpr int kMaxDepth = 1000;  // of blocks in blocks

// A block in a grid of columns and rows.
struct Insert {
  std::string_view blockName;
  Matrix frame, scale;  // the grid lies in the frame and isn't scaled
  int columns, rows;
  kit::Point step;
};

struct Block {
  kit::Point basePoint;
  std::vector<kit::Curve> curves;
  std::vector<Insert> inserts;
  bool isGiven = true;  // at its own coordinates
  bool isOpen = false;  // being placed: it can't be placed inside itself
  size_t size = 0;      // as each placement counts
};

Matrix MakeMove(const kit::Point& by) {
  Matrix matrix;
  matrix.SetColumn(3, by);
  return matrix;
}

Insert ReadInsert(const DxfObject& object) {
  Matrix rotation, scale;
  rotation.SetRotationAroundAxis({0, 0, 1}, object.GetNumber(50));
  for (int i = 0; i < 3; ++i) scale(i, i) = object.GetNumber(41 + i, 1);
  return {object.GetText(2),
          GetDxfFrame(object) * MakeMove(GetDxfPoint(object, 10)) * rotation,
          scale,
          std::max(1, object.GetInteger(70, 1)),
          std::max(1, object.GetInteger(71, 1)),
          {object.GetNumber(44), object.GetNumber(45), 0}};
}

// Programs keep dimensions, arrows, tables and sheets of paper in blocks of their own.
bool IsMadeByProgram(std::string_view blockName) {
  return blockName.starts_with('*') || blockName.starts_with('_');
}

// These don't say again that they lie on paper.
bool IsPartOfList(const DxfObject& object) {
  return object.Is("ATTRIB") || object.Is("SEQEND") || object.Is("ENDSEC");
}

class Drawing {
 public:
  explicit Drawing(std::string_view text);
  void AppendTo(krCurvArrayInt& curves);

 private:
  void LeaveOutInserted();
  // Calls visit(block, placement) for the inserted block and for all that are inserted in it.
  template <class Visit>
  void Place(const Insert& insert, const Matrix& outer, int depth, const Visit& visit);
  template <class Visit>
  void PlaceAll(const Visit& visit);
  void CheckSize();

  std::vector<Block> blocks_;                 // in the order of the file; the first is outside of all
  std::map<std::string_view, size_t> names_;  // of blocks
  bool isWhole_;
};

Drawing::Drawing(std::string_view text) : blocks_(1) {
  DxfReader reader(text);
  DxfObject object;
  Block paper;  // only given if the drawing has nothing else
  bool isInEntities = true;
  while (reader.Read(object)) {
    if (object.Is("BLOCK")) {
      const std::string_view name = object.GetText(2, object.GetText(3));
      names_.emplace(name, blocks_.size());
      blocks_.push_back({GetDxfPoint(object, 10), {}, {}, !IsMadeByProgram(name)});
      isInEntities = false;
    } else if (object.Is("SECTION")) {  // the last block has ended
      blocks_.emplace_back();
      isInEntities = AreSameNames(object.GetText(2), "ENTITIES");
    } else {
      const bool isOnPaper = isInEntities && object.GetInteger(67) == 1;
      if (isInEntities && !isOnPaper && !IsPartOfList(object)) paper.isGiven = false;
      Block& block = isOnPaper ? paper : blocks_.back();
      if (object.Is("INSERT")) {
        block.inserts.push_back(ReadInsert(object));
      } else {
        AppendDxfCurves(object, reader, block.curves);
      }
    }
  }
  blocks_.push_back(std::move(paper));
  isWhole_ = reader.IsNext("EOF");
  LeaveOutInserted();
}

void Drawing::LeaveOutInserted() {
  for (const Block& block : blocks_) {
    for (const Insert& insert : block.inserts) {
      const auto name = names_.find(insert.blockName);
      if (name != names_.end() && &blocks_[name->second] != &block) blocks_[name->second].isGiven = false;
    }
  }
}

template <class Visit>
void Drawing::Place(const Insert& insert, const Matrix& outer, int depth, const Visit& visit) {
  const auto name = names_.find(insert.blockName);
  if (name == names_.end()) return;
  Block& block = blocks_[name->second];
  if (block.isOpen) return;
  if (depth == kMaxDepth) throw VException("The blocks of the drawing are nested too deeply");
  block.isOpen = true;
  for (int row = 0; row < insert.rows; ++row) {
    for (int column = 0; column < insert.columns; ++column) {
      const Matrix step = MakeMove({column * insert.step.x, row * insert.step.y, 0});
      const Matrix placement = outer * insert.frame * step * insert.scale * MakeMove(-block.basePoint);
      visit(block, placement);
      for (const Insert& inner : block.inserts) Place(inner, placement, depth + 1, visit);
    }
  }
  block.isOpen = false;
}

template <class Visit>
void Drawing::PlaceAll(const Visit& visit) {
  for (Block& block : blocks_) {
    if (!block.isGiven) continue;
    block.isOpen = true;
    for (const Insert& insert : block.inserts) Place(insert, Matrix(), 0, visit);
    block.isOpen = false;
  }
}

// Few inserts can give any number of curves, or of placements without one. Ten points take as much memory as
// a line, and looking at an insert as much time as placing it, also where its block is open.
void Drawing::CheckSize() {
  for (Block& block : blocks_) {
    block.size = 1 + block.inserts.size() + block.curves.size();
    for (const kit::Curve& curve : block.curves) block.size += curve.points.size() / 10;
  }
  size_t count = 0;
  PlaceAll([&](const Block& block, const Matrix&) {
    count += block.size;
    if (count > kMaxCurves) throw VException("The inserted blocks of the drawing have too many curves");
  });
}

void Add(kit::Curve curve, std::vector<krCurveInt>& curves) {
  try {
    curves.emplace_back(std::move(curve), krCurveSpace::euclidean3d);
  } catch (const misc::krException& exception) {
    os::WriteDebugOutput((L"DXF: a curve was left out: " + exception.GetMessage() + L"\n").Wide());
  }
}

// What is there of it looks like a whole drawing.
void WarnOfMissingEnd() {
  os::ShowWarning(L"The drawing was cut off: curves may be missing");
}

void Drawing::AppendTo(krCurvArrayInt& curves) {
  CheckSize();
  std::vector<krCurveInt> added;
  PlaceAll([&](const Block& block, const Matrix& placement) {
    for (kit::Curve curve : block.curves) {
      kit::TransformPoints(curve.points, placement);
      Add(std::move(curve), added);
    }
  });
  for (Block& block : blocks_) {
    if (!block.isGiven) continue;
    for (kit::Curve& curve : block.curves) Add(std::move(curve), added);
  }
  DropCopies(added);
  for (const krCurveInt& curve : added) curves.AddCurve(curve);
  if (!isWhole_) WarnOfMissingEnd();
}

}  // namespace

void krDXFTranslatorInt::DXFRead(const std::wistream& stream, krCurvArrayInt& curves) {
  const std::wstring text{std::istreambuf_iterator<wchar_t>(stream.rdbuf()), {}};
  Drawing(misc::ToNarrowString(text)).AppendTo(curves);
}

void krDXFTranslatorInt::DXFRead(const misc::krstring& path, krCurvArrayInt& curves) {
  const std::optional<std::string> text = os::ReadFile(path.Wide());
  if (!text) throw VException("DxfIO::DxfIO exception.File can not be opened");
  Drawing(*text).AppendTo(curves);
}
