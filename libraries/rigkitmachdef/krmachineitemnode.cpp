/*
 * Describes a node for messages: rotation axis "C" gives "C (type 0)".
 */
#include "rigkitmachdef/krmachineitemnode.h"

namespace motrex {

misc::krstring krMachineItemNode::ToString() const {
  return impl_->name + L" (type " + misc::ToString(static_cast<int>(impl_->type)) + L")";
}

}  // namespace motrex
