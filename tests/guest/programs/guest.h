// What a guest program may use: it runs without a C library, on the guest and on the host alike,
// and must print the same bytes on both. Doubles are printed as their bits.
#pragma once

typedef unsigned char u8;
typedef unsigned short u16;
typedef unsigned int u32;
typedef unsigned long long u64;
typedef signed int s32;
typedef signed long long s64;

void print(const char* text);
void print_bytes(const void* bytes, u32 size);
void print_decimal(s64 value);
void print_hex(u64 value, int digits);
void print_line(const char* name, u64 value);
void print_double(const char* name, double value);

// A fixed row of pseudo-random words.
u32 next_random(u32* state);
u64 next_random_64(u32* state);
