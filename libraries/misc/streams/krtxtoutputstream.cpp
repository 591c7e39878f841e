/*
 * Sends whole texts to a wide standard stream, without a buffer between.
 */
#include "misc/streams/krtxtoutputstream.h"

#include <ostream>

namespace misc {

krTxtOutputStream::~krTxtOutputStream() = default;

void krStdTxtOutputStream::Write(const krstring& text) {
  if (!stream_) detail_::ThrowNullAccess();
  *stream_ << text.Wide();
}

}  // namespace misc
