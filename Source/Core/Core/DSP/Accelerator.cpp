/*
 * Turns stored or directly supplied samples into 16-bit values, each computed with the help of the
 * two before it. `ReadSample` fetches a raw value, decodes it, shifts the result into `yn1` and
 * `yn2` and moves the address on; at the end it returns to the start and stays silent until
 * `SetYn2`. Raw reads and writes bypass the decoder and that history. A subclass supplies the
 * memory and is told of ends and raw writes.
 */
#include "Core/DSP/Accelerator.h"

#include <algorithm>

#include "Common/Log.h"
#include "Core/DSP/InstructionFields.h"

namespace DSP
{
namespace
{
// The order matters, as `SizeOf` casts the format's two lowest bits to this type.
enum class SampleSize
{
  Nibble,
  Byte,
  Word,
  Invalid,
};

enum class Decoding
{
  ADPCM,
  InputInPlace,
  PCM,
  InputAdvancing,
};

constexpr u32 RAW_WRITE_ENABLE = 0x80000000;
/// An ADPCM frame has sixteen nibbles, of which the first two are its predictor and scale.
constexpr u32 FRAME_MASK = 0xF;
constexpr u32 HEADER_NIBBLES = 2;

SampleSize SizeOf(u16 format)
{
  return SampleSize(Bits(format, 0, 1));
}

int GainShiftOf(u16 format)
{
  constexpr int SHIFTS[] = {11, 0, 16, 0};
  const u32 mode = Bits(format, 4, 5);
  if (mode == 3)
    LogError(LogType::DSP, "ReadSample() invalid gain mode in format {:#x}", format);
  return SHIFTS[mode];
}
}  // namespace

void Accelerator::SetYn2(u16 sample)
{
  m_regs.yn2 = s16(sample);
  m_regs.reads_stopped = false;
}

u16 Accelerator::GetCurrentSample()
{
  const u32 current = m_regs.current;
  switch (SizeOf(m_regs.format))
  {
    case SampleSize::Nibble:
      // Even addresses take the high nibble: of the byte 0xA7 at 5, address 10 gives 0xA and 11
      // gives 7.
      return ReadMemory(current >> 1) >> (current & 1 ? 0 : 4) & 0xF;
    case SampleSize::Byte:
      return ReadMemory(current);
    case SampleSize::Word:
      return u16(ReadMemory(current * 2) << 8 | ReadMemory(current * 2 + 1));
    default:
      LogError(LogType::DSP, "GetCurrentSample() - bad format {:#x}", m_regs.format);
      return 0;
  }
}

u16 Accelerator::ReadRawSample()
{
  const u16 value = GetCurrentSample();
  u32 next = m_regs.current + 1;
  // Here only the two low bits count on: 5 goes to 6, but 7 goes back to 4.
  if (SizeOf(m_regs.format) == SampleSize::Invalid)
    next = (m_regs.current & ~3u) | (next & 3);

  const bool is_past_end = next - 1 == m_regs.end;
  SetCurrentAddress(is_past_end ? m_regs.start : next);
  if (is_past_end)
    OnRawReadEnd();
  return value;
}

void Accelerator::WriteRaw(u16 value)
{
  const u32 current = m_regs.current;
  if (!(current & RAW_WRITE_ENABLE))
  {
    LogError(LogType::DSP, "WriteRaw() - tried to write to address {:#x} without high bit set",
             current);
    return;
  }
  // Doubling shifts the enabling bit out of the 32 bits: 0x80000010 becomes byte address 0x20.
  WriteMemory(current * 2, u8(value >> 8));
  WriteMemory(current * 2 + 1, u8(value));
  SetCurrentAddress(current + 1);
  OnRawWrite();
}

s16 Accelerator::DecodeADPCM(u16 raw, s16 c1, s16 c2) const
{
  // Extends the nibble's sign: 0xF becomes 0xF0, which is -16 as an `s8`, and then -1.
  const s32 nibble = s8(raw << 4) >> 4;
  // The sum has 32 bits, and wraps.
  const s32 prediction = s32(s64(c1 * m_regs.yn1) + c2 * m_regs.yn2 + 1024) >> 11;
  return s16(std::clamp((nibble << Bits(m_regs.pred_scale, 0, 3)) + prediction, -0x7FFF, 0x7FFF));
}

s16 Accelerator::DecodePCM(s16 raw, s16 c1, s16 c2) const
{
  const int shift = GainShiftOf(m_regs.format);
  // Each product is shifted by itself before the sum, and the sum wraps to 16 bits instead of
  // being clamped. With shift 11, a gain of 0x800 leaves the sample as it is.
  const auto term = [shift](s16 factor, s16 sample) { return s64(factor * sample >> shift); };
  return s16(term(m_regs.gain, raw) + term(c1, m_regs.yn1) + term(c2, m_regs.yn2));
}

bool Accelerator::AdvanceADPCM()
{
  u32& current = m_regs.current;
  ++current;

  // An end that lies in a header loops silently, and keeps the predictor.
  const u32 end_in_frame = m_regs.end & FRAME_MASK;
  // An end of 0x20 or 0x21 wraps on reaching 0x20. Stepping over the header would lead to 0x22,
  // past the comparison in `ReadSample`.
  if (end_in_frame < HEADER_NIBBLES && current == m_regs.end - end_in_frame)
  {
    current = end_in_frame == 0 ? m_regs.start + 1 : m_regs.start;
    return false;
  }
  if ((current & FRAME_MASK) != 0)
    return false;

  m_regs.pred_scale = ReadMemory(current >> 1);
  current += HEADER_NIBBLES;
  return true;
}

u16 Accelerator::ReadSample(Coefficients coefficients)
{
  if (m_regs.reads_stopped)
    return 0;
  if (Bits(m_regs.format, 6, 15) != 0)
    LogWarning(LogType::DSP, "ReadSample() format {:#x} has unknown upper bits set", m_regs.format);

  const auto decoding = Decoding(Bits(m_regs.format, 2, 3));
  const bool is_from_memory = decoding == Decoding::ADPCM || decoding == Decoding::PCM;
  const u16 raw = is_from_memory ? GetCurrentSample() : GetInput();
  const u32 pair = Bits(m_regs.pred_scale, 4, 6);
  const s16 c1 = s16(coefficients[2 * pair]);
  const s16 c2 = s16(coefficients[2 * pair + 1]);

  const s16 sample =
      decoding == Decoding::ADPCM ? DecodeADPCM(raw, c1, c2) : DecodePCM(s16(raw), c1, c2);
  m_regs.yn2 = m_regs.yn1;
  m_regs.yn1 = sample;

  // The end itself is still played. With an end of 0x2F, the address steps to 0x30 and over the
  // header to 0x32, so the limit of 0x30 must grow by 2 as well.
  u32 behind_end = m_regs.end + 1;
  if (decoding == Decoding::ADPCM)
    behind_end += AdvanceADPCM() ? HEADER_NIBBLES : 0;
  else if (decoding != Decoding::InputInPlace)
    ++m_regs.current;

  if (m_regs.current == behind_end)
  {
    // Set before the call, so that what the handler writes to these registers holds.
    m_regs.current = m_regs.start;
    m_regs.reads_stopped = true;
    OnStreamEnd();
  }
  SetCurrentAddress(m_regs.current);
  return u16(sample);
}
}  // namespace DSP
