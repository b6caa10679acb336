#pragma once

#include <span>
#include <string>
#include <vector>

#include "Common/Types.h"

/// Runs single instructions over tables of edge values, inside one guest program that prints what
/// each run leaves behind. The program runs under qemu-ppc as well as on our machine.
namespace Guest::Sweep
{
/// Which operands an instruction gets, and what is recorded.
enum class Kind : u8
{
  Integer,  // r4, r5, an old r3, XER, CR: r3, XER, CR
  Memory,   // r4 as base and r5 as index into a small patch of memory: registers and the patch
  Aligned,  // the same with word-aligned addresses only
  Double,   // f2, f3 in all rounding modes: f1, FPSCR, CR
  Single,   // the same with values that are singles
  Double3,  // three operands: f2, f3, f4
  Single3,
};

struct Case
{
  Kind kind;
  u64 expected;
  std::vector<u32> words;  // mostly one
  std::string text;
};

std::vector<Case> ReadCases(const std::string& path);
void WriteCases(const std::string& path, const std::vector<Case>& cases);

/// A static ELF that runs every case over all its rows and writes the records.
std::vector<u8> BuildProgram(const std::vector<Case>& cases);

/// What a run left behind for one case: a row of words for each row of operands.
struct Records
{
  std::span<const std::vector<u32>> operands;
  std::size_t size;        // words in a record
  std::vector<u32> words;  // with the known differences of the emulated processor taken out
  u64 GetHash() const;
};
/// Splits a program's output; throws std::runtime_error when its length is wrong.
/// With `for_recompiler` also takes out what recompiled code does otherwise; such records have
/// other hashes.
std::vector<Records> ReadOutput(const std::vector<Case>& cases, std::string_view output,
                                bool for_recompiler = false);

/// The first rows in which two runs differ, as text.
std::string DescribeDifference(const Records& ours, const Records& reference);
}  // namespace Guest::Sweep
