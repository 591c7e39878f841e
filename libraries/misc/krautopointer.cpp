#include "misc/krautopointer.h"

#include "misc/krexception.h"

namespace misc {

autoPtrData::~autoPtrData() = default;

namespace detail_ {
void ThrowNullAccess() {
  throw krException(0, L"Accessing KR_NULL pointer");
}
}  // namespace detail_

}  // namespace misc
