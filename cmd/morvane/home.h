// Where Morvane keeps things on the host: the root it starts from, the user's home,
// settings, and a folder for the length of one run.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/fd.h"
#include "pkg/fs9p/tree.h"

// The folder with the homes and the settings, which may not exist yet.
base::Result<std::string> datadir();

// The tree of a root named "-", the built-in one, or of a zip archive; null for any
// other name, which is a host folder.
base::Result<std::shared_ptr<fs9p::Tree>> openroot(const std::string& name);

// Makes the user's home inside the usr folder, with what the root has for new users,
// unless there is one. A home appears whole or not at all.
base::Err makehome(fs9p::Tree& root, const std::string& usr, const std::string& user);

// Makes the folder when it is missing. Until the result ends, another Morvane that asks for
// the same folder waits here.
base::Result<base::Fd> lockfolder(const std::string& folder);

// A whole file; empty when there is none.
base::Result<std::string> readfile(const std::string& name);
// Puts a file with these contents in the place of an old one, at once, in a folder
// that is made when it is missing.
base::Err replacefile(const std::string& name, std::string_view contents);

// A new folder, removed by removetemp() or at the latest by the application's end.
base::Result<std::string> maketemp();
void removetemp();  // from any task; nothing happens when there is none
