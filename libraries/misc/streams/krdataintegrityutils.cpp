/*
 * Computes MD5 digests of memory and files, appends them to files as hexadecimal text and checks
 * them again. Files go through the digest in pieces of up to 1 MiB, so their size doesn't matter
 * for memory. Checking always covers the stream from its very beginning, wherever the caller
 * stood, and the caller's position is put back afterwards, also when an exception passes.
 */
#include "misc/streams/krdataintegrityutils.h"

#include <algorithm>
#include <boost/uuid/detail/md5.hpp>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <vector>

#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"

namespace misc {
namespace {

using Digest = boost::uuids::detail::md5;
// An MD5 digest has 16 bytes, and each takes two hexadecimal digits.
constexpr uint64_t kTrailerSize = 32;

// A copy of the digest is finished, so that more bytes may follow.
std::string ToHex(Digest digest) {
  Digest::digest_type words;
  digest.get_digest(words);
  std::string text;
  for (const unsigned int word : words) {
    // Takes the highest four bits first: 0x5D41402A becomes "5d41402a".
    for (int shift = 28; shift >= 0; shift -= 4) text += "0123456789abcdef"[word >> shift & 15];
  }
  return text;
}

// Starts at the stream's position and leaves it behind the bytes added, so that a second call can
// carry on from there.
void Add(Digest& digest, std::istream& stream, uint64_t size) {
  krStdInputStream input(stream);
  std::vector<char> buffer(std::min<uint64_t>(size, 1 << 20));
  while (size > 0) {
    const size_t count = input.ReadCount(buffer.data(), std::min<uint64_t>(size, buffer.size()));
    digest.process_bytes(buffer.data(), count);
    size -= count;
  }
}

uint64_t GoToEnd(std::istream& stream) {
  const std::streamoff end = stream.seekg(0, std::ios_base::end).tellg();
  // tellg gives -1 for a stream that has failed or can't seek.
  if (end < 0) throw krmiscException(10012);
  return static_cast<uint64_t>(end);
}

bool HasValidTrailer(std::istream& stream) {
  const uint64_t end = GoToEnd(stream);
  if (end < kTrailerSize) throw krmiscException(10012);
  const uint64_t size = end - kTrailerSize;
  std::string stored(kTrailerSize, '\0');
  stream.seekg(static_cast<std::streamoff>(size)).read(stored.data(), kTrailerSize);

  // Old writers took the size modulo 2^32, so that their digest of a large file covers only its start.
  Digest digest;
  stream.seekg(0);
  // For 5 GiB this adds the first 1 GiB and the second call the other 4 GiB, after which the
  // digest covers everything. Below 4 GiB the first call takes all, and the second adds nothing.
  Add(digest, stream, size & 0xFFFFFFFF);
  if (ToHex(digest) == stored) return true;
  Add(digest, stream, size & ~uint64_t{0xFFFFFFFF});
  return ToHex(digest) == stored;
}

krException Failure(const krstring& operation, const krstring& problem, const krstring& path) {
  return krException(0, L"misc::krDataIntegrityUtils::" + operation + L": " + problem + path +
                            L"\nOccurred in krDataIntegrityUtils::" + operation);
}

}  // namespace

std::string krDataIntegrityUtils::GetMD5(const void* data, size_t size) {
  Digest digest;
  if (size) digest.process_bytes(data, size);
  return ToHex(digest);
}

std::string krDataIntegrityUtils::GetChecksum(const krstring& path) {
  std::ifstream file;
  if (!os::OpenInput(*file.rdbuf(), path.Wide()))
    throw Failure(L"GetChecksum", L"Error opening file for input : ", path);
  const uint64_t size = GoToEnd(file);
  file.seekg(0);
  Digest digest;
  Add(digest, file, size);
  return ToHex(digest);
}

void krDataIntegrityUtils::AddChecksumToFile(const krstring& path) {
  // The digest has to be complete before the file grows by its own trailer.
  const std::string checksum = GetChecksum(path), native = os::ToNativePath(path.Wide());
  std::ofstream file(native, std::ios_base::binary | std::ios_base::app);
  if (!file) throw Failure(L"AddChecksumToFile", L"Error opening file for output : ", path);
  const std::streamoff size = file.seekp(0, std::ios_base::end).tellp();
  file << checksum;
  // Closing writes out what is still buffered, so only the state after it tells whether the
  // trailer arrived.
  file.close();
  if (file) return;
  std::error_code ignored;
  // Cuts off a trailer that was written in part. An error here is dropped in favour of the failed
  // write, which is what gets reported.
  std::filesystem::resize_file(native, static_cast<uintmax_t>(size), ignored);
  throw krmiscException(2149);
}

bool krDataIntegrityUtils::VerifyChecksum(std::istream& stream) {
  const auto position = stream.tellg();
  const auto goBack = [&] {
    // The flags go first, since seekg does nothing on a stream that has failed.
    stream.clear();
    stream.seekg(position);
  };
  try {
    const bool isValid = HasValidTrailer(stream);
    goBack();
    return isValid;
  } catch (...) {
    goBack();
    throw;
  }
}

bool krDataIntegrityUtils::VerifyChecksumFromFile(const krstring& path) {
  std::ifstream file;
  if (os::OpenInput(*file.rdbuf(), path.Wide())) return VerifyChecksum(file);
  // Kept at once, because building the message may change errno.
  const int error = errno;
  throw Failure(
      L"VerifyChecksumFromFile",
      L"Error " + ToString(error) + L" " + krstring(os::ErrorText(error)) + L" opening file for input : ",
      path);
}

}  // namespace misc
