// A zip archive as a tree of files.
//
// The archive may come from anywhere: entries whose names are no relative paths,
// or which are neither a file nor a folder, are not in the tree, and a damaged
// file cannot be read.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "pkg/fs9p/tree.h"

namespace fs9p {

base::Result<std::shared_ptr<Tree>> openzip(const std::string& file);           // stays open
base::Result<std::shared_ptr<Tree>> openzip(std::span<const uint8_t> archive);  // must outlive it

}  // namespace fs9p
