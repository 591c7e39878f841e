// Questions and warnings for the user.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/os/krexport.h"

namespace os {

// The low four bits of the style choose the buttons, the next four the icon. The answer is the number of the
// button: 1 OK, 2 Cancel, 3 Abort, 4 Retry, 5 Ignore, 6 Yes, 7 No, 10 Try again, 11 Continue.
using MessageBoxHandler =
    std::function<int32_t(const std::wstring& text, const std::wstring& caption, uint32_t style)>;

// Without a handler the text goes to standard error and the answer is OK.
KR_EXPORT int32_t ShowMessageBox(const std::wstring& text, const std::wstring& caption, uint32_t style);

// Something that the user can only take note of.
KR_EXPORT void ShowWarning(const std::wstring& text);

// Lets the host show the boxes. Warnings of a job come on the thread that calls CalcToolPath, so that jobs in
// several threads call the handler at once. An empty handler brings the default back.
KR_EXPORT void SetMessageBoxHandler(MessageBoxHandler handler);

}  // namespace os
