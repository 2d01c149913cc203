// date: the time of day.

#include "guest/lib/io.h"

int main() { print(date(nsec() / 1000000000), '\n'); }
