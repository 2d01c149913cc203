// Files and whole folders, copied and removed. What fails is told on descriptor 2,
// and the rest goes on; the result is whether all went well.
//
// The host's folders may hold links, which look like what they lead to. Removing one
// leaves that alone, and a copy goes through each, but never round in a circle. Copies are
// new files. What moves keeps its time, and what changes meanwhile cannot move.
#pragma once

#include "guest/lib/io.h"

bool told(std::string_view why);                            // false, for the caller to return
bool same(const fcall::Dir& one, const fcall::Dir& other);  // two names of one file or folder
bool copy(const std::string& from, const std::string& to, bool folders, bool moves = false);
bool removeall(const std::string& name);

// Calls f for each name but the last, with the name it gets: the last one, or its own
// name within it when that is a folder. Gives the exit status.
int toeach(const Args& args,
           const std::function<bool(const std::string& from, const std::string& to)>& f);
