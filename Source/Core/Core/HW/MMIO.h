#pragma once

#include <array>
#include <functional>
#include <memory>
#include <tuple>

#include "Common/Types.h"

namespace Core
{
class System;
}

/// The memory-mapped hardware registers, one byte, halfword or word wide. Each has a method, which
/// says how it behaves in a way that the recompiler can look into; an ordinary access calls a
/// function made from it.
///
/// Handlers are installed while the machine starts. From then on the CPU thread reads them.
/// A handler must neither read nor change the guest's `gpr` and `ps`: compiled code keeps them in
/// registers of the host. It computes in the guest's rounding mode.
namespace MMIO
{
template <typename T>
using ReadFunction = std::function<T(Core::System& system, u32 address)>;
template <typename T>
using WriteFunction = std::function<void(Core::System& system, u32 address, T value)>;

template <typename T>
class ReadMethodVisitor
{
public:
  virtual void VisitConstant(T value) = 0;
  /// The register is what stands at a host address, cut to a mask.
  virtual void VisitDirect(const T* address, u32 mask) = 0;
  virtual void VisitComplex(const ReadFunction<T>* function) = 0;

protected:
  ~ReadMethodVisitor() = default;
};

template <typename T>
class WriteMethodVisitor
{
public:
  virtual void VisitNop() = 0;
  virtual void VisitDirect(T* address, u32 mask) = 0;
  virtual void VisitComplex(const WriteFunction<T>* function) = 0;

protected:
  ~WriteMethodVisitor() = default;
};

template <typename T>
class ReadHandlingMethod
{
public:
  virtual ~ReadHandlingMethod() = default;
  virtual void AcceptReadVisitor(ReadMethodVisitor<T>& visitor) const = 0;
};

template <typename T>
class WriteHandlingMethod
{
public:
  virtual ~WriteHandlingMethod() = default;
  virtual void AcceptWriteVisitor(WriteMethodVisitor<T>& visitor) const = 0;
};

template <typename T>
using ReadMethodPointer = std::unique_ptr<ReadHandlingMethod<T>>;
template <typename T>
using WriteMethodPointer = std::unique_ptr<WriteHandlingMethod<T>>;

// The methods that a register can have. `T` is u8, u16 or u32.
template <typename T>
ReadMethodPointer<T> Constant(T value);
template <typename T>
ReadMethodPointer<T> DirectRead(const T* address, u32 mask = 0xFFFFFFFF);
template <typename T>
ReadMethodPointer<T> ComplexRead(ReadFunction<T> function);
/// Logs an error and reads as 0.
template <typename T>
ReadMethodPointer<T> InvalidRead();

template <typename T>
WriteMethodPointer<T> Nop();
template <typename T>
WriteMethodPointer<T> DirectWrite(T* address, u32 mask = 0xFFFFFFFF);
template <typename T>
WriteMethodPointer<T> ComplexWrite(WriteFunction<T> function);
/// Logs an error and does nothing.
template <typename T>
WriteMethodPointer<T> InvalidWrite();

/// How a register is read. One without a method becomes invalid at its first use, so that a table
/// of handlers costs nothing to make.
template <typename T>
class ReadHandler
{
public:
  T Read(Core::System& system, u32 address)
  {
    if (!m_method) [[unlikely]]
      InitializeInvalid();
    return m_function(system, address);
  }
  void Visit(ReadMethodVisitor<T>& visitor);
  void ResetMethod(ReadMethodPointer<T> method);

private:
  void InitializeInvalid();

  ReadMethodPointer<T> m_method;
  ReadFunction<T> m_function;
};

template <typename T>
class WriteHandler
{
public:
  void Write(Core::System& system, u32 address, T value)
  {
    if (!m_method) [[unlikely]]
      InitializeInvalid();
    m_function(system, address, value);
  }
  void Visit(WriteMethodVisitor<T>& visitor);
  void ResetMethod(WriteMethodPointer<T> method);

private:
  void InitializeInvalid();

  WriteMethodPointer<T> m_method;
  WriteFunction<T> m_function;
};

extern template class ReadHandler<u8>;
extern template class ReadHandler<u16>;
extern template class ReadHandler<u32>;
extern template class WriteHandler<u8>;
extern template class WriteHandler<u16>;
extern template class WriteHandler<u32>;

/// The handlers of all registers, by physical address and width. It takes some 18 MB: never put one
/// on the stack.
class Mapping
{
public:
  template <typename T>
  ReadHandler<T>& GetReadHandler(u32 address)
  {
    return std::get<ReadHandlers<T>>(m_read_handlers)[GetSlot(address) / sizeof(T)];
  }
  template <typename T>
  WriteHandler<T>& GetWriteHandler(u32 address)
  {
    return std::get<WriteHandlers<T>>(m_write_handlers)[GetSlot(address) / sizeof(T)];
  }

  /// Says how a register behaves for accesses of one width. One that can only be written reads as
  /// 0, and one that can only be read ignores writes; for these give null.
  template <typename T>
  void Register(u32 address, ReadMethodPointer<T> read, WriteMethodPointer<T> write)
  {
    GetReadHandler<T>(address).ResetMethod(read ? std::move(read) : Constant<T>(0));
    GetWriteHandler<T>(address).ResetMethod(write ? std::move(write) : Nop<T>());
  }

  template <typename T>
  T Read(Core::System& system, u32 address)
  {
    return GetReadHandler<T>(address).Read(system, address);
  }
  template <typename T>
  void Write(Core::System& system, u32 address, std::type_identity_t<T> value)
  {
    GetWriteHandler<T>(address).Write(system, address, value);
  }

private:
  static constexpr u32 SLOTS = 0x20000;  // one for each byte

  template <typename T>
  using ReadHandlers = std::array<ReadHandler<T>, SLOTS / sizeof(T)>;
  template <typename T>
  using WriteHandlers = std::array<WriteHandler<T>, SLOTS / sizeof(T)>;

  /// Bit 24 tells the console's own registers from those that the Wii has added.
  static constexpr u32 GetSlot(u32 address)
  {
    return (address >> 8 & 0x10000) | (address & 0xFFFF);
  }

  std::tuple<ReadHandlers<u8>, ReadHandlers<u16>, ReadHandlers<u32>> m_read_handlers;
  std::tuple<WriteHandlers<u8>, WriteHandlers<u16>, WriteHandlers<u32>> m_write_handlers;
};
}  // namespace MMIO
