@ Runs run(argv[1] - 'a', number in argv[2]) and writes the result's four bytes.
 .globl _start
_start:
 ldr r0, [sp, #8]
 ldrb r0, [r0]
 sub r0, r0, #'a'
 ldr r2, [sp, #12]
 mov r1, #0
 mov r4, #10
1: ldrb r3, [r2], #1
 subs r3, r3, #'0'
 mlage r1, r4, r1, r3
 bge 1b
 bl run
 push {r0}
 mov r0, #1
 mov r1, sp
 mov r2, #4
 mov r7, #4 @ write
 svc 0
 mov r0, #0
 mov r7, #1 @ exit
 svc 0
