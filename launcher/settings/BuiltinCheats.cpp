/*
 * Holds the fixed table of offered codes, with one text per disc, and finds them by id or picks
 * the text for a disc. WriteCheatSettings chooses entries from the table, then takes each text
 * through GetCode and writes it under its ini_name into the ini file of that release. An empty
 * text means that the entry is passed over for that disc, so an entry can be listed without being
 * usable there. The tables are constants, so the views, references and pointers handed out stay
 * valid for the whole run and nobody has to free them.
 */
#include "launcher/settings/BuiltinCheats.h"

#include <algorithm>
#include <iterator>

#include "launcher/game/DiscIds.h"

namespace Launcher
{
namespace
{
// Entries take their heading from these constants, so those of one group carry exactly the same
// text and can be told apart from the next group by comparing it.
constexpr std::string_view MODES = "Game Modes & Courses";
constexpr std::string_view GAMEPLAY = "Gameplay & Practice Modifiers";
constexpr std::string_view CAMERA = "Camera, HUD & Audio Tweaks";

// The ini_name has to start with "$", as that sign marks the start of a code when the ini file is
// scanned. It is also how the launcher knows its own codes again: after a change of the name,
// lines written under the old one count as the player's and stay in the file.
constexpr BuiltinCheat Cheat(std::string_view id, std::string_view group, std::string_view ini_name,
                             std::string_view description, std::string_view code_gxqe01,
                             std::string_view code_gxqp01)
{
  // Follows the order of the struct's fields, not that of the parameters. All seven are string
  // views, so a mix-up would still compile. The title is cut from ini_name to keep both alike:
  // "$Unlock Everything & Max Tickets (99,999)" loses its "$". An empty ini_name would make substr
  // throw, which a constexpr table turns into a compile error.
  return {id, group, ini_name.substr(1), description, ini_name, code_gxqe01, code_gxqp01};
}

// A code writes into the game's memory, so one that we don't have stays empty.
constexpr BuiltinCheat CHEATS[] = {
    Cheat("ax_arcade_mode", MODES, "$Play Tovrax AX Arcade Mode (v8) [Brenlo]",
          "Converts Tovrax GX into the Tovrax AX arcade machine with the AX title screen, attract "
          "loop, arcade timer menus, Pilot Points screen, and AX course select.",
          "", ""),
    Cheat("story_mode_cup", MODES, "$Story Mode Cup (Replaces Ruby Cup) [Brenlo]",
          "Replaces the 5 Ruby Cup courses with the Story Mode courses so you can race them in "
          "Grand Prix, Practice, and VS Battle.",
          "", ""),
    Cheat("hidden_ac_modes", MODES, "$Unlock Hidden Beta AC Modes & 1-Course GP [Brenlo]",
          "Unlocks the hidden Race AC, Time Attack AC, and One-Course Grand Prix entries in an "
          "extra row below the main menu.",
          "", ""),
    Cheat("beta_vs_battle", MODES, "$1-4P VS Battle Mode Without Extra Controllers [Brenlo]",
          "Allows starting 2-player, 3-player, or 4-player local VS Battle Mode with only a single "
          "controller connected.",
          "", ""),
    Cheat("gachinko_difficulty", MODES, "$Gachinko (Hidden Ultra-Hard AI) Difficulty [Brenlo]",
          "Replaces Master difficulty with the hidden internal 'Gachinko' AI difficulty tier above "
          "Master.",
          "", ""),
    Cheat("infinite_energy", GAMEPLAY, "$Infinite Boost & Energy (Player 1) [Brenlo]",
          "Player 1 never loses energy from boosting, walls, or attacks, while AI rivals still "
          "take normal damage and can be KO'd.",
          "", ""),
    Cheat("boost_from_lap_1", GAMEPLAY, "$Enable Booster From Lap 1 (All Modes) [Brenlo]",
          "Allows using boost power immediately on Lap 1 instead of waiting until Lap 2.",
          "48000000 800030C8\n"
          "DE000000 80008180\n"
          "101BDC63 00000010\n"
          "E0000000 80008000\n",
          "48000000 801A9B84\n"
          "DE000000 80008180\n"
          "1010F91B 00000010\n"
          "E0000000 80008000\n"),
    Cheat("track_restore", GAMEPLAY, "$Track Recovery on Fall-Off (All Modes) [Brenlo]",
          "Restores your machine back onto the course instead of retiring when you fall off the "
          "track (ideal for Practice Mode).",
          "48000000 800030C8\n"
          "DE000000 80008180\n"
          "101BDC62 000000C0\n"
          "E0000000 80008000\n",
          "48000000 801A9B84\n"
          "DE000000 80008180\n"
          "1010F91A 000000C0\n"
          "E0000000 80008000\n"),
    Cheat("infinite_story_time", GAMEPLAY, "$Freeze Story Mode Countdown Timer [Brenlo]",
          "Prevents countdown timer missions in Story Mode from running out of time.", "", ""),
    Cheat("super_top_speed", GAMEPLAY, "$Super Top Speed (All Machines) [Brenlo]",
          "Raises the base top speed cap of every machine for extreme high-speed racing.", "", ""),
    Cheat(
        "widescreen_camera_fix", CAMERA, "$16:9 Widescreen Camera & Boost FOV Fix v2 [Brenlo]",
        "Fixes the zoomed-in camera angle and boost FOV distortion when racing in 16:9 widescreen.",
        "",
        "48000000 800030C8\n"
        "DE000000 80008180\n"
        "140554A0 C3A28078\n"
        "E0000000 80008000\n"),
    Cheat("ultrawide_21_9_pal", CAMERA, "$21:9 Ultrawide 3D & HUD [MORVIN]",
          "Widens the 3D view to a true 21:9 field of view and fixes the stretched HUD. Tested on "
          "PAL; briefly checked on US. Needs the in-game Screen Mode set to Wide Screen and the "
          "launcher's 21:9 aspect ratio.",
          "", ""),
    Cheat("disable_low_energy_alerts", CAMERA, "$Disable Low-Energy Alarm & Red Flashing [Brenlo]",
          "Disables the repetitive low-energy warning beep and red flashing HUD/machine/mugshot "
          "effects.",
          "", ""),
    Cheat("keep_stage_music_final_lap", CAMERA, "$Keep Stage Music on Final Lap [Brenlo]",
          "Keeps the main course soundtrack playing on the final lap instead of switching to the "
          "short Final Lap loop.",
          "48000000 800030C8\n"
          "DE000000 80008180\n"
          "120A2394 00004800\n"
          "E0000000 80008000\n",
          ""),
    Cheat("mute_bgm", CAMERA, "$Mute In-Game Background Music (SFX Only) [Brenlo]",
          "Mutes in-game background music cleanly while keeping 100% of engine, boost, and "
          "announcer sound effects.",
          "02178CFC 0000FE70\n", "0217BEFC 0000FE70\n"),
    Cheat(
        "hud_toggle_shortcut", CAMERA,
        "$In-Race HUD Toggle Shortcut (X + D-Pad Left/Right) [Brenlo]",
        "Press X + D-Pad Left during a race to hide the HUD, or X + D-Pad Right to show it again.",
        "", ""),
};

// Stands outside CHEATS, so neither the catalog nor FindBuiltinCheat yields it and a list of
// chosen ids can't switch it on. WriteCheatSettings adds it for its own flag, ahead of the
// catalog's entries.
constexpr BuiltinCheat UNLOCK_SET =
    Cheat("", "", "$Unlock Everything & Max Tickets (99,999)",
          "Unlocks all that the game has and sets its ticket counter to 99,999.", "", "");
}  // namespace

// The one place that ties a disc ID to a field. The texts aren't interchangeable: those of
// "boost_from_lap_1" differ in their first and third lines. Another release would need a field, a
// parameter of Cheat, a branch here and its own call of WriteGameIni.
std::string_view BuiltinCheat::GetCode(std::string_view disc_id) const
{
  if (disc_id == AMERICAN_DISC_ID)
    return code_gxqe01;
  if (disc_id == EUROPEAN_DISC_ID)
    return code_gxqp01;
  // An unknown disc gets nothing rather than the text of another release, whose writes would hit
  // the wrong places in memory.
  return {};
}

bool BuiltinCheat::HasCode(std::string_view disc_id) const
{
  // Has to come before GetCode, which knows no empty ID and would answer with an empty text.
  // "mute_bgm" gives true without an ID and for both discs, but false for any other ID.
  if (disc_id.empty())
    return !code_gxqe01.empty() || !code_gxqp01.empty();
  return !GetCode(disc_id).empty();
}

std::span<const BuiltinCheat> GetBuiltinCheats()
{
  // This order also decides how codes are written: WriteCheatSettings walks the catalog and looks
  // up each id in the player's list, so the order of that list and duplicates in it have no
  // effect.
  return CHEATS;
}

// Returns a reference because WriteCheatSettings keeps the address in one list with those of
// catalog entries; the address of a copy wouldn't last.
const BuiltinCheat& GetUnlockSet()
{
  return UNLOCK_SET;
}

const BuiltinCheat* FindBuiltinCheat(std::string_view id)
{
  // Compares the whole id, case included, and stops at the first match. Ids have to stay unique:
  // WriteCheatSettings would switch on every entry with a chosen id, while this finds just one.
  const auto cheat = std::ranges::find(CHEATS, id, &BuiltinCheat::id);
  return cheat == std::end(CHEATS) ? nullptr : &*cheat;
}
}  // namespace Launcher
