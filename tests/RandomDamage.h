#pragma once

#include <random>
#include <string>

/// Cuts the file off, or changes one byte.
inline std::string WithRandomDamage(std::string file, std::mt19937& random)
{
  if (random() % 4 == 0)
    return file.substr(0, random() % file.size());
  file[random() % file.size()] = char(random());
  return file;
}

/// Most changed bytes only upset a JSON parser. A value of another type gets past it.
inline std::string WithRandomJsonDamage(std::string text, std::mt19937& random)
{
  const std::string strangers[] = {"null", "true", "-1e300", "\"\"", "[]", "[[1]]", "{}"};
  if (const std::size_t colon = text.find(':', random() % text.size()); colon != text.npos)
    text.insert(colon + 1, strangers[random() % std::size(strangers)] + ", \"was\":");
  return random() % 3 == 0 ? WithRandomDamage(text, random) : text;
}
