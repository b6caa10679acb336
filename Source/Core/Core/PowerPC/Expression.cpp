/*
 * Holds a condition's register masks behind a pointer to a type private to this source.
 */
#include "Core/PowerPC/Expression.h"

#include "Core/NotBuilt.h"

struct Expression::Data
{
  u32 gpr_mask = 0;
  u32 fpr_mask = 0;
};

Expression::Expression(std::unique_ptr<Data> data) : m_data(std::move(data)) {}
// Defaulted here because `unique_ptr` needs `Data` complete to delete it.
Expression::Expression(Expression&& other) noexcept = default;
Expression& Expression::operator=(Expression&& other) noexcept = default;
Expression::~Expression() = default;

double Expression::Evaluate(Core::System&)
{
  NotBuilt();
}

u32 Expression::GetGprMask() const
{
  return m_data->gpr_mask;
}

u32 Expression::GetFprMask() const
{
  return m_data->fpr_mask;
}
