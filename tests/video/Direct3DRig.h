#pragma once

#include <initializer_list>
#include <memory>

#include "video/TestWindow.h"

/// Lets this process find the stand-in for Direct3D under these of its names, and no others.
void InstallDirect3D(std::initializer_list<const char*> libraries);
/// Under all of them.
void InstallDirect3D();
void UninstallDirect3D();

/// A record with a size. It shows what was last presented to it.
std::unique_ptr<TestWindow> OpenPlatformWindow(int width, int height);
