/*
 * Defines the two settings with constinit, so they hold their values before any static initialiser
 * runs.
 */
#include "SettingTest.h"

constinit const Config::Setting<std::string> DEFAULT_TEXT{
    {Config::SettingSystem::Main, "Test", "DefaultText"},
    "a default that is too long for a short string"};
constinit const Config::Setting<int> WRITTEN_EARLY{
    {Config::SettingSystem::Main, "Test", "WrittenEarly"}, 0};
