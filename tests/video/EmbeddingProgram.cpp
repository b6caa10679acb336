// A program with a window, a Vulkan device and a memory allocator of its own, in which the core
// shows a guest's frames. It needs the name of a backend, and ends when it reads a line.

#include <chrono>
#include <cstdio>
#include <future>

#include <SDL3/SDL.h>
#include <imgui.h>
#include <vulkan/vulkan.h>
#include <backends/imgui_impl_sdl3.cpp>
#include <backends/imgui_impl_sdlrenderer3.cpp>

#define VMA_IMPLEMENTATION
#include <vk_mem_alloc.h>

#include "Core/Machine.h"
#include "Core/System.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/Feed/OutputFrame.h"

namespace
{
// Each object is made from the one before it: instance, device, allocator. The destructor
// therefore goes the other way round.
struct OwnVulkan
{
  OwnVulkan()
  {
    const VkApplicationInfo application{.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                        .apiVersion = VK_API_VERSION_1_1};
    const VkInstanceCreateInfo instance_info{.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                                             .pApplicationInfo = &application};
    vkCreateInstance(&instance_info, nullptr, &instance);
    VkPhysicalDevice gpu;
    // On entry this is the room for results, so at most one GPU, the first, is returned.
    u32 count = 1;
    vkEnumeratePhysicalDevices(instance, &count, &gpu);

    const float priority = 1;
    // The queue family isn't named and so is 0. Nothing is ever submitted to this queue; it's
    // there for the creation of the device.
    const VkDeviceQueueCreateInfo queue_info{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                             .queueCount = 1,
                                             .pQueuePriorities = &priority};
    const VkDeviceCreateInfo device_info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                         .queueCreateInfoCount = 1,
                                         .pQueueCreateInfos = &queue_info};
    vkCreateDevice(gpu, &device_info, nullptr, &device);
    // The allocator is told the same version that the instance was created for, as it must not use
    // more than that.
    const VmaAllocatorCreateInfo allocator_info{.physicalDevice = gpu,
                                                .device = device,
                                                .instance = instance,
                                                .vulkanApiVersion = VK_API_VERSION_1_1};
    vmaCreateAllocator(&allocator_info, &allocator);
  }
  ~OwnVulkan()
  {
    vmaDestroyAllocator(allocator);
    vkDestroyDevice(device, nullptr);
    vkDestroyInstance(instance, nullptr);
  }

  /// By way of the GPU's memory.
  int Copy(int value) const
  {
    // A buffer needs some usage to be valid, though no transfer takes place.
    const VkBufferCreateInfo info{.sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
                                  .size = sizeof(value),
                                  .usage = VK_BUFFER_USAGE_TRANSFER_SRC_BIT};
    // Random access from the host lets the CPU both write the value and read it back.
    const VmaAllocationCreateInfo memory{
        .flags = VMA_ALLOCATION_CREATE_HOST_ACCESS_RANDOM_BIT,
        .usage = VMA_MEMORY_USAGE_AUTO,
    };
    VkBuffer buffer;
    VmaAllocation allocation;
    vmaCreateBuffer(allocator, &info, &memory, &buffer, &allocation, nullptr);
    vmaCopyMemoryToAllocation(allocator, &value, allocation, 0, sizeof(value));
    // Starts at 0, so that a value which never arrived can be told from the one written, unless
    // that is 0 as well.
    int copy = 0;
    vmaCopyAllocationToMemory(allocator, allocation, 0, &copy, sizeof(copy));
    vmaDestroyBuffer(allocator, buffer, allocation);
    return copy;
  }

  VkInstance instance;
  VkDevice device;
  VmaAllocator allocator;
};

// SDL gives the X11 window as a number and the display as a pointer. The description takes both as
// pointers, hence the cast.
WindowSystemInfo Describe(SDL_Window* window)
{
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  return {.type = WindowSystemType::X11,
          .display_connection =
              SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr),
          .render_surface = reinterpret_cast<void*>(
              SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0))};
}
}  // namespace

// Its own window, ImGui and Vulkan are running before the core starts, so the core has to get
// along with what is already in the process. The name of the backend is the first argument.
int main(int, char** arguments)
{
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");  // or OpenGL carries its pixels
  SDL_Init(SDL_INIT_VIDEO);
  SDL_Window* const window = SDL_CreateWindow("Its own", 320, 480, SDL_WINDOW_BORDERLESS);
  SDL_Window* const guest_window = SDL_CreateWindow("Guest", 320, 480, SDL_WINDOW_BORDERLESS);
  // Both windows are 320 wide, so placing the second at x = 320 puts them side by side and neither
  // covers the other.
  SDL_SetWindowPosition(window, 0, 0);
  SDL_SetWindowPosition(guest_window, 320, 0);
  SDL_Renderer* const renderer = SDL_CreateRenderer(window, "software");
  ImGui::CreateContext();
  // Without a file, no layout of an earlier run is loaded and none is written.
  ImGui::GetIO().IniFilename = nullptr;
  ImGui_ImplSDL3_InitForSDLRenderer(window, renderer);
  ImGui_ImplSDLRenderer3_Init(renderer);
  const OwnVulkan vulkan;

  Core::System& system = Core::System::GetInstance();
  // The video is started only if the machine did; a failure of either ends the program with 1.
  if (!Core::StartMachine(system) || !StartVideo(arguments[1], Describe(guest_window)))
    return 1;

  // Reading blocks, so it has a thread of its own while frames go on. The end of the input
  // finishes it too.
  const auto end = std::async(std::launch::async, std::getchar);
  // The wait of 10 ms is also the pause between two frames.
  while (end.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout)
  {
    for (SDL_Event event; SDL_PollEvent(&event);)
      ImGui_ImplSDL3_ProcessEvent(&event);
    // Both backends prepare their part before ImGui begins the frame, as it uses the size and
    // input they provide.
    ImGui_ImplSDLRenderer3_NewFrame();
    ImGui_ImplSDL3_NewFrame();
    ImGui::NewFrame();
    ImGui::SetNextWindowPos({0, 0});
    ImGui::SetNextWindowSize({320, 480});
    ImGui::Begin("Its own");
    // Called while the program's own ImGui window is open, between Begin and End.
    OutputFrame(0x1000, 64, 128, 48);
    // The red of this square passes through the program's own Vulkan memory in each frame. It's
    // 200 if the allocator still works beside the core, which makes the colour (200, 100, 50).
    ImGui::GetWindowDrawList()->AddRectFilled({100, 200}, {200, 300},
                                              IM_COL32(vulkan.Copy(200), 100, 50, 255));
    ImGui::End();
    ImGui::Render();
    ImGui_ImplSDLRenderer3_RenderDrawData(ImGui::GetDrawData(), renderer);
    SDL_RenderPresent(renderer);
  }

  // Stops the core before the program's own parts: first the video, then the machine it was
  // started on. The ImGui backends go before their context, and SDL last of these. `vulkan`
  // outlives them all, as it's destroyed when main returns.
  StopVideo();
  Core::StopMachine(system);
  ImGui_ImplSDLRenderer3_Shutdown();
  ImGui_ImplSDL3_Shutdown();
  ImGui::DestroyContext();
  SDL_Quit();
}
