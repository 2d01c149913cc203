#!/usr/bin/env python3
"""check.py program.elf: fails and lists the instructions that the guest's processor lacks."""
import re
import subprocess
import sys

CONDITION = '(eq|ne|cs|cc|mi|pl|vs|vc|hi|ls|ge|lt|gt|le)?'
KNOWN = re.compile(
    '((and|eor|sub|rsb|add|adc|sbc|rsc|orr|mov|bic|mvn|neg|lsl|lsr|asr|ror|rrx|mul|mla|[us]mull|[us]mlal)s?'
    '|tst|teq|cmp|cmn|mls|umaal|smlal?[bt][bt]|smul[bt][bt]|sm(la|ul)w[bt]|clz|mrs|msr|mov[wt]|nop'
    '|b|bl|bx|blx|svc|push|pop|(ldm|stm)(ia|ib|da|db)?|(ldr|str)[bhd]?|ldrs[bh]|(ldr|str)ex[bhd]?'
    '|swpb?|[su]xta?[bh]|rev(16|sh)?|rbit|[su]bfx|bf[ic]|[su]div)' + CONDITION +
    '|clrex|dmb|dsb|isb|pld|(vldr|vstr|vmrs|vmsr)' + CONDITION +
    '|(vmov|vn?ml[as]|vn?mul|vadd|vsub|vdiv|vabs|vneg|vsqrt|vcmpe?|vcvtr?)' + CONDITION +
    r'(\.[fsu](32|64)){0,2}|vmov' + CONDITION + r'\.32')


def known(code, name, operands):
    if len(code) != 8 or not KNOWN.fullmatch(name):
        return False
    changes_state = name == 'blx' and '<' in operands  # to the short instruction set
    fixed_point = name.startswith('vcvt') and '#' in operands
    return not changes_state and not fixed_point


listing = subprocess.check_output(['arm-none-eabi-objdump', '-d', sys.argv[1]], text=True)
bad = []
for line in listing.splitlines():
    field = line.split('\t') + ['']
    if len(field) > 3 and not field[2].startswith('.'):
        if not known(field[1].strip(), field[2].strip(), field[3]):
            bad.append(line)
sys.exit('\n'.join(bad) or 0)
