#include "rigkitmachdef/mkdkinematicobject.h"

#include <exception>

#include "rigkitmachdef/mkdaxis.h"
#include "rigkitmachdef/mkdkinematictree.h"

namespace rigkit {

mkdKOConstVisitor::~mkdKOConstVisitor() = default;

void mkdKinematicObject::SetCoordinateSystem(const Matrix& matrix) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdKinematicObject::SetCoordinateSystem");
  coordinateSystem_ = matrix;
}

void mkdKinematicObject::UpdateNodeName() {
  if (HasMotrexHandle()) motrexHandle_.SetName(name_);
}

// One child that refuses to move must not leave its fellows behind. Axes are the exception: what they carry
// would move by half.
void mkdKinematicObject::PropagateMatrix(const Matrix& matrix) const {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdKinematicObject::PropagateMatrix");
  if (!treeNode_) return;
  std::exception_ptr failure;
  for (const auto& child : treeNode_->children) {
    if (failure && dynamic_cast<const mkdAxis*>(child->object.Get())) continue;
    try {
      child->object->SetCoordinateSystem(matrix);
    } catch (...) {
      if (failure) break;
      failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

}  // namespace rigkit
