// Unpacks three deflate streams, one of each block kind: bit reading and table walks.
#include "guest.h"

static const u8 dynamic_block[] = {
    0xed, 0x8d, 0x31, 0x0a, 0xc3, 0x30, 0x0c, 0x45, 0xf7, 0x9e, 0x42, 0x9e, 0x8c, 0x21, 0x64,
    0xc9, 0xa8, 0xc1, 0x64, 0xf0, 0x01, 0x02, 0x5d, 0x3d, 0x18, 0x57, 0x38, 0x26, 0x45, 0x89,
    0x2d, 0xd3, 0xd2, 0xdb, 0x37, 0xcd, 0xd6, 0x03, 0x74, 0x6a, 0x26, 0xc1, 0xd3, 0xff, 0xff,
    0x8d, 0xc0, 0x39, 0xcd, 0x0d, 0x5a, 0x0d, 0x71, 0x81, 0xcc, 0xb0, 0x51, 0x95, 0x8d, 0x62,
    0xcb, 0x0f, 0xea, 0xe0, 0xfe, 0xf9, 0x09, 0x48, 0xab, 0x14, 0x96, 0xcc, 0x09, 0xb6, 0x20,
    0xad, 0x87, 0xeb, 0x4c, 0x40, 0x9c, 0x32, 0x13, 0xc8, 0x4e, 0x05, 0xa1, 0xed, 0xa4, 0xbd,
    0x2a, 0x09, 0x04, 0x96, 0x27, 0xd5, 0x6e, 0xbf, 0xb7, 0x83, 0x7e, 0x4d, 0x1c, 0x7d, 0x08,
    0x29, 0x64, 0xee, 0x61, 0x3c, 0xd5, 0xa7, 0xfa, 0xf7, 0x6a, 0x65, 0x6c, 0x44, 0xb5, 0x16,
    0xed, 0xca, 0x64, 0xd1, 0x79, 0xe3, 0x1d, 0xda, 0xa9, 0x38, 0x5d, 0x56, 0x85, 0xd1, 0x1a,
    0xa5, 0xd1, 0x0f, 0x25, 0xc6, 0x32, 0x78, 0xd4, 0x7f, 0x1e, 0xbe, 0xbc, 0x01};
static const u8 fixed_block[] = {0x4b, 0xcb, 0xac, 0x48, 0x4d, 0x51, 0x48, 0xce, 0x4f, 0x49,
                                 0x2d, 0xd6, 0x51, 0x48, 0xc3, 0xc1, 0xe1, 0x02, 0x00};
static const u8 stored_block[] = {0x01, 0x10, 0x00, 0xef, 0xff, 0x73, 0x74, 0x6f, 0x72, 0x65, 0x64,
                                  0x20, 0x61, 0x73, 0x20, 0x69, 0x74, 0x20, 0x69, 0x73, 0x0a};

// Where the reader stands, shared by bits and its callers; inflate sets it anew for each stream.
static const u8* input;
static u32 bit_buffer, bit_count;

// Takes the lowest bits first: from a byte 0x05, bits(1) gives 1 and then bits(2) gives 2. It
// fetches a byte only when it needs one, so fewer than 8 bits are left over, and a count of 0
// reads nothing.
static u32 bits(u32 count)
{
  for (; bit_count < count; bit_count += 8)
    bit_buffer |= (u32)*input++ << bit_count;
  const u32 value = bit_buffer & ((1u << count) - 1);
  bit_buffer >>= count;
  bit_count -= count;
  return value;
}

typedef struct
{
  // How many codes there are of each length; symbol lists their symbols by length, then by value.
  u16 count[16];
  u16 symbol[288];
} Code;

// Lengths 2, 1, 0, 2 give one code of length 1 and two of length 2, and the symbols 1, 0, 3. A
// length of 0 means that the symbol has no code.
static void build(Code* code, const u8* lengths, int size)
{
  u16 offset[16];
  for (int i = 0; i < 16; ++i)
    code->count[i] = 0;
  for (int i = 0; i < size; ++i)
    ++code->count[lengths[i]];
  offset[1] = 0;
  for (int i = 1; i < 15; ++i)
    offset[i + 1] = (u16)(offset[i] + code->count[i]);
  for (int i = 0; i < size; ++i)
  {
    if (lengths[i])
      code->symbol[offset[lengths[i]]++] = (u16)i;
  }
  code->count[0] = 0;
}

// Reads a code bit by bit, highest bit first. first is the lowest code of the current length and
// index the place of its symbol. With the lengths 2, 1, 0, 2, the bit 0 gives symbol 1, while the
// bits 1, 1 reach value 3 with first 2 and index 1, so symbol[2], which is 3. Returns -1 when 15
// bits match no code.
static int decode(const Code* code)
{
  int value = 0, first = 0, index = 0;
  for (int length = 1; length < 16; ++length)
  {
    value |= (int)bits(1);
    const int count = code->count[length];
    if (value - count < first)
      return code->symbol[index + (value - first)];
    index += count;
    first = (first + count) << 1;
    value <<= 1;
  }
  return -1;
}

static void read_codes(Code* literals, Code* distances)
{
  static const u8 order[19] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
  // Lengths that the stream leaves out must be 0, as build looks at all 19.
  u8 lengths[320] = {0};
  const int literal_count = (int)bits(5) + 257, distance_count = (int)bits(5) + 1;
  const int order_count = (int)bits(4) + 4;
  for (int i = 0; i < order_count; ++i)
    lengths[order[i]] = (u8)bits(3);
  Code code_lengths;
  // The table keeps nothing of lengths, so the loop below can fill the same array again.
  build(&code_lengths, lengths, 19);
  // Both alphabets form one run of lengths, and a repeat may cross from the first into the second.
  for (int at = 0; at < literal_count + distance_count;)
  {
    const int symbol = decode(&code_lengths);
    if (symbol < 16)
    {
      lengths[at++] = (u8)symbol;
      continue;
    }
    const u8 repeated = symbol == 16 ? lengths[at - 1] : 0;
    int times = symbol == 16   ? 3 + (int)bits(2)
                : symbol == 17 ? 3 + (int)bits(3)
                               : 11 + (int)bits(7);
    while (times--)
      lengths[at++] = repeated;
  }
  build(literals, lengths, literal_count);
  build(distances, lengths + literal_count, distance_count);
}

static void fixed_codes(Code* literals, Code* distances)
{
  u8 lengths[288];
  for (int i = 0; i < 288; ++i)
    lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : 8;
  build(literals, lengths, 288);
  for (int i = 0; i < 30; ++i)
    lengths[i] = 5;
  build(distances, lengths, 30);
}

// out must have room for the whole result, because copies also read from what was written there
// before.
static u32 inflate(const u8* packed, u8* out)
{
  u32 size = 0, last;
  input = packed;
  bit_buffer = bit_count = 0;
  do
  {
    last = bits(1);
    const u32 kind = bits(2);
    if (kind == 0)
    {
      // Stored bytes start at a byte boundary. The bits left over belong to a byte that input has
      // already passed, so they are dropped.
      bit_buffer = bit_count = 0;
      u32 length = input[0] | (u32)input[1] << 8;
      // Skips the length and its complement, two bytes each.
      for (input += 4; length--;)
        out[size++] = *input++;
      // In a do loop this goes on to the test of last, so a final stored block ends the stream.
      continue;
    }
    Code literals, distances;
    if (kind == 1)
      fixed_codes(&literals, &distances);
    else
      read_codes(&literals, &distances);
    for (int symbol; (symbol = decode(&literals)) != 256;)
    {
      if (symbol < 256)
      {
        out[size++] = (u8)symbol;
        continue;
      }
      symbol -= 257;
      u32 length = (u32)symbol + 3;
      if (symbol == 28)
        length = 258;
      else if (symbol >= 8)
      {
        const u32 extra = (u32)(symbol - 4) >> 2;
        // Four symbols share each number of extra bits. Symbol 270 arrives as 13: 2 extra bits and
        // 3 + (5 << 2) = 23, so lengths 23 to 26.
        length = 3 + ((4 + ((u32)symbol & 3)) << extra) + bits(extra);
      }
      const u32 code = (u32)decode(&distances);
      u32 distance = code + 1;
      if (code >= 4)
      {
        const u32 extra = (code - 2) >> 1;
        // Here two codes share each number: code 6 has 2 extra bits and covers distances 9 to 12.
        distance = 1 + ((2 + (code & 1)) << extra) + bits(extra);
      }
      // Must go byte by byte from the front, as the source may overlap what is being written:
      // distance 1 repeats the last byte.
      for (; length--; ++size)
        out[size] = out[size - distance];
    }
  } while (!last);
  return size;
}

int main(void)
{
  static const u8* const streams[] = {dynamic_block, fixed_block, stored_block};
  static u8 out[2000];
  for (int i = 0; i < 3; ++i)
    print_bytes(out, inflate(streams[i], out));
  return 0;
}
