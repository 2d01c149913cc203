#!/usr/bin/env python3
"""Records what qemu-arm makes of the instructions that the emulator knows, for
exec_test.cpp:  pkg/arm/record.py > pkg/arm/recorded.inc

Every case is a few instructions, run from a known state; its row holds the code and
what it changed. Needs qemu-user and binutils-arm-none-eabi."""
import itertools, os, struct, subprocess, tempfile

MEM = 0x20000
INTS = [0, 0x80000001, 32, 0x7FFFFFFF, 1, 0xFFFFFFFF, 0x12345678, 0x80000000, 7, 0xFEDCBA98, MEM + 32, 4, 0xDEADBEEF]
STARTS = [  # r1, r2, flags
    (0x80000001, 32, 0x0), (0x7FFFFFFF, 33, 0xF), (0x00000001, 0, 0x2), (0xFFFFFFFF, 31, 0xD), (0x80000000, 256, 0x6)]
FLOATS = [1.5, -2.25, 3e9, -0.0, 1e-40, float('inf'), 2.5, -1.5]
DOUBLES = [1.5, -3.7, 2147483648.5, float('nan')]

def state(k):
    r1, r2, nzcv = STARTS[k]
    ints = INTS[:]
    ints[1], ints[2] = r1, r2
    floats = FLOATS[k:] + FLOATS[:k]
    doubles = DOUBLES[k:] + DOUBLES[:k]
    f = list(struct.unpack('<16I', struct.pack('<8f', *floats) + struct.pack('<4d', *doubles)))
    mem = [0x01020304 * (i + 1) + 0x80 & 0xFFFFFFFF for i in range(16)]
    return ints, nzcv, f, mem

def cases():
    starts = itertools.cycle(range(5))
    some = lambda text, n=2: [(text, next(starts)) for _ in range(n)]
    operands = ['#0xFF', '#0xF0000000', 'r2', 'r1, lsl #3', 'r1, lsr #1', 'r1, lsr #32', 'r1, asr #32', 'r9, asr #7',
                'r9, ror #8', 'r1, rrx', 'r1, lsl r2', 'r1, lsr r2', 'r1, asr r2', 'r1, ror r2']
    for op in 'and eor sub rsb add adc sbc rsc orr bic'.split():
        for y in operands:
            yield from some(f'{op}s r0, r3, {y}', 1)
        yield from some(f'{op} r0, r3, r1, lsr #1', 1)
        yield from some(f'{op} r0, r3, r1, asr r2', 1)
    for op in 'mov mvn'.split():
        for y in operands:
            yield from some(f'{op}s r0, {y}')
        yield from some(f'{op} r0, r1, lsl r2', 5)
    for op in 'tst teq cmp cmn'.split():
        for y in operands:
            yield from some(f'{op} r3, {y}')
    for cc in 'eq ne cs cc mi pl vs vc hi ls ge lt gt le'.split():
        yield from [(f'mov{cc} r0, #1', k) for k in range(5)]
    yield from some('add r0, pc, #8') + some('mov r0, pc') + some('adds r0, r1, pc', 1)
    yield from some('mul r0, r1, r9') + some('muls r0, r1, r9') + some('mlas r0, r1, r9, r3') + some('mls r0, r1, r9, r3')
    for op in 'umull smull umlal smlal'.split():
        yield from some(f'{op} r0, r3, r1, r9') + some(f'{op}s r0, r3, r1, r9')
    yield from some('umaal r0, r3, r5, r5')
    for x in 'bb bt tb tt'.split():
        yield from some(f'smul{x} r0, r1, r9', 1) + some(f'smla{x} r0, r1, r9, r6', 1) + some(f'smlal{x} r0, r3, r1, r9', 1)
    yield from some('smulwb r0, r9, r1') + some('smulwt r0, r9, r6') + some('smlawb r0, r9, r1, r6') + some('smlawt r0, r9, r6, r1')
    for text in ['sdiv r0, r1, r8', 'udiv r0, r1, r8', 'sdiv r0, r7, r5', 'udiv r0, r8, r3', 'sdiv r0, r1, r0', 'udiv r0, r1, r0']:
        yield from some(text)
    for text in ['clz r0, r1', 'rev r0, r9', 'rev16 r0, r9', 'revsh r0, r9', 'rbit r0, r6', 'movw r0, #0xABCD', 'movt r6, #0xABCD',
                 'mrs r0, cpsr; and r0, r0, #0xF0000000', 'msr cpsr_f, r9', 'ubfx r0, r9, #5, #9', 'sbfx r0, r9, #3, #29',
                 'ubfx r0, r9, #0, #32', 'bfi r6, r9, #4, #12', 'bfc r6, #0, #32', 'bfc r6, #31, #1', 'nop; yield; dmb; dsb; isb',
                 'uxtb r0, r9, ror #8', 'uxth r0, r9, ror #16', 'sxtb r0, r9, ror #24', 'sxth r0, r9, ror #8', 'sxth r0, r9, ror #24',
                 'uxtab r0, r6, r9', 'sxtah r0, r6, r9, ror #8', 'uxtah r0, r6, r9', 'sxtab r0, r6, r9', 'uxth r0, r9', 'sxth r0, r9']:
        yield from some(text, 1)

    for op, t in itertools.product('ldr ldrb str strb'.split(), ['r6']):
        for a in ['[r10]', '[r10, #-8]', '[r10, #5]', '[r10, #4]!', '[r10], #-4', '[r10, r11]', '[r10, -r11]', '[r10, r11, lsl #1]',
                  '[r10, r4, lsl #2]!', '[r10], r11', '[r10], -r11, lsr #1', '[r10, r8, lsr #1]']:
            yield from some(f'{op} {t}, {a}', 1)
    for op in 'ldrh ldrsb ldrsh strh ldrd strd'.split():
        for a in ['[r10]', '[r10, #-12]', '[r10, #8]!', '[r10], #-4', '[r10, r11]', '[r10, -r11]', '[r10], r11']:
            yield from some(f'{op} r6, {a}', 1)
    yield from some('ldr r10, [r10], #4', 1) + some('strt r6, [r10], #4', 1) + some('ldrh r6, [r10, #3]', 1)
    for mode in 'ia ib da db'.split():
        for op in 'ldm stm'.split():
            yield from some(f'{op}{mode} r10, {{r0, r3, r8}}', 1) + some(f'{op}{mode} r10!, {{r1-r6}}', 1)
    yield from some('ldm r10, {r9, r10, r11}', 1)
    yield from some('swp r0, r1, [r10]', 1) + some('swpb r0, r1, [r10]', 1)
    for x, t in ('', 'r1'), ('b', 'r1'), ('h', 'r1'), ('d', 'r8, r9'):
        yield from some(f'ldrex{x} {t.replace("r1", "r0").replace("r8", "r4").replace("r9", "r5")}, [r10]; strex{x} r3, {t}, [r10]', 1)
    yield from some('ldrex r0, [r10]; clrex; strex r3, r1, [r10]', 1) + some('strex r3, r1, [r10]', 1)
    yield from some('ldrex r0, [r10]; strex r3, r1, [r10]; strex r4, r1, [r10]', 1)

    yield from some('bl 1f; 1: mov r0, lr', 1) + some('b 1f; mov r0, #1; 1: mov r3, #1', 1)
    for cc in 'eq hi lt'.split():
        yield from some(f'b{cc} 1f; mov r0, #1; 1: mov r3, #1', 3) + some(f'bl{cc} 1f; mov r0, #1; 1: mov r3, #1', 2)
    yield from some('ldr r0, 1f; b 2f; 1: .word 0x12345678; 2:', 1)
    yield from some('adr r0, 1f; bx r0; mov r3, #1; 1:', 1) + some('adr r0, 1f; blx r0; 1: mov r3, lr', 1)
    yield from some('adr r0, 1f; str r0, [r10]; ldr pc, [r10], #4; mov r3, #1; 1:', 1)
    yield from some('adr r0, 1f; str r0, [r10, #4]; ldmib r10!, {pc}; mov r3, #1; 1:', 1)
    yield from some('ldr pc, [pc, r4, lsl #2]; nop; .word 0; .word 1f; mov r3, #1; 1:', 1) + some('add pc, pc, #0; mov r3, #1; mov r0, #1', 1)
    yield from some('mov r0, #5; 1: subs r0, r0, #1; addne r3, r3, r0; bne 1b', 1)

    for p, r in ('f32', ['s0', 's1', 's6']), ('f64', ['d4', 'd5', 'd6']):
        d, n, m = r
        for op in 'vadd vsub vmul vnmul vdiv vmla vmls vnmla vnmls'.split():
            yield from some(f'{op}.{p} {d}, {n}, {m}', 3)
        for op in 'vmov vabs vneg vsqrt'.split():
            yield from some(f'{op}.{p} {d}, {m}', 2)
        for text in [f'vcmp.{p} {n}, {m}', f'vcmpe.{p} {m}, {d}', f'vcmp.{p} {d}, #0']:
            yield from some(text + '; vmrs apsr_nzcv, fpscr', 4)
        for t in 's32 u32'.split():
            yield from some(f'vcvt.{t}.{p} s3, {n}', 4) + some(f'vcvt.{p}.{t} {d}, s1', 2)
            for mode in range(4):
                yield from some(f'mov r0, #{mode << 22}; vmsr fpscr, r0; vcvtr.{t}.{p} s3, {m}', 3)
        yield from some(f'vmov.{p} {d}, #1.0', 1) + some(f'vmov.{p} {d}, #-0.2421875', 1)
        yield from some(f'vldr {d}, [r10, #-8]', 1) + some(f'vstr {m}, [r10, #12]', 1)
    yield from some('vcvt.f32.f64 s1, d4', 5) + some('vcvt.f64.f32 d4, s1', 5)
    yield from some('vmov r0, s1', 1) + some('vmov s1, r6', 1) + some('vmov r0, r3, d5', 1) + some('vmov d5, r6, r9', 1)
    yield from some('vmov r0, r3, s3, s4', 1) + some('vmov s3, s4, r6, r9', 1)
    yield from some('vmov.32 r0, d5[1]', 1) + some('vmov.32 d5[0], r6', 1) + some('vmov d20, r6, r9; vadd.f64 d4, d20, d20', 1)

    for op, shift in itertools.product('movs bics teq adcs'.split(), 'lsl lsr asr ror'.split()):
        for n in ['r2'] if op == 'movs' else ['r11']:
            x = {'movs': 'r0, r1', 'bics': 'r0, r3, r1', 'teq': 'r3, r1', 'adcs': 'r0, r3, r1'}[op]
            yield from some(f'{op} {x}, {shift} {n}', 5)
    yield from some('mov r4, #64; movs r0, r1, ror r4', 2) + some('mov r4, #255; movs r0, r1, asr r4', 2) + some('mov r4, #63; tst r9, r1, lsl r4', 2)
    yield from some('umlal r0, r6, r9, r5', 2) + some('smlal r0, r6, r9, r1', 2) + some('umlal r9, r6, r9, r6', 1) + some('smlaleq r0, r6, r9, r1', 3)
    yield from some('adr r0, 1f; mov pc, r0; mov r3, #1; 1:', 1) + some('adr r0, 1f; moveq pc, r0; mov r3, #1; 1:', 3)
    yield from some('adr r0, 1f; mov lr, pc; bx r0; b 2f; 1: add r3, r3, #1; mov pc, lr; 2:', 1)
    yield from some('cmp r8, r4; ldrls pc, [pc, r4, lsl #2]; b 2f; .word 0; .word 1f; 1: mov r3, #1; 2:', 2)
    yield from some('cmp r4, #1; ldrls pc, [pc, r4, lsl #2]; b 2f; .word 0; .word 1f; 1: mov r3, #1; 2:', 2)
    for text in ['ldrb r10, [r10, #1]!', 'ldrb r6, [r10, r4]!', 'strb r6, [r10, -r4]!', 'ldrsb r6, [r10, r4]!', 'strh r6, [r10, -r11]!', 'ldrheq r6, [r10, #2]!',
                 'ldr r6, [r10, -r11, lsl #1]!', 'str r6, [r10], r4, lsl #3', 'clzmi r6, r9']:
        yield from some(text, 2)

def program(rows):
    out = [' .syntax unified', ' .arm', ' .text', ' .globl _start', '_start:']
    words = lambda v: ' .word ' + ', '.join(map(hex, v))
    data = [' .data', 'mem: .space 64']
    for i, (text, k) in enumerate(rows):
        out.append(f''' ldr r0, =mem
 ldr r1, =mem{k}
 ldm r1!, {{r2-r9}}
 stm r0!, {{r2-r9}}
 ldm r1!, {{r2-r9}}
 stm r0!, {{r2-r9}}
 mov r0, #0
 vmsr fpscr, r0
 ldr r0, =nzcv{k}
 ldr r0, [r0]
 msr cpsr_f, r0
 ldr r0, =f{k}
 vldm r0, {{s0-s15}}
 ldr lr, =r{k}
 ldm lr, {{r0-r12}}
 clrex
case{i}: {text}
end{i}: ldr lr, =out
 stm lr!, {{r0-r12}}
 mrs r0, cpsr
 str r0, [lr], #4
 vstm lr!, {{s0-s15}}
 vmrs r0, fpscr
 str r0, [lr], #4
 mov r0, #1
 ldr r1, =out
 mov r2, #124
 mov r7, #4
 svc 0
 mov r0, #1
 ldr r1, =mem
 mov r2, #64
 svc 0
 b 9f
 .ltorg
9:''')
    out.append(' mov r0, #0\n mov r7, #1\n svc 0')
    for k in range(5):
        ints, nzcv, f, mem = state(k)
        data += [f'r{k}:', words(ints), f'nzcv{k}:', words([nzcv << 28]), f'f{k}:', words(f), f'mem{k}:', words(mem)]
    return '\n'.join(out + data + ['out: .space 128', ''])

def run(rows):
    with tempfile.TemporaryDirectory() as tmp:
        path = lambda name: os.path.join(tmp, name)
        open(path('q.s'), 'w').write(program(rows))
        subprocess.check_call(['arm-none-eabi-as', '-march=armv7-a+idiv', '-mfpu=vfpv3', path('q.s'), '-o', path('q.o')])
        subprocess.check_call(['arm-none-eabi-ld', '-Ttext=0x100000', f'-Tdata={MEM:#x}', path('q.o'), '-o', path('q.elf')])
        subprocess.check_call(['arm-none-eabi-objcopy', '-O', 'binary', '-j', '.text', path('q.elf'), path('q.bin')])
        symbols = {}
        for line in subprocess.check_output(['arm-none-eabi-nm', path('q.elf')], text=True).splitlines():
            address, _, name = line.split()
            symbols[name] = int(address, 16)
        return open(path('q.bin'), 'rb').read(), symbols, subprocess.check_output(['qemu-arm', '-cpu', 'cortex-a15', path('q.elf')])

rows = list(cases())
code, symbols, result = run(rows)
assert len(result) == 188 * len(rows)
hexes = lambda v: '{' + ', '.join(map(hex, v)) + '}'
print('// Written by record.py. The states that cases start from: R0-R12, the flags, S0-S15, memory.')
print('const Start starts[] = {')
for k in range(5):
    ints, nzcv, f, mem = state(k)
    print(f'{{{hexes(ints)}, {nzcv}, {hexes(f)}, {hexes(mem)}}},')
print('};\n\n// Each case: its text, its code and where that ran, the state, and what it changed.')
print('const Case cases[] = {')
for i, (text, k) in enumerate(rows):
    at, end = symbols[f'case{i}'], symbols[f'end{i}']
    words = struct.unpack_from(f'<{(end - at) // 4}I', code, at - 0x100000)
    ints, nzcv, f, mem = state(k)
    got = struct.unpack_from('<47I', result, 188 * i)
    changes = [f'r{j}={v:x}' for j, v in enumerate(got[:13]) if v != ints[j]]
    changes += [f'nzcv={got[13] >> 28:x}'] if got[13] >> 28 != nzcv else []
    changes += [f's{j}={v:x}' for j, v in enumerate(got[14:30]) if v != f[j]]
    changes += [f'fpscr={got[30] >> 28:x}'] if got[30] >> 28 else []
    changes += [f'm{4 * j}={v:x}' for j, v in enumerate(got[31:]) if v != mem[j]]
    print('{"%s", %s, %#x, %d, "%s"},' % (text, hexes(words), at, k, ' '.join(changes)))
print('};')
