/*
 * Holds what the pointer templates share without being templates: the control block's destructor
 * and the functions that raise their errors.
 */
#include "misc/krautopointer.h"

#include "misc/krexception.h"

namespace misc {

autoPtrData::~autoPtrData() = default;

namespace detail_ {
void ThrowNullAccess() {
  throw krException(0, L"Accessing KR_NULL pointer");
}
void ThrowInseparable() {
  throw krException(0, L"The object lies inside its pointer's data and can't be taken out");
}
}  // namespace detail_

}  // namespace misc
