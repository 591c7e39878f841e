/*
 * Switches a move between its short and its full form; the presence of the extended data is what
 * tells the two apart.
 */
#include "post/krpostedmove.h"

namespace post {

void krPostedMove::SetShortMove(bool isShort) {
  if (isShort) {
    extended_.reset();
    // A short move can't have a report, so a flag set earlier must go together with the data.
    reportFlag_ = false;
  } else if (!extended_) {
    extended_ = Extended();
  }
}

krPostedMove::Extended& krPostedMove::GetExtended() {
  if (!extended_) throw krPostException(5048);
  return *extended_;
}

void krPostedMove::SetReportFlag(bool flag) {
  if (flag && IsShort()) throw krPostException(5128);
  reportFlag_ = flag;
}

}  // namespace post
