#pragma once

#include <span>

#include "Common/Types.h"

namespace DSP
{
/// Streams samples out of the auxiliary RAM: decodes ADPCM, or scales and filters PCM.
/// Addresses count samples, whatever their size.
class Accelerator
{
public:
  /// Eight pairs of signed factors, for the last sample and the one before.
  using Coefficients = std::span<const u16, 16>;

  virtual ~Accelerator() = default;

  void Reset() { m_regs = {}; }

  /// 0 from the end of the stream until YN2 is written.
  u16 ReadSample(Coefficients coefficients);
  u16 ReadRawSample();
  /// Only with bit 31 of the current address.
  void WriteRaw(u16 value);

  u32 GetStartAddress() const { return m_regs.start; }
  u32 GetEndAddress() const { return m_regs.end; }
  u32 GetCurrentAddress() const { return m_regs.current; }
  u16 GetSampleFormat() const { return m_regs.format; }
  u16 GetGain() const { return u16(m_regs.gain); }
  u16 GetYn1() const { return u16(m_regs.yn1); }
  u16 GetYn2() const { return u16(m_regs.yn2); }
  u16 GetPredScale() const { return m_regs.pred_scale; }
  u16 GetInput() const { return u16(m_regs.input); }

  void SetStartAddress(u32 address) { m_regs.start = address & 0x3FFFFFFF; }
  void SetEndAddress(u32 address) { m_regs.end = address & 0x3FFFFFFF; }
  void SetCurrentAddress(u32 address) { m_regs.current = address & 0xBFFFFFFF; }
  void SetSampleFormat(u16 format) { m_regs.format = format; }
  void SetGain(u16 gain) { m_regs.gain = s16(gain); }
  void SetYn1(u16 sample) { m_regs.yn1 = s16(sample); }
  void SetYn2(u16 sample);
  void SetPredScale(u16 value) { m_regs.pred_scale = value & 0x7F; }
  void SetInput(u16 sample) { m_regs.input = s16(sample); }

protected:
  virtual void OnRawReadEnd() = 0;
  virtual void OnRawWrite() = 0;
  virtual void OnStreamEnd() = 0;
  // These addresses count bytes.
  virtual u8 ReadMemory(u32 address) = 0;
  virtual void WriteMemory(u32 address, u8 value) = 0;

private:
  u16 GetCurrentSample();
  s16 DecodeADPCM(u16 raw, s16 c1, s16 c2) const;
  s16 DecodePCM(s16 raw, s16 c1, s16 c2) const;
  /// Returns whether it has stepped over the header of a frame.
  bool AdvanceADPCM();

  struct
  {
    u32 start = 0;
    u32 end = 0;
    u32 current = 0;
    u16 format = 0;
    s16 gain = 0;
    s16 yn1 = 0;
    s16 yn2 = 0;
    u16 pred_scale = 0;
    s16 input = 0;
    bool reads_stopped = false;
  } m_regs;
};
}  // namespace DSP
