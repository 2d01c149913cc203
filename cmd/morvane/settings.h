// The settings file: what each user has saved of the screen, as JSON.
#pragma once

#include <functional>
#include <string>

#include "pkg/screen/screen.h"

// The screen's options for a user. They save to the file at `path` and reset it; with
// an empty path there is nowhere to save. A file that cannot be read is told to
// `warn`, and never overwritten.
screen::Options screenoptions(const std::string& path, const std::string& user,
                              const std::function<void(const base::Err&)>& warn);
