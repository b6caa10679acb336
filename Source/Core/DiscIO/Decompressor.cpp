/*
 * Unpacks pieces of a file by one of several methods behind one interface. The stream decoders
 * share a base class that reads packed bytes in blocks into `m_input` and lets the virtual `Step`
 * turn them into output until the caller's span is full. The purge method instead loads its piece
 * whole, checks its hash at once and fills the gaps between segments with zeros. `Start` must
 * succeed before `Read`; where a decoder meets its checksum only at the end, `Finish` decodes the
 * rest to get there.
 */
#include "DiscIO/Decompressor.h"

#include <bzlib.h>
#include <lzma.h>
#include <zstd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "Common/Crypto/SHA1.h"
#include "Common/Files/DirectIOFile.h"
#include "Common/Swap.h"

namespace DiscIO
{
namespace
{
constexpr u64 INPUT_BUFFER_SIZE = 0x40000;
// What the strongest presets ask for. More is damage that would only cost memory.
constexpr u32 MAX_LZMA_DICTIONARY = 128 << 20;

/// Feeds a decoder from the file. `Step` uses up some of `m_input` and fills the front of `out`.
class StreamDecompressor : public Decompressor
{
public:
  // Keeps the address of `file`, so the file must outlive the reads of this piece. Input left over
  // from the piece before is dropped, so that one need not have been read to its end.
  bool Start(const FileUtil::DirectIOFile& file, u64 offset, u64 size) final
  {
    m_file = &file;
    m_offset = offset;
    m_left = size;
    m_input = {};
    return Restart();
  }

  bool Read(std::span<u8> out) final
  {
    while (!out.empty())
    {
      if (!Advance(&out))
        return false;
    }
    return true;
  }

  // Decodes into a scratch buffer until the decoder reports its end. The limit is tested before
  // each step, so decoding goes at most 0x4000 bytes beyond `most`. `total` may equal `most`,
  // because the step that takes in the checksum may give no bytes.
  bool Finish(u64 most) final
  {
    std::array<u8, 0x4000> dropped;
    for (u64 total = 0; IsChecksumAhead();)
    {
      std::span<u8> out = dropped;
      if (total > most || !Advance(&out))
        return false;
      total += dropped.size() - out.size();
    }
    return true;
  }

protected:
  virtual bool Restart() = 0;
  virtual bool Step(std::span<u8>* out) = 0;
  // Decoders without a checksum of their own keep this, and `Finish` then returns at once.
  virtual bool IsChecksumAhead() const { return false; }

  std::span<const u8> m_input;

private:
  /// False also when the decoder stands still.
  bool Advance(std::span<u8>* out)
  {
    // With `m_left` at 0 the step still runs on empty input, since a decoder may hold output that
    // did not fit before.
    if (m_input.empty() && m_left != 0 && !Refill())
      return false;
    // A working step shrinks this sum. With 100 bytes wanted and 10 of input, using up the 10
    // without any output turns 110 into 100, which is progress. A truncated piece leaves the sum
    // unchanged, and without this test `Read` would loop forever.
    const std::size_t before = out->size() + m_input.size();
    return Step(out) && out->size() + m_input.size() != before;
  }

  bool Refill()
  {
    m_buffer.resize(INPUT_BUFFER_SIZE);
    const u64 size = std::min(m_left, INPUT_BUFFER_SIZE);
    if (!m_file->ReadAt(m_offset, m_buffer.data(), size))
      return false;
    m_input = {m_buffer.data(), size};
    m_offset += size;
    m_left -= size;
    return true;
  }

  const FileUtil::DirectIOFile* m_file = nullptr;
  u64 m_offset = 0;
  u64 m_left = 0;
  std::vector<u8> m_buffer;
};

class NoCompression final : public StreamDecompressor
{
  bool Restart() override { return true; }
  bool Step(std::span<u8>* out) override
  {
    const std::size_t size = std::min(out->size(), m_input.size());
    std::copy_n(m_input.data(), size, out->data());
    m_input = m_input.subspan(size);
    *out = out->subspan(size);
    return true;
  }
};

class Bzip2 final : public StreamDecompressor
{
public:
  ~Bzip2() override { BZ2_bzDecompressEnd(&m_stream); }

private:
  bool Restart() override
  {
    // bzip2 has no reset, so the old decoder is freed first. For a stream that was never started
    // the call only returns an error, which is ignored.
    BZ2_bzDecompressEnd(&m_stream);
    m_stream = {};
    m_ended = false;
    return BZ2_bzDecompressInit(&m_stream, 0, 0) == BZ_OK;
  }

  bool Step(std::span<u8>* out) override
  {
    if (m_ended)
      return false;
    m_stream.next_in = const_cast<char*>(reinterpret_cast<const char*>(m_input.data()));
    m_stream.avail_in = u32(m_input.size());
    m_stream.next_out = reinterpret_cast<char*>(out->data());
    // The field has 32 bits. For a span of 3 GiB one step offers 1 GiB and `Read` comes back for
    // the rest, so the bytes written are counted from `offered` and not from the span's size.
    m_stream.avail_out = u32(std::min<std::size_t>(out->size(), 1 << 30));
    const u32 offered = m_stream.avail_out;
    const int result = BZ2_bzDecompress(&m_stream);
    m_ended = result == BZ_STREAM_END;
    m_input = m_input.last(m_stream.avail_in);
    *out = out->subspan(offered - m_stream.avail_out);
    return result == BZ_OK || m_ended;
  }

  bool IsChecksumAhead() const override { return !m_ended; }

  bz_stream m_stream{};
  bool m_ended = false;
};

/// Both kinds, without the container of an .xz or .lzma file.
class LZMA final : public StreamDecompressor
{
public:
  LZMA(lzma_vli filter, std::span<const u8> properties)
  {
    m_filters[0].id = filter;
    // The options exist only once the properties were decoded, so the dictionary check must come
    // second.
    m_valid =
        lzma_properties_decode(&m_filters[0], nullptr, properties.data(), properties.size()) ==
            LZMA_OK &&
        static_cast<lzma_options_lzma*>(m_filters[0].options)->dict_size <= MAX_LZMA_DICTIONARY;
  }
  ~LZMA() override
  {
    lzma_end(&m_stream);
    // liblzma was given no allocator, so it took this memory from `malloc`.
    std::free(m_filters[0].options);
  }

  bool IsValid() const { return m_valid; }

private:
  // liblzma can set up a used stream again without `lzma_end`.
  bool Restart() override { return lzma_raw_decoder(&m_stream, m_filters) == LZMA_OK; }

  bool Step(std::span<u8>* out) override
  {
    m_stream.next_in = m_input.data();
    m_stream.avail_in = m_input.size();
    m_stream.next_out = out->data();
    m_stream.avail_out = out->size();
    const lzma_ret result = lzma_code(&m_stream, LZMA_RUN);
    m_input = m_input.last(m_stream.avail_in);
    *out = out->last(m_stream.avail_out);
    return result == LZMA_OK || result == LZMA_STREAM_END;
  }

  // The second entry ends the list.
  lzma_filter m_filters[2] = {{LZMA_VLI_UNKNOWN, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
  lzma_stream m_stream = LZMA_STREAM_INIT;
  bool m_valid;
};

class Zstandard final : public StreamDecompressor
{
public:
  ~Zstandard() override { ZSTD_freeDCtx(m_context); }

private:
  bool Restart() override
  {
    m_ended = false;
    // `m_context` is null if its creation failed. The reset drops a half-decoded frame.
    return m_context && !ZSTD_isError(ZSTD_DCtx_reset(m_context, ZSTD_reset_session_only));
  }

  bool Step(std::span<u8>* out) override
  {
    ZSTD_inBuffer input{m_input.data(), m_input.size(), 0};
    ZSTD_outBuffer output{out->data(), out->size(), 0};
    const std::size_t result = ZSTD_decompressStream(m_context, &output, &input);
    m_input = m_input.subspan(input.pos);
    *out = out->subspan(output.pos);
    // 0 means that the frame is decoded and flushed, with its checksum if it has one. An error
    // code is not 0, so it does not count as the end.
    m_ended = result == 0;
    return !ZSTD_isError(result);
  }

  bool IsChecksumAhead() const override { return !m_ended; }

  ZSTD_DCtx* m_context = ZSTD_createDCtx();
  bool m_ended = false;
};

/// Segments of {u32 place, u32 size, data}; what lies between them is zero. A SHA-1 of all segments
/// follows.
class Purge final : public Decompressor
{
public:
  // The hash is checked before `Read` gives out a byte, so the inherited `Finish` has nothing to
  // do. Comparing with the file's size keeps a damaged `size` from asking for huge memory.
  bool Start(const FileUtil::DirectIOFile& file, u64 offset, u64 size) override
  {
    m_position = 0;
    m_segment_begin = m_segment_end = 0;
    if (size < sizeof(Common::SHA1Digest) || size > file.GetSize())
      return false;
    m_stored.resize(size);
    if (!file.ReadAt(offset, m_stored.data(), size))
      return false;
    m_segments = std::span(m_stored).first(size - sizeof(Common::SHA1Digest));
    return std::ranges::equal(Common::ComputeSHA1(m_segments),
                              std::span(m_stored).last(sizeof(Common::SHA1Digest)));
  }

  // Take one segment of 8 bytes at 0x100 and a read of 0x200. Position and segment end are both 0,
  // so the header is read; 0x100 zeros follow, then the 8 bytes, then 0xF8 zeros, as no segment is
  // left. These last zeros never run out, so the caller must know the length.
  bool Read(std::span<u8> out) override
  {
    while (!out.empty())
    {
      if (m_position == m_segment_end && !m_segments.empty() && !NextSegment())
        return false;
      const bool stored = m_position >= m_segment_begin && m_position < m_segment_end;
      const u64 end = stored                         ? m_segment_end
                      : m_position < m_segment_begin ? m_segment_begin
                                                     : m_position + out.size();
      const std::size_t size = std::min<u64>(out.size(), end - m_position);
      if (stored)
      {
        std::copy_n(m_segments.data(), size, out.data());
        m_segments = m_segments.subspan(size);
      }
      else
      {
        std::memset(out.data(), 0, size);
      }
      m_position += size;
      out = out.subspan(size);
    }
    return true;
  }

private:
  bool NextSegment()
  {
    if (m_segments.size() < 8)
      return false;
    m_segment_begin = Common::ReadBigEndian<u32>(m_segments.data());
    const u32 size = Common::ReadBigEndian<u32>(m_segments.data() + 4);
    m_segments = m_segments.subspan(8);
    m_segment_end = m_segment_begin + size;
    // Segments must be in order and must not overlap. An empty one at the current position would
    // make begin, end and position equal, which `Read` would take for the zeros after the last
    // segment.
    return size != 0 && size <= m_segments.size() && m_segment_begin >= m_position;
  }

  std::vector<u8> m_stored;
  std::span<const u8> m_segments;  // what was not read yet
  u64 m_position = 0;
  u64 m_segment_begin = 0;
  u64 m_segment_end = 0;
};
}  // namespace

std::unique_ptr<Decompressor> CreateDecompressor(CompressionMethod method,
                                                 std::span<const u8> properties)
{
  switch (method)
  {
    case CompressionMethod::None:
      return std::make_unique<NoCompression>();
    case CompressionMethod::Purge:
      return std::make_unique<Purge>();
    case CompressionMethod::Bzip2:
      return std::make_unique<Bzip2>();
    case CompressionMethod::LZMA:
    case CompressionMethod::LZMA2:
    {
      auto lzma = std::make_unique<LZMA>(
          method == CompressionMethod::LZMA ? LZMA_FILTER_LZMA1 : LZMA_FILTER_LZMA2, properties);
      if (lzma->IsValid())
        return lzma;
      return nullptr;
    }
    case CompressionMethod::Zstandard:
      return std::make_unique<Zstandard>();
  }
  // Reached for a number that has no enumerator.
  return nullptr;
}
}  // namespace DiscIO
