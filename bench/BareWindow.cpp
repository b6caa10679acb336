// The least that shows a window of the launcher's size: what its first frame is held against.

#include <SDL3/SDL.h>

int main()
{
  SDL_Init(SDL_INIT_VIDEO);
  SDL_Window* const window = SDL_CreateWindow("bare", 1100, 700, 0);
  SDL_Renderer* const renderer = SDL_CreateRenderer(window, nullptr);
  if (!renderer)
    return 1;
  SDL_SetRenderDrawColor(renderer, 18, 20, 28, 255);
  SDL_Event event;
  do
  {
    SDL_RenderClear(renderer);
    SDL_RenderPresent(renderer);
  } while (SDL_WaitEvent(&event) && event.type != SDL_EVENT_QUIT);
}
