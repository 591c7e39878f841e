/*
 * Holds the destructors and the fallbacks of both visitor classes; the fallbacks throw instead of
 * ignoring a tool.
 */
#include "cadcam/toolparts/krtoolvisitor.h"

#include "misc/krcadcamexception.h"

namespace cadcam {

krToolVisitor::~krToolVisitor() = default;
void krToolVisitor::Default() {
  throw krcadcamException(2020);
}

krToolBranchVisitor::~krToolBranchVisitor() = default;
void krToolBranchVisitor::Default() {
  throw krcadcamException(2020);
}

}  // namespace cadcam
