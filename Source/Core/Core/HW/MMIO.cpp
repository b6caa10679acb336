/*
 * Implements the ways in which a register can respond: a constant, nothing, a masked host variable
 * or a function. Each method object reveals its kind through a visitor, which is how a handler's
 * owner can inspect it. ResetMethod uses the same visitor to derive a plain function, which
 * ordinary reads and writes call. Method and function are thus set together, and a handler without
 * a method gets the invalid one on first use.
 */
#include "Core/HW/MMIO.h"

#include "Common/Log.h"

namespace MMIO
{
namespace
{
// Exposes the value itself to the visitor, so a visitor can use it without calling anything.
template <typename T>
class ConstantHandlingMethod final : public ReadHandlingMethod<T>
{
public:
  explicit ConstantHandlingMethod(T value) : m_value(value) {}
  void AcceptReadVisitor(ReadMethodVisitor<T>& visitor) const override
  {
    visitor.VisitConstant(m_value);
  }

private:
  T m_value;
};

template <typename T>
class NopHandlingMethod final : public WriteHandlingMethod<T>
{
public:
  void AcceptWriteVisitor(WriteMethodVisitor<T>& visitor) const override { visitor.VisitNop(); }
};

// Keeps only the host address, so the variable must outlive the handler. The value is not read
// here but at each access.
template <typename T>
class DirectReadMethod final : public ReadHandlingMethod<T>
{
public:
  DirectReadMethod(const T* address, u32 mask) : m_address(address), m_mask(mask) {}
  void AcceptReadVisitor(ReadMethodVisitor<T>& visitor) const override
  {
    visitor.VisitDirect(m_address, m_mask);
  }

private:
  const T* m_address;
  u32 m_mask;
};

// As for direct reads, the target is not owned and must stay at its address.
template <typename T>
class DirectWriteMethod final : public WriteHandlingMethod<T>
{
public:
  DirectWriteMethod(T* address, u32 mask) : m_address(address), m_mask(mask) {}
  void AcceptWriteVisitor(WriteMethodVisitor<T>& visitor) const override
  {
    visitor.VisitDirect(m_address, m_mask);
  }

private:
  T* m_address;
  u32 m_mask;
};

// The visitor gets a pointer to the function stored in this object. It is valid only as long as
// the method is, so it dangles once the handler is given another one.
template <typename T>
class ComplexReadMethod final : public ReadHandlingMethod<T>
{
public:
  explicit ComplexReadMethod(ReadFunction<T> function) : m_function(std::move(function)) {}
  void AcceptReadVisitor(ReadMethodVisitor<T>& visitor) const override
  {
    visitor.VisitComplex(&m_function);
  }

private:
  ReadFunction<T> m_function;
};

// Hands out a pointer into itself, with the same limit on its lifetime as for complex reads.
template <typename T>
class ComplexWriteMethod final : public WriteHandlingMethod<T>
{
public:
  explicit ComplexWriteMethod(WriteFunction<T> function) : m_function(std::move(function)) {}
  void AcceptWriteVisitor(WriteMethodVisitor<T>& visitor) const override
  {
    visitor.VisitComplex(&m_function);
  }

private:
  WriteFunction<T> m_function;
};
}  // namespace

template <typename T>
ReadMethodPointer<T> Constant(T value)
{
  return std::make_unique<ConstantHandlingMethod<T>>(value);
}

template <typename T>
ReadMethodPointer<T> DirectRead(const T* address, u32 mask)
{
  return std::make_unique<DirectReadMethod<T>>(address, mask);
}

template <typename T>
ReadMethodPointer<T> ComplexRead(ReadFunction<T> function)
{
  return std::make_unique<ComplexReadMethod<T>>(std::move(function));
}

// Built as a complex method, so a visitor meets an ordinary function and needs no case of its own
// for invalid registers.
template <typename T>
ReadMethodPointer<T> InvalidRead()
{
  return ComplexRead<T>(
      [](Core::System&, u32 address)
      {
        LogError(LogType::Debugging, "Trying to read {} bits from an invalid MMIO (addr={:08x})",
                 8 * sizeof(T), address);
        return T(0);
      });
}

template <typename T>
WriteMethodPointer<T> Nop()
{
  return std::make_unique<NopHandlingMethod<T>>();
}

template <typename T>
WriteMethodPointer<T> DirectWrite(T* address, u32 mask)
{
  return std::make_unique<DirectWriteMethod<T>>(address, mask);
}

template <typename T>
WriteMethodPointer<T> ComplexWrite(WriteFunction<T> function)
{
  return std::make_unique<ComplexWriteMethod<T>>(std::move(function));
}

// The value is logged and then discarded; no state changes.
template <typename T>
WriteMethodPointer<T> InvalidWrite()
{
  return ComplexWrite<T>(
      [](Core::System&, u32 address, T value)
      {
        LogError(LogType::Debugging,
                 "Trying to write {} bits to an invalid MMIO (addr={:08x}, val={:08x})",
                 8 * sizeof(T), address, value);
      });
}

template <typename T>
void ReadHandler<T>::InitializeInvalid()
{
  ResetMethod(InvalidRead<T>());
}

template <typename T>
void ReadHandler<T>::Visit(ReadMethodVisitor<T>& visitor)
{
  // The same late setup as in Read, so that a visitor also finds a method in a register that was
  // never installed.
  if (!m_method)
    InitializeInvalid();
  m_method->AcceptReadVisitor(visitor);
}

template <typename T>
void ReadHandler<T>::ResetMethod(ReadMethodPointer<T> method)
{
  // Translates each kind of method into a callable with one signature, so that an access needs no
  // visitor.
  struct FunctionCreator final : ReadMethodVisitor<T>
  {
    void VisitConstant(T value) override
    {
      function = [value](Core::System&, u32) { return value; };
    }
    void VisitDirect(const T* address, u32 mask) override
    {
      // The variable is read at the time of the call. For a u16 of 0x1234 and a mask of 0x00FF the
      // result is 0x0034; the cast returns the masked value to the register's width.
      function = [address, mask](Core::System&, u32) { return T(*address & mask); };
    }
    // Copies the function, so the callable does not depend on the pointer into the method.
    void VisitComplex(const ReadFunction<T>* complex) override { function = *complex; }
    ReadFunction<T> function;
  };

  // Null means invalid here. Mapping::Register replaces null before it calls, so there a missing
  // read method gives 0 without a log entry.
  m_method = method ? std::move(method) : InvalidRead<T>();
  FunctionCreator creator;
  m_method->AcceptReadVisitor(creator);
  // After this both members are set, which is why Read tests only m_method before it calls
  // m_function.
  m_function = std::move(creator.function);
}

template <typename T>
void WriteHandler<T>::InitializeInvalid()
{
  ResetMethod(InvalidWrite<T>());
}

template <typename T>
void WriteHandler<T>::Visit(WriteMethodVisitor<T>& visitor)
{
  if (!m_method)
    InitializeInvalid();
  m_method->AcceptWriteVisitor(visitor);
}

template <typename T>
void WriteHandler<T>::ResetMethod(WriteMethodPointer<T> method)
{
  // The counterpart for writes; it too yields a callable for every kind, so that Write can call
  // without a test for the kind.
  struct FunctionCreator final : WriteMethodVisitor<T>
  {
    void VisitNop() override
    {
      // An empty lambda, not an empty std::function, which would throw when called.
      function = [](Core::System&, u32, T) {};
    }
    void VisitDirect(T* address, u32 mask) override
    {
      // Replaces the whole variable: bits outside the mask become 0 and do not keep their old
      // value. Writing 0x1234 with a mask of 0x00FF stores 0x0034.
      function = [address, mask](Core::System&, u32, T value) { *address = T(value & mask); };
    }
    void VisitComplex(const WriteFunction<T>* complex) override { function = *complex; }
    WriteFunction<T> function;
  };

  // Assigning destroys the previous method, so pointers that a visitor got from it end here.
  m_method = method ? std::move(method) : InvalidWrite<T>();
  FunctionCreator creator;
  m_method->AcceptWriteVisitor(creator);
  m_function = std::move(creator.function);
}

// The templates are defined in this source file, so other files can link only against the widths
// instantiated here. A new method factory needs a line in this macro as well.
#define INSTANTIATE_FOR_WIDTH(T)                                 \
  template ReadMethodPointer<T> Constant(T);                     \
  template ReadMethodPointer<T> DirectRead(const T*, u32);       \
  template ReadMethodPointer<T> ComplexRead(ReadFunction<T>);    \
  template ReadMethodPointer<T> InvalidRead();                   \
  template WriteMethodPointer<T> Nop();                          \
  template WriteMethodPointer<T> DirectWrite(T*, u32);           \
  template WriteMethodPointer<T> ComplexWrite(WriteFunction<T>); \
  template WriteMethodPointer<T> InvalidWrite();                 \
  template class ReadHandler<T>;                                 \
  template class WriteHandler<T>;
// These three widths match the extern template declarations in the header and the tables in
// Mapping.
INSTANTIATE_FOR_WIDTH(u8)
INSTANTIATE_FOR_WIDTH(u16)
INSTANTIATE_FOR_WIDTH(u32)
}  // namespace MMIO
