/* Makes an ICU data package the content of a shared library. The build names the package's file and
   the exported symbol, which is the library's name followed by "_dat". */
__asm__(
    ".section .rodata\n"
    ".balign 16\n"
    ".globl " PACKAGE_SYMBOL
    "\n"
    ".type " PACKAGE_SYMBOL ", @object\n" PACKAGE_SYMBOL
    ":\n"
    ".incbin \"" PACKAGE_FILE
    "\"\n"
    ".size " PACKAGE_SYMBOL ", . - " PACKAGE_SYMBOL
    "\n"
    ".previous\n");
