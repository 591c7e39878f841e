/*
 * Converts between wide characters and the bytes of a file in one of three forms: UTF-16, one byte
 * a character, or raw bytes. A reading stream opens its buffer, which picks the form from the
 * first bytes unless binary is asked for; underflow then refills characters_ by decoding. A
 * writing stream is told its form, and overflow and xsputn send characters through WriteCharacter
 * to file_, with no wide buffer between. Refusals travel up as false, end of file or a short
 * count, which the stream turns into failure flags.
 */
#include "misc/files/krfstream.h"

#include <cerrno>
#include <locale>
#include <string_view>

#include "misc/krexception.h"
#include "platform/os/codepage.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"

namespace misc {
namespace detail_ {
namespace {

constexpr int kEnd = std::char_traits<char>::eof();
// Ends the text when read from a file without a mark; refused when written as UTF-16.
constexpr char32_t kEndOfText = 0x1A;
// Written low byte first it gives FF FE, the two bytes that ReadMark looks for.
constexpr char32_t kByteOrderMark = 0xFEFF;

}  // namespace

bool krTextFileBuffer::OpenForReading(const krstring& path, bool binary) {
  if (IsOpen() || !os::OpenInput(file_, path.Wide())) return false;
  form_ = binary ? Form::Binary : ReadMark();
  BeginText();
  return true;
}

void krTextFileBuffer::BeginText() {
  // Skips the mark on a rewind too, so it isn't read as a character.
  file_.pubseekpos(form_ == Form::Utf16 ? 2 : 0);
  // An empty get area forces the next read into underflow; otherwise old characters would come
  // before the rewound text.
  setg(nullptr, nullptr, nullptr);
  hasEnded_ = false;
  nextUnit_ = kNone;
}

krTextFileBuffer::pos_type krTextFileBuffer::seekpos(pos_type position, std::ios_base::openmode side) {
  if (position != pos_type(0) || side != std::ios_base::in || !IsOpen()) return pos_type(off_type(-1));
  BeginText();
  return position;
}

krTextFileBuffer::pos_type krTextFileBuffer::seekoff(off_type offset, std::ios_base::seekdir from,
                                                     std::ios_base::openmode side) {
  // tellg asks for an offset from the current position, so it gets -1.
  return from == std::ios_base::beg ? seekpos(offset, side) : pos_type(off_type(-1));
}

krTextFileBuffer::Form krTextFileBuffer::ReadMark() {
  char start[3];
  // A file of fewer than three bytes gives a shorter view, so unset bytes aren't compared.
  const std::string_view bytes(start, static_cast<size_t>(file_.sgetn(start, sizeof start)));
  if (bytes == "\xEF\xBB\xBF") {
    file_.close();
    throw krmiscException(8007);
  }
  return bytes.starts_with("\xFF\xFE") ? Form::Utf16 : Form::Ascii;
}

bool krTextFileBuffer::ReadUnit(char32_t& unit) {
  if (nextUnit_ != kNone) {
    unit = static_cast<char32_t>(std::exchange(nextUnit_, kNone));
    return true;
  }
  // An odd byte at the end of the file has no high byte and is dropped.
  const int low = file_.sbumpc(), high = file_.sbumpc();
  unit = static_cast<char32_t>(low | high << 8);
  return high != kEnd;
}

// A carriage return is dropped together with its meaning: the unit behind it stands for itself.
bool krTextFileBuffer::ReadUtf16(char32_t& character) {
  if (!ReadUnit(character) || (character == '\r' && !ReadUnit(character))) return false;
  char32_t next;
  if (!os::IsHighSurrogate(character) || !ReadUnit(next)) return true;
  // D83D DE00 gives 10000 + (3D << 10) + 200 = 1F600. Any other unit waits in nextUnit_ and is
  // read next as usual, so a CR LF behind a lone surrogate still becomes one line feed.
  if (os::IsLowSurrogate(next))
    character = 0x10000 + ((character - 0xD800) << 10) + (next - 0xDC00);
  else
    nextUnit_ = static_cast<int>(next);
  return true;
}

bool krTextFileBuffer::ReadCharacter(wchar_t& character) {
  if (form_ == Form::Utf16) {
    char32_t read;
    if (!ReadUtf16(read)) return false;
    character = static_cast<wchar_t>(read);
    return true;
  }
  // Stays set after 1A, so a later refill doesn't go on with the bytes behind it.
  if (hasEnded_) return false;
  int byte = file_.sbumpc();
  if (form_ == Form::Ascii) {
    // Only CR LF shrinks to a line feed; unlike in UTF-16, a CR before anything else is kept.
    if (byte == '\r' && file_.sgetc() == '\n') byte = file_.sbumpc();
    hasEnded_ = byte == kEndOfText;
  }
  character = static_cast<wchar_t>(byte);
  return byte != kEnd && !hasEnded_;
}

krTextFileBuffer::int_type krTextFileBuffer::underflow() {
  if (gptr() < egptr()) return traits_type::to_int_type(*gptr());
  // The last character stays in front, so that it can be put back.
  wchar_t* const begin = characters_ + 1;
  const bool hasLast = gptr() > eback();
  if (hasLast) characters_[0] = gptr()[-1];
  wchar_t* end = begin;
  while (end < std::end(characters_) && ReadCharacter(*end)) ++end;
  // Slot 0 belongs to the get area only when it holds a character, which leaves 2048 slots for new
  // text.
  setg(hasLast ? characters_ : begin, begin, end);
  return end == begin ? traits_type::eof() : traits_type::to_int_type(*begin);
}

bool krTextFileBuffer::OpenForWriting(const krstring& path, std::ios_base::openmode mode, Form form) {
  if (!file_.open(os::ToNativePath(path.Wide()), mode | std::ios_base::out | std::ios_base::binary))
    return false;
  // Set only after a successful open: a second open on a file in use fails and leaves its form
  // alone.
  form_ = form;
  // Appending to a file that has content adds no second mark; an empty one still gets its mark.
  const bool continues =
      (mode & std::ios_base::app) && file_.pubseekoff(0, std::ios_base::end) != std::streampos(0);
  return form != Form::Utf16 || continues || WriteCharacter(kByteOrderMark);
}

bool krTextFileBuffer::WriteByte(char32_t byte) {
  return byte <= 0xFF && file_.sputc(static_cast<char>(byte)) != kEnd;
}

bool krTextFileBuffer::WriteUnit(char32_t unit) {
  return WriteByte(unit & 0xFF) && WriteByte(unit >> 8);
}

bool krTextFileBuffer::WriteUtf16(char32_t character) {
  if (character == kEndOfText || character > 0x10FFFF) return false;
  if (character < 0x10000) return WriteUnit(character);
  // 1F600 leaves F600: the upper ten bits 3D give D83D, the lower ten 200 give DE00.
  character -= 0x10000;
  return WriteUnit(0xD800 + (character >> 10)) && WriteUnit(0xDC00 + (character & 0x3FF));
}

bool krTextFileBuffer::WriteCharacter(char32_t character) {
  // The inner call gets a CR, not a line feed, so it goes no deeper. In UTF-16 the CR becomes a
  // full unit.
  if (character == '\n' && form_ != Form::Binary && !WriteCharacter('\r')) return false;
  return form_ == Form::Utf16 ? WriteUtf16(character) : WriteByte(character);
}

krTextFileBuffer::int_type krTextFileBuffer::overflow(int_type character) {
  // End of file as argument means that there is nothing to write, which counts as success.
  const bool done = traits_type::eq_int_type(character, traits_type::eof()) ||
                    WriteCharacter(static_cast<char32_t>(character));
  return done ? traits_type::not_eof(character) : traits_type::eof();
}

std::streamsize krTextFileBuffer::xsputn(const wchar_t* text, std::streamsize count) {
  std::streamsize written = 0;
  while (written < count && WriteCharacter(static_cast<char32_t>(text[written]))) ++written;
  return written;
}

}  // namespace detail_

// The base is built before buffer_, so it starts with null; rdbuf then attaches the buffer and
// clears the bad state that null caused.
krIFStream::krIFStream() : std::wistream(nullptr) {
  rdbuf(&buffer_);
  imbue(std::locale::classic());
}

krIFStream::krIFStream(const krstring& path, std::ios_base::openmode mode) : krIFStream() {
  open(path, mode);
}

void krIFStream::open(const krstring& path, std::ios_base::openmode mode) {
  const bool binary = mode & std::ios_base::binary;
  if (buffer_.OpenForReading(path, binary)) {
    clear();
    return;
  }
  // Saved first, because the calls below may change errno.
  const int error = errno;
  setstate(std::ios_base::failbit);
  if (!binary)
    throw krException(0, L"File: " + path + L" couldn't be opened." + krstring(os::ErrorText(error)));
}

void krIFStream::close() {
  // Closing a stream that isn't open fails it as well.
  if (!buffer_.Close()) setstate(std::ios_base::failbit);
}

krOFStream::krOFStream() : std::wostream(nullptr) {
  rdbuf(&buffer_);
  imbue(std::locale::classic());
}

krOFStream::krOFStream(const krstring& path, std::ios_base::openmode mode, krTextEncoding encoding)
    : krOFStream() {
  open(path, mode, encoding);
}

void krOFStream::open(const krstring& path, std::ios_base::openmode mode, krTextEncoding encoding) {
  using Form = detail_::krTextFileBuffer::Form;
  const Form form = (mode & std::ios_base::binary)      ? Form::Binary
                    : encoding == krTextEncoding::Utf16 ? Form::Utf16
                                                        : Form::Ascii;
  if (buffer_.OpenForWriting(path, mode, form))
    clear();
  else
    setstate(std::ios_base::failbit);
}

void krOFStream::close() {
  if (!buffer_.Close()) setstate(std::ios_base::failbit);
}

}  // namespace misc
