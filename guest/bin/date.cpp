// date: the time of day.

#include "guest/lib/io.h"

int main() { print(date(uint32_t(nsec() / 1000000000)), '\n'); }
