#pragma once

namespace Common
{
/// Names the calling thread for debuggers and the system, which keeps the first 15 bytes.
void NameCurrentThread(const char* name);

/// Every thread body of ours starts with this: a thread inherits its creator's floating-point mode,
/// which may be the guest's.
void StartThreadBody(const char* name);
}  // namespace Common
