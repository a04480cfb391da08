"""Writes stand-ins for the functions of a shared library: "write_late_library.py LIBRARY OUTPUT". Each loads the library
when it is called for the first time, and goes on there. So a program that rarely needs a library doesn't wait for it, and
for all that this one needs, at each start."""
import pathlib
import subprocess
import sys

STAND_IN = """
.globl {0}
.hidden {0}
.type {0}, @function
{0}:
    jmp *place_of_{0}(%rip)
look_for_{0}:
    lea name_of_{0}(%rip), %r11
    push %r11
    lea place_of_{0}(%rip), %r11
    jmp load
.section .rodata
name_of_{0}: .asciz "{0}"
.data
place_of_{0}: .quad look_for_{0}
.text
"""

# The arguments stay where they are, whatever they are. Beneath them lies the function's name.
LOAD = """
.text
load:
    push %rdi; push %rsi; push %rdx; push %rcx; push %r8; push %r9; push %rax; push %r11
    sub $128, %rsp
    {save}
    lea library(%rip), %rdi
    mov $2, %esi # RTLD_NOW
    call dlopen@PLT
    test %rax, %rax
    jz missing
    mov %rax, %rdi
    mov 192(%rsp), %rsi
    call dlsym@PLT
    test %rax, %rax
    jz missing
    {restore}
    add $128, %rsp
    pop %r11
    mov %rax, (%r11)
    mov %rax, %r11
    pop %rax; pop %r9; pop %r8; pop %rcx; pop %rdx; pop %rsi; pop %rdi
    add $8, %rsp
    jmp *%r11
missing:
    call abort@PLT
.section .rodata
library: .asciz "{library}"
.text
"""


def lines_of(*command):
    return subprocess.run(command, check=True, text=True, stdout=subprocess.PIPE).stdout.splitlines()


library, output = sys.argv[1:]
name = next(line.split()[1] for line in lines_of("objdump", "-p", library) if "SONAME" in line)
functions = {line.split()[-1].split("@")[0] for line in lines_of("nm", "-D", "--defined-only", library) if " T " in line}
registers = range(8)
text = LOAD.format(library=name, save="; ".join(f"movups %xmm{n}, {n * 16}(%rsp)" for n in registers),
                   restore="; ".join(f"movups {n * 16}(%rsp), %xmm{n}" for n in registers))
text += "".join(STAND_IN.format(function) for function in sorted(functions))
text += '.section .note.GNU-stack, "", @progbits\n'
pathlib.Path(output).write_text(text)
