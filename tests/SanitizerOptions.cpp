// With GCC 12 the sanitizers take the 16 bytes before a loaded library's thread-local block for its
// bounds when the block happens to begin 16 bytes into a page, and the leak check then crashes.
// They need not know those blocks: what the dynamic linker allocates counts as reachable.
static constexpr char OPTIONS[] = "intercept_tls_get_addr=0";

extern "C" __attribute__((visibility("default"))) const char* __asan_default_options()
{
  return OPTIONS;
}

extern "C" __attribute__((visibility("default"))) const char* __tsan_default_options()
{
  return OPTIONS;
}
