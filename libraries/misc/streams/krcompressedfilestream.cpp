/*
 * Compresses and decompresses byte streams with zlib or bzip2, behind two classes that hand each
 * call to a Writer or Reader chosen in the constructor. Output starts with a placeholder header
 * that Finish overwrites once the lengths are known, so Close has to come last. The zlib writer
 * gathers a batch, compresses its blocks in parallel and stores them in order; the reader unpacks
 * everything in its constructor, in parallel if it finds the block borders and with a plain
 * uncompress otherwise. The bzip2 pair works piece by piece and keeps using the stream between
 * calls.
 */
#include "misc/streams/krcompressedfilestream.h"

#include <bzlib.h>
#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <vector>

#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/files.h"
#include "platform/os/largepages.h"
#include "platform/os/paths.h"

namespace pack {

using misc::krException;
using misc::krstring;

// Write may be called repeatedly, then Finish once; only then is the header in the output right.
// Implementations keep a reference to the stream, which has to outlive them.
class krCompressedOutputFileStream::Writer {
 public:
  virtual ~Writer() = default;
  virtual void Write(const void* data, size_t count) = 0;
  virtual void Finish() = 0;
};

class krCompressedInputFileStream::Reader {
 public:
  virtual ~Reader() = default;
  // count goes in as the bytes wanted and comes out as the bytes delivered. ZlibReader raises
  // rather than lower it, Bzip2Reader lowers it at the end of its data.
  virtual void Read(void* buffer, size_t& count) = 0;
  // ZlibReader leaves this at 0 and tells its size through GetSizeToReserve alone.
  virtual size_t GetSize() { return 0; }
  virtual size_t GetSizeToReserve() { return GetSize(); }
};

namespace {

// Spelled as single characters, so that no terminating zero counts towards the N that SkipTag
// compares.
constexpr char kZlibTag[] = {'Z', 'L', 'I', 'B'};
constexpr char kBzip2Tag[] = {'B', 'Z', 'I', 'P', '2'};

krException Failure(const wchar_t* function, const krstring& detail) {
  return krException(0, krstring(function) + L": " + detail);
}

krstring DescribeOpenFailure(const krstring& path, bool forOutput, int error) {
  krstring text = L"File open failed.\n";
  if (!forOutput && error == ENOENT) text += L"File: '" + path + L"' doesn't exist\n";
  if (error == ENAMETOOLONG)
    text += L"File: '" + path + L"'\nFile path exceeds the maximum path length allowed by OS";
  return text;
}

// Output whose first bytes are only known at its end.
class Output {
 public:
  // The start is taken at once, because the stream may already hold other data in front of the
  // header.
  explicit Output(std::ostream& stream) : file_(stream), stream_(stream), start_(stream.tellp()) {}

  void Write(const void* data, size_t count) { file_.Write(data, count); }
  template <class Header>
  void ReplaceHeader(const Header& header) {
    // The new header must be as long as the one first written here, or it would run into the
    // compressed data.
    stream_.seekp(start_);
    Write(&header, sizeof header);
    // Later output then lands behind the compressed data instead of right after the header.
    stream_.seekp(0, std::ios_base::end);
    file_.Flush();
  }

 private:
  misc::krStdOutputStream file_;
  std::ostream& stream_;
  std::ostream::pos_type start_;
};

// The uncompressed size of all blocks of a zlib file but the last.
constexpr size_t kZlibBlock = 1 << 20;

// Blocks are compressed side by side. None looks back at the one before, which costs about 0.1 % in size, and
// together they are one ordinary zlib stream.
class ZlibWriter final : public krCompressedOutputFileStream::Writer {
 public:
  explicit ZlibWriter(std::ostream& stream) : output_(stream) {
    // Both lengths are still 0 here; this only reserves the 12 bytes that Finish fills in.
    output_.Write(&header_, sizeof header_);
    // 32 KiB window, fastest level: what deflate writes itself for level 1.
    output_.Write("\x78\x01", 2);
    // The compressed length covers the whole zlib stream. These two bytes bypass Store, so they
    // are counted by hand.
    compressed_ = 2;
  }

  void Write(const void* data, size_t count) override {
    // Subtracting keeps the test from wrapping. After 4294967000 bytes, 295 more are accepted and
    // 296 raise.
    if (count > UINT32_MAX - uncompressed_) RaiseTooLarge();
    uncompressed_ += count;
    const auto* bytes = static_cast<const unsigned char*>(data);
    while (count > 0) {
      // A full batch waits until another byte arrives, so that Finish still has the last block to
      // mark as such. Compressing at once would make Finish add an empty block: 32 MiB would give
      // 33 blocks, where BlockInflater counts on 32.
      if (waiting_.size() == kBatch) CompressWaiting(false);
      const size_t taken = std::min(count, kBatch - waiting_.size());
      waiting_.insert(waiting_.end(), bytes, bytes + taken);
      bytes += taken;
      count -= taken;
    }
  }

  void Finish() override {
    CompressWaiting(true);
    // zlib ends a stream with the Adler-32 of the uncompressed data, highest byte first.
    const unsigned char sum[] = {
        static_cast<unsigned char>(checksum_ >> 24), static_cast<unsigned char>(checksum_ >> 16),
        static_cast<unsigned char>(checksum_ >> 8), static_cast<unsigned char>(checksum_)};
    Store(sum, sizeof sum);
    // The casts lose nothing, since Store and Write raise before either sum passes 32 bits.
    header_.compressed = static_cast<uint32_t>(compressed_);
    header_.uncompressed = static_cast<uint32_t>(uncompressed_);
    output_.ReplaceHeader(header_);
  }

 private:
  static constexpr size_t kBlock = kZlibBlock;
  static constexpr size_t kBatch = 32 * kBlock;

  // Written as it lies in memory, without padding and in the machine's byte order; ZlibReader
  // reads the two lengths back in the same order.
  struct Header {
    char tag[4] = {'Z', 'L', 'I', 'B'};
    uint32_t compressed = 0, uncompressed = 0;
  };
  struct Block {
    std::vector<unsigned char> bytes;
    uLong checksum;
  };

  [[noreturn]] static void RaiseTooLarge() {
    throw krException(0, L"A compressed file can't hold 4 GiB or more");
  }

  // The negative window size selects raw deflate data, as the zlib header and checksum exist once
  // for all blocks. A full flush ends a block on a byte border with the bytes 00 00 FF FF, so that
  // blocks can simply be joined and FindBlocks can find them again. Only the last block closes the
  // deflate stream.
  static Block Compress(unsigned char* data, size_t size, bool isLast) {
    z_stream deflater = {};
    if (deflateInit2(&deflater, Z_BEST_SPEED, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK)
      throw Failure(L"pack::krCompressedOutputFileStream", L"Failed to compress data");
    // Frees the deflater's memory on every way out, exceptions included.
    const std::unique_ptr<z_stream, int (*)(z_stream*)> guard(&deflater, deflateEnd);
    Block block;
    // The flush marker that ends all blocks but the last comes on top of the bound.
    block.bytes.resize(deflateBound(&deflater, size) + 16);
    deflater.next_in = data;
    deflater.avail_in = static_cast<uInt>(size);
    deflater.next_out = block.bytes.data();
    deflater.avail_out = static_cast<uInt>(block.bytes.size());
    const int result = deflate(&deflater, isLast ? Z_FINISH : Z_FULL_FLUSH);
    if (result != (isLast ? Z_STREAM_END : Z_OK) || deflater.avail_in > 0)
      throw Failure(L"pack::krCompressedOutputFileStream", L"Failed to compress data");
    block.bytes.resize(deflater.total_out);
    block.checksum = adler32(adler32(0, nullptr, 0), data, static_cast<uInt>(size));
    return block;
  }

  // Splits the waiting bytes into blocks: 2.5 MiB give two of 1 MiB and one of 0.5 MiB. With
  // nothing waiting there is still one block of size 0, because even an empty stream needs its
  // closing block.
  void CompressWaiting(bool isLast) {
    const size_t count = std::max<size_t>(1, (waiting_.size() + kBlock - 1) / kBlock);
    const auto sizeOf = [&](size_t i) { return std::min(kBlock, waiting_.size() - i * kBlock); };
    std::vector<Block> blocks(count);
    // Each task writes to its own element of blocks and only reads waiting_, so the tasks need no
    // lock.
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(count), [&](int32_t i) {
      const auto index = static_cast<size_t>(i);
      blocks[index] = Compress(waiting_.data() + index * kBlock, sizeOf(index), isLast && index + 1 == count);
    });
    // Storing has to go in order, for the blocks follow each other in the stream and
    // adler32_combine depends on the order and the length of its parts.
    for (size_t i = 0; i < count; ++i) {
      Store(blocks[i].bytes.data(), blocks[i].bytes.size());
      checksum_ = adler32_combine(checksum_, blocks[i].checksum, static_cast<z_off_t>(sizeOf(i)));
    }
    waiting_.clear();
  }

  // Everything behind the first two bytes of the zlib stream passes through here, which keeps
  // compressed_ equal to what the header must say.
  void Store(const void* data, size_t count) {
    if (count > UINT32_MAX - compressed_) RaiseTooLarge();
    output_.Write(data, count);
    compressed_ += count;
  }

  Output output_;
  Header header_;
  std::vector<unsigned char> waiting_;
  uint64_t compressed_ = 0, uncompressed_ = 0;
  uLong checksum_ = adler32(0, nullptr, 0);
};

// The codes -1 to -9 select the texts 0 to 8: BZ_DATA_ERROR is -4 and gives kTexts[3], "Data
// error!".
krException Bzip2Failure(int code) {
  constexpr const wchar_t* kTexts[] = {
      L"Sequence error!", L"Parameter error!",        L"Memory error!",
      L"Data error!",     L"Unknown file format!",    L"IO error!",
      L"Unexpected EOF!", L"Output buffer overflow!", L"Configuration error!"};
  return krException(0, code < 0 && code >= -9 ? kTexts[-code - 1] : L"Unknown exception!");
}

constexpr size_t kBzip2Buffer = 1 << 16;

class Bzip2Writer final : public krCompressedOutputFileStream::Writer {
 public:
  explicit Bzip2Writer(std::ostream& stream) : output_(stream) {
    // Reserves 8 bytes for the size, which Finish puts in.
    output_.Write(&size_, sizeof size_);
    const int result = BZ2_bzCompressInit(&compressor_, 9, 0, 0);
    if (result != BZ_OK) throw Bzip2Failure(result);
  }
  ~Bzip2Writer() override { BZ2_bzCompressEnd(&compressor_); }

  void Write(const void* data, size_t count) override {
    size_ += count;
    compressor_.next_in = static_cast<char*>(const_cast<void*>(data));
    while (count > 0) {
      // avail_in has only 32 bits, so larger input goes in by parts. The library moves next_in
      // along, which is why it is set just once.
      const auto taken = static_cast<unsigned int>(std::min<size_t>(count, UINT32_MAX));
      compressor_.avail_in = taken;
      while (compressor_.avail_in > 0) Run(BZ_RUN);
      count -= taken;
    }
  }

  void Finish() override {
    // bzip2 may hold more output than one buffer takes. Each Run writes out what it got, until the
    // end of the stream is reported.
    while (Run(BZ_FINISH) != BZ_STREAM_END) {
    }
    output_.ReplaceHeader(size_);
  }

 private:
  int Run(int action) {
    char buffer[kBzip2Buffer];
    compressor_.next_out = buffer;
    compressor_.avail_out = sizeof buffer;
    const int result = BZ2_bzCompress(&compressor_, action);
    // Codes above 0 only tell how far the compressor is; errors are negative.
    if (result < 0) throw Bzip2Failure(result);
    output_.Write(buffer, sizeof buffer - compressor_.avail_out);
    return result;
  }

  Output output_;
  uint64_t size_ = 0;
  // Null allocators, which the zeroes stand for, make bzip2 use malloc and free.
  bz_stream compressor_ = {};
};

// Decompresses the blocks of a file by ZlibWriter side by side. False for anything else, such as damage.
class BlockInflater {
 public:
  BlockInflater(const unsigned char* packed, size_t packedSize, unsigned char* data, size_t size)
      : packed_(packed), packedSize_(packedSize), data_(data), size_(size) {}

  bool Run() {
    // A single block gains nothing from threads, and anything shorter than the 2 bytes of header
    // and 4 of checksum is no zlib stream. FindBlocks comes last as it fills starts_, on which the
    // rest relies.
    if (size_ <= kZlibBlock || packedSize_ < 2 + 4 || !FindBlocks()) return false;
    std::vector<uLong> checksums(starts_.size() - 1);
    std::atomic<bool> isGood = true;
    misc::krParallelForEach({.chunkSize = 1}, checksums, [&](uLong& checksum, size_t block) {
      // After one failure the remaining blocks aren't inflated; the result is false then, whatever
      // the checksums are.
      if (isGood && !Inflate(block)) isGood = false;
      checksum = adler32(1, data_ + block * kZlibBlock, static_cast<uInt>(GetBlockSize(block)));
    });
    uLong checksum = adler32(0, nullptr, 0), stored = 0;
    for (size_t i = 0; i < checksums.size(); ++i)
      checksum = adler32_combine(checksum, checksums[i], static_cast<z_off_t>(GetBlockSize(i)));
    // The stored checksum has its highest byte first: 12 34 56 78 becomes 0x12345678.
    for (size_t i = packedSize_ - 4; i < packedSize_; ++i) stored = stored << 8 | packed_[i];
    return isGood && checksum == stored;
  }

 private:
  size_t GetBlockSize(size_t block) const { return std::min(kZlibBlock, size_ - block * kZlibBlock); }

  // Blocks end with a marker. Where other bytes look like one their number is wrong.
  bool FindBlocks() {
    // The length is given because the text begins with zero bytes, where it would otherwise end.
    constexpr std::string_view kMarker("\0\0\xFF\xFF", 4);
    const std::string_view packed(reinterpret_cast<const char*>(packed_), packedSize_ - 4);
    const size_t count = (size_ + kZlibBlock - 1) / kZlibBlock;
    starts_ = {2};
    for (size_t at = packed.find(kMarker, 2); at != packed.npos; at = packed.find(kMarker, starts_.back())) {
      // All starts are known by now, so this marker is one too many. Three blocks have two markers
      // and lead to four entries: three starts and the end.
      if (starts_.size() == count) return false;
      starts_.push_back(at + kMarker.size());
    }
    starts_.push_back(packed.size());
    return starts_.size() == count + 1;
  }

  // Unpacks one block into its own part of data_, so that blocks can run at the same time. It
  // counts as good only if it uses up its input and fills its part exactly.
  bool Inflate(size_t block) const {
    z_stream inflater = {};
    if (inflateInit2(&inflater, -MAX_WBITS) != Z_OK) return false;
    inflater.next_in = const_cast<unsigned char*>(packed_ + starts_[block]);
    inflater.avail_in = static_cast<uInt>(starts_[block + 1] - starts_[block]);
    inflater.next_out = data_ + block * kZlibBlock;
    inflater.avail_out = static_cast<uInt>(GetBlockSize(block));
    const int result = inflate(&inflater, Z_SYNC_FLUSH);
    inflateEnd(&inflater);
    const bool isLast = block + 2 == starts_.size();
    return result == (isLast ? Z_STREAM_END : Z_OK) && inflater.avail_in == 0 && inflater.avail_out == 0;
  }

  const unsigned char* packed_;
  size_t packedSize_;
  unsigned char* data_;
  size_t size_;
  std::vector<size_t> starts_;  // and the end of the last one
};

// Bytes behind the stream's position; 0 where it can't tell.
uint64_t GetRest(std::istream& stream) {
  // Works on the buffer itself, which leaves the stream's state flags alone. Where seeking fails
  // both positions are -1, and their difference is 0.
  std::streambuf& buffer = *stream.rdbuf();
  const auto position = buffer.pubseekoff(0, std::ios_base::cur, std::ios_base::in),
             end = buffer.pubseekoff(0, std::ios_base::end, std::ios_base::in);
  buffer.pubseekpos(position, std::ios_base::in);
  return static_cast<uint64_t>(end - position);
}

constexpr uint64_t kMostPerByte = 1032;  // deflate never packs more into one

class ZlibReader final : public krCompressedInputFileStream::Reader {
 public:
  // The stream stands behind the tag.
  explicit ZlibReader(std::istream& stream) {
    uint32_t lengths[2] = {};
    stream.read(reinterpret_cast<char*>(lengths), sizeof lengths);
    // The limit is computed in 64 bits and can't wrap: 100 compressed bytes admit at most 103200
    // uncompressed ones.
    const auto [compressed, uncompressed] = lengths;
    // No allocation by lengths that can't be true.
    if (!stream || compressed > GetRest(stream) || uncompressed > kMostPerByte * compressed) RaiseDamaged();
    const auto packed = std::make_unique_for_overwrite<unsigned char[]>(compressed);
    if (!stream.read(reinterpret_cast<char*>(packed.get()), compressed)) RaiseDamaged();
    size_ = uncompressed;
    // The spare byte exposes a stream that is longer than its header says: uncompress then reports
    // a length other than size_, or fails for lack of room.
    data_ = std::make_unique_for_overwrite<unsigned char[]>(size_ + 1);
    os::UseLargePages(data_.get(), size_);
    // False may just mean a small file or one that wasn't written in blocks, so uncompress starts
    // over in the same memory and has the last word.
    if (BlockInflater(packed.get(), compressed, data_.get(), size_).Run()) return;
    uLongf length = size_ + 1;
    if (uncompress(data_.get(), &length, packed.get(), compressed) != Z_OK || length != size_) RaiseDamaged();
  }

  void Read(void* buffer, size_t& count) override {
    if (size_ == 0) throw Failure(L"misc::krSimpleInputStream::Read", L"Empty stream");
    // Subtracting avoids a sum that could wrap. With 10 bytes and position 8, a count of 2 passes
    // and 3 raises, leaving the position as it was.
    if (count > size_ - position_)
      throw Failure(L"misc::krSimpleInputStream::Read", L"Not enough data in stream left");
    if (count) std::memcpy(buffer, data_.get() + position_, count);
    position_ += count;
  }
  size_t GetSizeToReserve() override { return size_; }

 private:
  [[noreturn]] static void RaiseDamaged() {
    throw Failure(L"pack::krCompressedInputFileStream::ZLIBReader::ZLIBReader", L"Failed to decompress data");
  }

  std::unique_ptr<unsigned char[]> data_;
  size_t size_ = 0, position_ = 0;
};

// Bzip2 packs a million bytes into one. No job is like that, but a small one could take all memory: beyond
// the first 64 MB, files are held to what deflate can do.
uint64_t GetMostUnpacked(uint64_t packed) {
  // 1000 packed bytes may become 67108864 + 1032000 = 68140864.
  return (uint64_t{64} << 20) + kMostPerByte * packed;
}

class Bzip2Reader final : public krCompressedInputFileStream::Reader {
 public:
  explicit Bzip2Reader(std::istream& stream) : stream_(stream) {
    if (!stream.read(reinterpret_cast<char*>(&size_), sizeof size_))
      throw Failure(L"pack::krCompressedFile::Open", L"Couldn't read from the given handle!");
    // size_ is only a claim, so what callers reserve is capped by the bytes that are really left.
    // Where GetRest gives 0 the cap is 64 MiB.
    sizeToReserve_ = std::min(size_, GetMostUnpacked(GetRest(stream)));
    const int result = BZ2_bzDecompressInit(&decompressor_, 0, 0);
    if (result != BZ_OK) throw Bzip2Failure(result);
  }
  ~Bzip2Reader() override { BZ2_bzDecompressEnd(&decompressor_); }

  void Read(void* buffer, size_t& count) override {
    decompressor_.next_out = static_cast<char*>(buffer);
    size_t left = count;
    while (left > 0 && !hasEnded_) {
      const auto wanted = static_cast<unsigned int>(std::min<size_t>(left, UINT32_MAX));
      decompressor_.avail_out = wanted;
      while (decompressor_.avail_out > 0 && !hasEnded_) Run();
      left -= wanted - decompressor_.avail_out;
    }
    // If 100 bytes are wanted and the data ends after 60, left is 40 and count becomes 60.
    count -= left;
  }
  size_t GetSize() override { return size_; }
  size_t GetSizeToReserve() override { return sizeToReserve_; }

 private:
  void Run() {
    if (decompressor_.avail_in == 0) {
      // The last read usually comes up short and sets the stream's fail flag; gcount still tells
      // how many bytes arrived. None at all means that the data stops before its end mark.
      stream_.read(buffer_, sizeof buffer_);
      decompressor_.next_in = buffer_;
      decompressor_.avail_in = static_cast<unsigned int>(stream_.gcount());
      if (decompressor_.avail_in == 0) throw Bzip2Failure(BZ_UNEXPECTED_EOF);
    }
    const int result = BZ2_bzDecompress(&decompressor_);
    if (result < 0) throw Bzip2Failure(result);
    const uint64_t packed = uint64_t{decompressor_.total_in_hi32} << 32 | decompressor_.total_in_lo32,
                   unpacked = uint64_t{decompressor_.total_out_hi32} << 32 | decompressor_.total_out_lo32;
    // Checked after each step, so that excessive output is stopped on the way and not when it is
    // complete.
    if (unpacked > GetMostUnpacked(packed)) throw Bzip2Failure(BZ_DATA_ERROR);
    // Once this is set Read leaves the decompressor alone, which would answer a further call with
    // an error.
    hasEnded_ = result == BZ_STREAM_END;
  }

  std::istream& stream_;
  uint64_t size_ = 0, sizeToReserve_ = 0;  // the first is what the file says
  bz_stream decompressor_ = {};
  bool hasEnded_ = false;
  // A member, because input that one Read leaves over is used by the next.
  char buffer_[kBzip2Buffer];
};

std::unique_ptr<krCompressedOutputFileStream::Writer> MakeWriter(std::ostream& stream, bool useBzip2) {
  if (useBzip2) return std::make_unique<Bzip2Writer>(stream);
  return std::make_unique<ZlibWriter>(stream);
}

// Whether the stream goes on with the tag, which is then consumed.
template <size_t N>
bool SkipTag(std::istream& stream, const char (&tag)[N]) {
  const auto position = stream.tellg();
  char start[N];
  if (stream.read(start, N) && std::equal(start, start + N, tag)) return true;
  // A file shorter than the tag sets the fail flag, and seekg would do nothing while it is set.
  stream.clear();
  stream.seekg(position);
  return false;
}

}  // namespace

krCompressedOutputFileStream::krCompressedOutputFileStream(const krstring& path, bool useBzip2)
    : file_(std::make_unique<std::ofstream>(os::ToNativePath(path.Wide()), std::ios_base::binary)) {
  if (!*file_)
    throw Failure(L"pack::krCompressedOutputFileStream::CreateOutputFile",
                  DescribeOpenFailure(path, true, errno));
  writer_ = MakeWriter(*file_, useBzip2);
}

krCompressedOutputFileStream::krCompressedOutputFileStream(std::ostream& stream, bool useBzip2)
    : writer_(MakeWriter(stream, useBzip2)) {}

krCompressedOutputFileStream::~krCompressedOutputFileStream() {
  try {
    // Close raises again after a failed write, and an exception must not leave a destructor.
    Close();
  } catch (...) {
  }
}

void krCompressedOutputFileStream::Write(const void* data, size_t count) {
  if (!writer_ || hasFailed_) throw krmiscException(2149);
  // Set in advance and cleared only on success, so that any exception from the writer leaves it
  // set. A stream that broke off in the middle can't be continued.
  hasFailed_ = true;
  writer_->Write(data, count);
  hasFailed_ = false;
}

void krCompressedOutputFileStream::Close() {
  if (hasFailed_) throw krmiscException(2149);
  if (!writer_) return;
  hasFailed_ = true;
  writer_->Finish();
  // The file's last buffered bytes are written on closing, so a full disk may show only here. A
  // stream that the caller passed in has no file_ and stays open.
  if (file_ && !file_->rdbuf()->close()) throw krmiscException(2149);
  hasFailed_ = false;
  // Without a writer a second Close returns quietly, while Write raises.
  writer_.reset();
}

krCompressedInputFileStream::krCompressedInputFileStream(const krstring& path)
    : file_(std::make_unique<std::ifstream>()) {
  if (!os::OpenInput(*file_->rdbuf(), path.Wide()))
    throw Failure(L"pack::krCompressedInputFileStream::krCompressedInputFileStream",
                  DescribeOpenFailure(path, false, errno));
  Open(*file_);
}

krCompressedInputFileStream::krCompressedInputFileStream(std::istream& stream) {
  Open(stream);
}

krCompressedInputFileStream::~krCompressedInputFileStream() = default;

void krCompressedInputFileStream::Open(std::istream& stream) {
  if (SkipTag(stream, kZlibTag)) {
    reader_ = std::make_unique<ZlibReader>(stream);
    // ZlibReader has taken all it needs into memory, so the file needn't stay open.
    file_.reset();
    return;
  }
  // The result doesn't matter: the tag is optional, and the size comes next either way. Whatever
  // lacks the zlib tag is taken for bzip2, so foreign data may raise only at the first Read.
  SkipTag(stream, kBzip2Tag);
  reader_ = std::make_unique<Bzip2Reader>(stream);
}

void krCompressedInputFileStream::Read(void* buffer, size_t& count) {
  reader_->Read(buffer, count);
}

size_t krCompressedInputFileStream::GetSize() {
  return reader_->GetSize();
}

size_t krCompressedInputFileStream::GetSizeToReserve() {
  return reader_->GetSizeToReserve();
}

}  // namespace pack
