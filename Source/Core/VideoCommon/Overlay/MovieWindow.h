#pragma once

namespace Movie
{
class MovieManager;
}

/// How far a recording or a replay has come, in the open frame of the on-screen UI.
void DrawMovieWindow(Movie::MovieManager& movie, float scale);
