#include "Core/PowerPC/Expression.h"

#include "Core/NotBuilt.h"

struct Expression::Data
{
};

Expression::Expression(std::unique_ptr<Data> data) : m_data(std::move(data)) {}
Expression::Expression(Expression&& other) noexcept = default;
Expression& Expression::operator=(Expression&& other) noexcept = default;
Expression::~Expression() = default;

double Expression::Evaluate(Core::System&)
{
  NotBuilt();
}
