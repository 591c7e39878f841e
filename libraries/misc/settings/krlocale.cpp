/*
 * Fetches message texts from krResource and shows message boxes. ShowMessage swaps the buttons of
 * certain questions and translates the answers; both of its paths end in the virtual MessageBox,
 * so a derived class can replace the box alone.
 */
#include "misc/settings/krlocale.h"

#include "misc/settings/krresource.h"
#include "platform/os/messagebox.h"

namespace interact {

krLocaleIntf::~krLocaleIntf() = default;

misc::krstring krLocaleDefault::GetMessage(const misc::krstring& section, uint32_t number) {
  return misc::krResource::GetMessage(number, section);
}

int32_t krLocaleDefault::ShowMessage(const misc::krstring& text, const misc::krstring& caption,
                                     uint32_t style) {
  constexpr uint32_t question = 0x4000, plain = 0x8000, cancelTryContinue = 6;
  if ((style & (question | plain)) != question) return MessageBox(text, caption, style);
  // The question bit is taken out before the box sees the style: 0x4020 becomes 0x26.
  const int32_t answer = MessageBox(text, caption, (style & ~question) | cancelTryContinue);
  return answer == 2 ? 7 : answer == 4 ? 6 : answer;
}

int32_t krLocaleDefault::MessageBox(const misc::krstring& text, const misc::krstring& caption,
                                    uint32_t style) {
  return os::ShowMessageBox(text.Wide(), caption.Wide(), style);
}

}  // namespace interact
