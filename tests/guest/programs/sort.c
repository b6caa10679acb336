// Quicksort through function pointers, over records that are copied by load and store multiple.
#include "guest.h"

#ifndef ROUNDS
#define ROUNDS 1
#endif

typedef struct
{
  u32 key;
  u16 half;
  u8 byte;
  signed char small;
  u32 payload[6];
} Record;

typedef int (*Compare)(const Record*, const Record*);

// Compares instead of subtracting, since the difference of two u32 keys may not fit an int.
static int by_key(const Record* a, const Record* b)
{
  return a->key < b->key ? -1 : a->key > b->key;
}

// Larger halves come first. Both are widened to int, so the difference can't overflow, and equal
// halves fall back to the key.
static int by_half_down(const Record* a, const Record* b)
{
  return a->half != b->half ? (int)b->half - (int)a->half : by_key(a, b);
}

static int by_small(const Record* a, const Record* b)
{
  return a->small != b->small ? a->small - b->small : by_key(a, b);
}

// Recurses into the left part only and loops on the right one.
static void sort(Record* records, int count, Compare compare)
{
  while (count > 1)
  {
    // A copy, because the swaps below may move the pivot's record.
    const Record pivot = records[count / 2];
    int low = 0, high = count - 1;
    while (low <= high)
    {
      // Needs no bounds check: the pivot's own record stops both scans at first, and after a swap
      // the exchanged records do.
      while (compare(&records[low], &pivot) < 0)
        ++low;
      while (compare(&records[high], &pivot) > 0)
        --high;
      if (low > high)
        break;
      const Record other = records[low];
      records[low++] = records[high];
      records[high--] = other;
    }
    // Here records up to high are not above the pivot and those from low on are not below it. A
    // single record left between them is already in place.
    sort(records, high + 1, compare);
    records += low;
    count -= low;
  }
}

int main(void)
{
  static Record records[700];
  static const Compare orders[] = {by_key, by_half_down, by_small};
  u32 seed = 5;
  for (int i = 0; i < 700; ++i)
  {
    const u32 value = next_random(&seed);
    records[i] = (Record){value,
                          (u16)(value >> 7 & 63),
                          (u8)value,
                          (signed char)(value >> 20),
                          {value, value + 1, value * 3, ~value, (u32)i, value >> 3}};
  }
  for (u32 pass = 0; pass < 3 * ROUNDS; ++pass)
  {
    const u32 order = pass % 3;
    sort(records, 700, orders[order]);
    u32 sum = 0;
    for (int i = 0; i < 700; ++i)
    {
      if (i && orders[order](&records[i - 1], &records[i]) > 0)
        print("out of order\n");
      // Multiplying by 31 makes the sum depend on the order of the records, not just on their
      // contents.
      sum = sum * 31 + records[i].payload[i % 6] + records[i].byte + (u32)records[i].small;
    }
    print_line("order", sum);
  }
  return 0;
}
