// Wide text streams over files.
//
// The library's text files are UTF-16LE with a byte order mark and CR LF line ends. Files without a mark are
// read byte by byte, one character each. The program sees plain line feeds. Numbers are written and read the
// same way whatever the host's locale is.
#pragma once

#include <fstream>
#include <istream>
#include <ostream>
#include <streambuf>

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

enum class krTextEncoding {
  Ascii,  // a byte a character, so none above 255
  Utf16,
};

namespace detail_ {

class KR_EXPORT krTextFileBuffer : public std::wstreambuf {
 public:
  // Binary: bytes as they are, neither mark nor line ends.
  enum class Form { Binary, Ascii, Utf16 };

  bool OpenForReading(const krstring& path, bool binary);
  bool OpenForWriting(const krstring& path, std::ios_base::openmode mode, Form form);
  bool IsOpen() const { return file_.is_open(); }
  bool Close() { return file_.close() != nullptr; }

 protected:
  int_type underflow() override;
  int_type overflow(int_type character) override;
  std::streamsize xsputn(const wchar_t* text, std::streamsize count) override;
  int sync() override { return file_.pubsync(); }
  // Only back to the beginning of the text, and only when reading.
  pos_type seekpos(pos_type position, std::ios_base::openmode side) override;
  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode side) override;

 private:
  Form ReadMark();
  void BeginText();
  bool ReadUnit(char32_t& unit);
  bool ReadUtf16(char32_t& character);
  bool ReadCharacter(wchar_t& character);
  bool WriteByte(char32_t byte);
  bool WriteUnit(char32_t unit);
  bool WriteUtf16(char32_t character);
  bool WriteCharacter(char32_t character);

  static constexpr int kNone = -1;

  std::filebuf file_;
  Form form_ = Form::Binary;
  bool hasEnded_ = false;  // by the end-of-text byte
  int nextUnit_ = kNone;   // read ahead behind a lone surrogate
  wchar_t characters_[2049];
};

}  // namespace detail_

class KR_EXPORT krIFStream : public std::wistream {
 public:
  krIFStream();
  explicit krIFStream(const krstring& path, std::ios_base::openmode mode = std::ios_base::in);

  // A missing file raises "File: ... couldn't be opened.", in binary mode it only fails the stream.
  // A UTF-8 mark raises 8007.
  void open(const krstring& path, std::ios_base::openmode mode = std::ios_base::in);
  bool is_open() const { return buffer_.IsOpen(); }
  void close();

 private:
  detail_::krTextFileBuffer buffer_;
};

class KR_EXPORT krOFStream : public std::wostream {
 public:
  krOFStream();
  explicit krOFStream(const krstring& path, std::ios_base::openmode mode = std::ios_base::out,
                      krTextEncoding encoding = krTextEncoding::Utf16);

  // Failures only fail the stream, and so does a character that the encoding can't hold.
  // In binary mode each character becomes one byte, whatever the encoding.
  void open(const krstring& path, std::ios_base::openmode mode = std::ios_base::out,
            krTextEncoding encoding = krTextEncoding::Utf16);
  bool is_open() const { return buffer_.IsOpen(); }
  // The stream fails when the last of the text can't be stored.
  void close();

 private:
  detail_::krTextFileBuffer buffer_;
};

}  // namespace misc
