/*
 * Gives tests a second opinion on machine code: the bytes go to a temporary file, objdump reads it
 * as raw code, and each instruction of the listing is filed under its offset.
 */
#pragma once

#include <map>
#include <span>
#include <sstream>
#include <string>

#include "Common/Types.h"
#include "TemporaryFolder.h"
#include "guest/CommandOutput.h"

/// What `objdump` makes of x86 code in Intel syntax, by offset. Blanks stand single.
inline std::map<std::size_t, std::string> HostObjdump(std::span<const u8> code, int mode_bits = 64)
{
  const TemporaryFolder folder;
  const std::string file =
      folder.Write("code", {reinterpret_cast<const char*>(code.data()), code.size()});
  const char* const machine = mode_bits == 64 ? "i386:x86-64" : mode_bits == 32 ? "i386" : "i8086";
  // `-D` disassembles data too, which a raw file is, and `-z` keeps runs of zero bytes that
  // objdump would otherwise shorten to dots.
  std::istringstream listing(
      ReadCommandOutput("objdump -D -z -b binary --no-show-raw-insn -M intel,intel64 -m " +
                        std::string(machine) + " '" + file + "'"));

  std::map<std::size_t, std::string> instructions;
  for (std::string line; std::getline(listing, line);)
  {
    // An instruction reads `  1f:`, a tab and its text; headings have no tab after a colon and
    // drop out.
    const std::size_t colon = line.find(":\t");
    if (colon == std::string::npos)
      continue;
    std::string text;
    for (const char c : std::string_view(line).substr(colon + 2))
    {
      if (c != ' ' || !text.ends_with(' '))
        text += c;
    }
    if (text.ends_with(' '))
      text.pop_back();
    // `stoul` skips the blanks in front and stops at the colon. The offsets rise, so the end is
    // the right hint.
    instructions.emplace_hint(instructions.end(), std::stoul(line, nullptr, 16), std::move(text));
  }
  return instructions;
}
