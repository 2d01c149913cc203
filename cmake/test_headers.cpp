#include "cmake/test_headers.h"
