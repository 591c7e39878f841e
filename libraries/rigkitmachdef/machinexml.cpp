/*
 * Words the warnings and errors for machine definition files. ThrowNoNumber raises a general error
 * with the precise reason as its cause, and AddPlace appends the element concerned to that same
 * history.
 */
#include "rigkitmachdef/machinexml.h"

#include "platform/os/messagebox.h"

namespace rigkit::xml {

void WarnOfMatrix(const krstring& name, const wchar_t* outcome) {
  const krstring text =
      L"Coordinate transformation matrix contains more than rotations and/or translations (" + name +
      L"). Identity matrix will be " + outcome + L" instead.";
  os::ShowWarning(text.Wide());
}

void ThrowNoNumber(const krstring& attribute, const krstring& text) {
  const misc::krException cause(
      0, L"\"" + attribute +
             (text.IsEmpty() ? krstring(L"\" is missing") : L"\" is no number but \"" + text + L"\""));
  throw krmiscException(2579, &cause);
}

void AddPlace(misc::krException& exception, const TiXmlElement& element) {
  const krstring id = Get(element, L"id"), name = id.IsEmpty() ? Get(element, L"name") : id;
  krstring place = L"<" + krstring(element.Value()) + L"> in line " + misc::ToString(element.Row());
  if (!name.IsEmpty()) place += L", \"" + name + L"\"";
  // A history can only be given when an exception is made.
  misc::krException earlier(0, place);
  const misc::krException::History history = exception.GetHistory();
  // Rebuilds the chain from its far end, which keeps the order: a history of A, B becomes A, B,
  // place. With nested elements the inner one therefore comes before the outer.
  for (size_t i = history.size(); i-- > 0;)
    earlier = misc::krException(history[i].first, history[i].second, &earlier);
  exception = misc::krException(exception.GetErrorCode(), exception.GetMessage(), &earlier);
}

}  // namespace rigkit::xml
