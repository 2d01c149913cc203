/* An executable file as it is in memory: a big-endian header of eight words, the
   text behind it, and the data at the next page. In the file no gap is left. */
ENTRY(_start)
SECTIONS {
  .head 0x1000 : {
    LONG(0x47060000)  /* the magic number 0x647, big-endian */
    BYTE(TEXT >> 24) BYTE(TEXT >> 16) BYTE(TEXT >> 8) BYTE(TEXT)
    BYTE(DATA >> 24) BYTE(DATA >> 16) BYTE(DATA >> 8) BYTE(DATA)
    BYTE(BSS >> 24) BYTE(BSS >> 16) BYTE(BSS >> 8) BYTE(BSS)
    LONG(0)
    BYTE(_start >> 24) BYTE(_start >> 16) BYTE(_start >> 8) BYTE(_start)
    LONG(0) LONG(0)
  }
  .text 0x1020 : {
    *(.text .text.* .rodata .rodata.*)
    . = ALIGN(4);
    _init = .;
    KEEP(*(SORT_BY_INIT_PRIORITY(.init_array.*) .init_array))
    _initend = .;
    . = ALIGN(8);
    _etext = .;
  }
  .data ALIGN(0x1000) : AT(_etext) { _data = .; *(.data .data.*) . = ALIGN(8); _edata = .; }
  .bss _edata (NOLOAD) : { *(.bss .bss.* COMMON) . = ALIGN(8); _end = .; }
  TEXT = _etext - 0x1020;
  DATA = _edata - _data;
  BSS = _end - _edata;
  /DISCARD/ : { *(.ARM.exidx* .ARM.extab* .comment .note*) }
}
