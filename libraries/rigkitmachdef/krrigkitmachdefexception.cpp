/*
 * Builds the messages and histories of errors about machine definitions. A plain code gets its
 * text from the host's locale, else from the table here, and a list of parts is joined into one
 * message. The semantic exceptions work differently: their public constructors turn the arguments
 * into parts, and the private constructor makes a chain of exceptions from these, with the table's
 * texts and the first part on top.
 */
#include "rigkitmachdef/krrigkitmachdefexception.h"

#include <optional>

#include "misc/settings/krlocale.h"

namespace rigkit {

namespace {

// All that machine files report, but for numbers that can't be read (2579, in misc/krexception.cpp) and the
// post-processor's section (post/krpostexception.cpp). Messages of several parts, such as those that begin
// with 62, have their words from the host's texts alone.
constexpr misc::krExceptionText kTexts[] = {
    {1, L"Unknown exception "},
    {10, L"No element with specified name defined in machine kinematics. "},
    {11, L"No elements of specified class defined in machine kinematics. "},
    {12, L"XML utilities error "},
    {13, L"XML parser error "},
    {48, L"ID already exists and this would create duplicate ID's in the machine definition"},
    {62, L"Couldn't access file "},
    {63, L" in "},
    {64, L"READ mode"},
    {65, L"WRITE mode"},
    {66, L"READWRITE mode"},
    {70, L"Semantic error occurred while parsing machine definition under node "},
    {100, L"The machine has no specified units"},
    {175, L"File does not exist: "},
    {176, L"Unknown magazine tree: "},
    {177, L"Visiting abstract class not allowed."},
    {178, L"No workpiece or descendant found for object: "},
    {179, L"Corrupted Xml file: "},
    {180, L"Unknown units: "},
    {181, L"Unknown objtype: "},
    {182, L"Preprocessor source code file not found: "},
    {183, L"Exception occurred while reading file: "},
    {184, L"Unknown exception occurred while reading file: "},
    {185, L"The preprocessor tag has no specified instance variable name."},
    {186, L"The preprocessor tag has no specified filename."},
    {187, L"Undefined implementation of collision group type!"},
    {200, L"Tool component not recognized "},
};

using misc::krstring;
using Parts = krRigKitMachDefException::Parts;

// Empty where the host's message texts have none.
krstring GetLocaleMessage(unsigned int code) try {
  // The catch turns a krException from the lookup into an empty text, so that a missing message
  // doesn't replace the error being reported.
  return interact::krLocaleDefault().GetMessage(L"ErrorMessages", code);
} catch (const misc::krException&) {
  return {};
}

// Empty for a code that is not in the table, because GetDefaultMessage then leaves the new string
// alone.
krstring GetDefault(unsigned int code) {
  krstring text;
  krRigKitMachDefException::GetDefaultMessage(code, text);
  return text;
}

// Example: for 176 without a locale text the result is "Unknown magazine tree: ". A code that
// neither source has gives an empty message.
krstring GetMessage(unsigned int code) {
  const krstring text = GetLocaleMessage(code);
  return text.IsEmpty() ? GetDefault(code) : text;
}

// The text of a part with a code other than 0 is ignored, and the table doesn't stand in for the
// locale. Example: parts 62 and 0 with a.xml give the locale's words for 62 and then a.xml, or
// a.xml alone if it has none.
krstring Join(const Parts& parts) {
  krstring text;
  for (const auto& [code, partText] : parts) text += code == 0 ? partText : GetLocaleMessage(code);
  return text;
}

// The first part as an exception whose history begins with the others.
misc::krException MakeChain(const Parts& parts, const misc::krException* earlier) {
  std::optional<misc::krException> chain;
  // Runs from the last part to the first, so that each new exception gets the one behind it as its
  // earlier one. Example: for 10 and then 0 with Table, Table is built on the earlier exception
  // and 10 on Table. The assignment overwrites the object that earlier points to, so the
  // constructor must have taken over its content by then.
  for (size_t i = parts.size(); i-- > 0; earlier = &*chain)
    chain = misc::krException(parts[i].first, parts[i].second, earlier);
  // Needs at least one part. The constructors below pass two or more.
  return *chain;
}

// For element axis and id X the parts after the opening text read <axis>, ID - " X " : and so lead
// up to a cause. Code 70 comes first and thus becomes the code of the whole.
Parts MakePlace(const krstring& element, const krstring& id) {
  return {{70, GetDefault(70)}, {0, L" <"}, {0, element}, {0, L">, ID - \" "}, {0, id}, {0, L" \" : "}};
}

// The cause goes last and keeps its own code in the history, behind the place.
Parts MakePlace(const krstring& element, const krstring& id, unsigned int code, const krstring& cause) {
  Parts parts = MakePlace(element, id);
  parts.push_back({code, cause});
  return parts;
}

}  // namespace

krRigKitMachDefException::krRigKitMachDefException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, rigkit::GetMessage(code), earlier) {}

// An empty list raises std::out_of_range here, as the code is taken from the first part.
krRigKitMachDefException::krRigKitMachDefException(const Parts& parts, const misc::krException* earlier)
    : krExceptionOf(parts.at(0).first, Join(parts), earlier) {}

void krRigKitMachDefException::GetDefaultMessage(unsigned int code, krstring& text) {
  if (const wchar_t* found = misc::FindExceptionText(kTexts, static_cast<int>(code))) text = found;
}

// The base has no constructor for a finished chain, so it starts with code 0 and no text, and the
// body then replaces its krException part. The object's own type stays, and handlers for the
// semantic exception still catch it.
krRigKitMachDefSemanticException::krRigKitMachDefSemanticException(const Parts& parts,
                                                                   const misc::krException* earlier)
    : krExceptionOf(0, krstring(), nullptr) {
  static_cast<misc::krException&>(*this) = MakeChain(parts, earlier);
}

krRigKitMachDefSemanticException::krRigKitMachDefSemanticException(const krstring& element,
                                                                   const krstring& id, unsigned int code,
                                                                   const krstring& cause,
                                                                   const misc::krException* earlier)
    : krRigKitMachDefSemanticException(MakePlace(element, id, code, cause), earlier) {}

krRigKitMachDefSemanticException::krRigKitMachDefSemanticException(const krstring& element,
                                                                   const krstring& id,
                                                                   const misc::krException* earlier)
    : krRigKitMachDefSemanticException(MakePlace(element, id), earlier) {}

// Example: 176 with M1 gives an exception of code 176 with the table's text, followed in the
// history by M1 under code 0.
krRigKitMachDefSemanticException::krRigKitMachDefSemanticException(unsigned int code, const krstring& detail,
                                                                   const misc::krException* earlier)
    : krRigKitMachDefSemanticException(Parts{{code, GetDefault(code)}, {0, detail}}, earlier) {}

}  // namespace rigkit
