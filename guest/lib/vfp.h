// Keeps the registers d8 to d15 out of the compiler's hands: it would save them
// with instructions that the guest's processor lacks. Included before all else.
register double f8 __asm__("d8"), f9 __asm__("d9"), f10 __asm__("d10"), f11 __asm__("d11"),
    f12 __asm__("d12"), f13 __asm__("d13"), f14 __asm__("d14"), f15 __asm__("d15");
