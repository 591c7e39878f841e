// How the library's code talks to the user: message texts and message boxes.
#pragma once

#include "misc/krstring.h"

namespace interact {

class KR_EXPORT krLocaleIntf {
 public:
  virtual misc::krstring GetMessage(const misc::krstring& section, uint32_t number) = 0;
  // Returns the answer, numbered as in platform/os/messagebox.h.
  virtual int32_t ShowMessage(const misc::krstring& text, const misc::krstring& caption, uint32_t style) = 0;
  virtual ~krLocaleIntf();
  // The plain box that ShowMessage uses.
  virtual int32_t MessageBox(const misc::krstring& text, const misc::krstring& caption, uint32_t style) = 0;
};

// Takes its texts from misc::krResource.
class KR_EXPORT krLocaleDefault : public krLocaleIntf {
 public:
  misc::krstring GetMessage(const misc::krstring& section, uint32_t number) override;
  // The style 0x4000 asks a question with the buttons Cancel, Try again and Continue, of which Cancel answers
  // 7 and Retry 6; with 0x8000 it is left to the plain box.
  int32_t ShowMessage(const misc::krstring& text, const misc::krstring& caption, uint32_t style) override;
  int32_t MessageBox(const misc::krstring& text, const misc::krstring& caption, uint32_t style) override;
};

}  // namespace interact
