#include "cadimport/krdxftranslatorint.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "cadimport/dxfentities.h"
#include "cadimport/vexception.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"

namespace {

using Matrix = cadcam::krMatrix<double, 4, 4>;

constexpr size_t kMaxCurves = 10'000'000;
constexpr int kMaxDepth = 1000;  // of blocks in blocks

struct Insert {
  std::string_view blockName;
  Matrix placement;
};

struct Block {
  kit::Point basePoint;
  std::vector<kit::Curve> curves;
  std::vector<Insert> inserts;
  bool isOpen = false;   // being placed: it can't be placed inside itself
  bool isGiven = false;  // at its own place, by an insert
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
  return {object.GetText(2), GetDxfFrame(object) * MakeMove(GetDxfPoint(object, 10)) * rotation * scale};
}

bool IsIdentity(const Matrix& matrix) {
  const Matrix identity;
  return std::equal(std::begin(matrix.values), std::end(matrix.values), std::begin(identity.values),
                    [](double a, double b) { return std::abs(a - b) <= 1e-12; });
}

class Drawing {
 public:
  explicit Drawing(std::string_view text);
  void AppendTo(krCurvArrayInt& curves);

 private:
  // Calls visit(block, placement) for the inserted block and for all that are inserted in it.
  template <class Visit>
  void Place(const Insert& insert, const Matrix& outer, int depth, const Visit& visit);
  template <class Visit>
  void PlaceAll(const Visit& visit);
  void FindGivenBlocks();

  std::vector<Block> blocks_;                 // in the order of the file; the first is outside of all
  std::map<std::string_view, size_t> names_;  // of blocks
};

Drawing::Drawing(std::string_view text) : blocks_(1) {
  DxfReader reader(text);
  DxfObject object;
  while (reader.Read(object)) {
    if (object.Is("BLOCK")) {
      names_.emplace(object.GetText(2, object.GetText(3)), blocks_.size());
      blocks_.push_back({GetDxfPoint(object, 10), {}, {}});
    } else if (object.Is("SECTION")) {  // the last block has ended
      blocks_.emplace_back();
    } else if (object.Is("INSERT")) {
      blocks_.back().inserts.push_back(ReadInsert(object));
    } else {
      AppendDxfCurves(object, reader, blocks_.back().curves);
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
  const Matrix placement = outer * insert.placement * MakeMove(-block.basePoint);
  visit(block, placement);
  for (const Insert& inner : block.inserts) Place(inner, placement, depth + 1, visit);
  block.isOpen = false;
}

// Blocks that an insert has put at their own place aren't given there again.
template <class Visit>
void Drawing::PlaceAll(const Visit& visit) {
  for (Block& block : blocks_) {
    if (block.isGiven) continue;
    block.isOpen = true;
    for (const Insert& insert : block.inserts) Place(insert, Matrix(), 0, visit);
    block.isOpen = false;
  }
}

// Few blocks that are inserted in each other can give any number of curves, or of placements without one.
void Drawing::FindGivenBlocks() {
  size_t count = 0;
  PlaceAll([&](Block& block, const Matrix& placement) {
    count += block.curves.size() + 1;
    if (count > kMaxCurves) throw VException("The inserted blocks of the drawing have too many curves");
    block.isGiven = block.isGiven || IsIdentity(placement);
  });
}

void Append(kit::Curve curve, krCurvArrayInt& curves) {
  try {
    curves.AddCurve(krCurveInt(std::move(curve), krCurveSpace::euclidean3d));
  } catch (const misc::krException& exception) {
    os::WriteDebugOutput((L"DXF: a curve was left out: " + exception.GetMessage() + L"\n").Wide());
  }
}

void Drawing::AppendTo(krCurvArrayInt& curves) {
  FindGivenBlocks();
  PlaceAll([&](const Block& block, const Matrix& placement) {
    for (kit::Curve curve : block.curves) {
      kit::TransformPoints(curve.points, placement);
      Append(std::move(curve), curves);
    }
  });
  for (Block& block : blocks_) {
    if (block.isGiven) continue;
    for (kit::Curve& curve : block.curves) Append(std::move(curve), curves);
  }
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
