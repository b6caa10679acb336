// SHA-256 over growing messages: shifts, rotates and sums. Also the time measure for integer code.
#include "guest.h"

static const u32 K[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

// Needs n from 1 to 31: with 0 the left shift would be by 32, which is undefined for a 32-bit
// value.
static u32 rotate(u32 x, int n)
{
  return x >> n | x << (32 - n);
}

static void hash_block(u32 state[8], const u8* block)
{
  u32 w[64], s[8];
  // Words are read with the first byte highest, whatever the machine's byte order: "abc" and its
  // 0x80 end mark become 0x61626380.
  for (int i = 0; i < 16; ++i, block += 4)
    w[i] = (u32)block[0] << 24 | (u32)block[1] << 16 | (u32)block[2] << 8 | block[3];
  for (int i = 16; i < 64; ++i)
  {
    const u32 a = w[i - 15], b = w[i - 2];
    // The last term of each group is a plain shift, not a rotate, and binds tighter than the XOR.
    w[i] = w[i - 16] + (rotate(a, 7) ^ rotate(a, 18) ^ a >> 3) + w[i - 7] +
           (rotate(b, 17) ^ rotate(b, 19) ^ b >> 10);
  }
  for (int i = 0; i < 8; ++i)
    s[i] = state[i];
  for (int i = 0; i < 64; ++i)
  {
    const u32 t1 = s[7] + (rotate(s[4], 6) ^ rotate(s[4], 11) ^ rotate(s[4], 25)) +
                   ((s[4] & s[5]) ^ (~s[4] & s[6])) + K[i] + w[i];
    const u32 t2 = (rotate(s[0], 2) ^ rotate(s[0], 13) ^ rotate(s[0], 22)) +
                   ((s[0] & s[1]) ^ (s[0] & s[2]) ^ (s[1] & s[2]));
    // Runs from the top down so that each slot takes its neighbour's old value. Both sums are
    // computed before this, as they need the unshifted slots.
    for (int j = 7; j > 0; --j)
      s[j] = s[j - 1];
    // After the shift this slot holds the old s[3].
    s[4] += t1;
    s[0] = t1 + t2;
  }
  // Adds the block's result to the state it started from, which chains the blocks of a message.
  for (int i = 0; i < 8; ++i)
    state[i] += s[i];
}

static void hash(const u8* message, u32 size, u32 state[8])
{
  static const u32 start[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                               0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
  for (int i = 0; i < 8; ++i)
    state[i] = start[i];
  u32 at = 0;
  // Whole blocks are hashed in place. What remains is 0 to 63 bytes and goes through the padded
  // copy.
  for (; at + 64 <= size; at += 64)
    hash_block(state, message + at);
  u8 last[128] = {0};
  const u32 rest = size - at;
  for (u32 i = 0; i < rest; ++i)
    last[i] = message[at + i];
  last[rest] = 0x80;
  // The mark and an eight-byte length must fit behind the rest: 55 + 1 + 8 fills one block
  // exactly, so 56 bytes already need two.
  const u32 padded = rest < 56 ? 64 : 128;
  // Writes the length in bits, lowest byte last: 3 bytes put 24 into last[63]. The upper four
  // length bytes stay zero, so size * 8 must fit in 32 bits.
  for (int i = 0; i < 4; ++i)
    last[padded - 1 - i] = (u8)(size * 8 >> i * 8);
  for (u32 i = 0; i < padded; i += 64)
    hash_block(state, last + i);
}

#ifndef ROUNDS
#define ROUNDS 4
#endif

int main(void)
{
  static u8 message[20000];
  u32 seed = 1;
  for (u32 i = 0; i < sizeof(message); ++i)
    message[i] = (u8)next_random(&seed);
  for (u32 round = 0; round < ROUNDS; ++round)
  {
    // Multiplies before taking the remainder: round 1 hashes 1055 bytes, and no round gets beyond
    // 19999, inside the array.
    const u32 size = round == 0 ? 3 : 55 + round * 1000 % (u32)(sizeof(message) - 55);
    u32 digest[8];
    hash(round == 0 ? (const u8*)"abc" : message, size, digest);
    if (round < 4 || round + 1 == ROUNDS)
    {
      for (int i = 0; i < 8; ++i)
        print_hex(digest[i], 8);
      print("\n");
    }
    // Changes one of the first 97 bytes, so later digests depend on earlier ones.
    message[round % 97] ^= (u8)digest[0];
  }
  return 0;
}
