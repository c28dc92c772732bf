#include "platform/catching.h"

#include <windows.h>

#include <stdexcept>

// A frame of the system's own kind: calls `call` and says whether an exception of Microsoft's compiler ended it.
extern "C" bool endedByForeign(void (*call)(void*), void* context);

extern "C" LONG isForeign(const EXCEPTION_POINTERS* thrown, void*) {
  constexpr DWORD thrownByMicrosofts = 0xE06D7363;
  return thrown->ExceptionRecord->ExceptionCode == thrownByMicrosofts ? EXCEPTION_EXECUTE_HANDLER
                                                                      : EXCEPTION_CONTINUE_SEARCH;
}

asm(R"(
  .globl endedByForeign
  .def endedByForeign; .scl 2; .type 32; .endef
  .seh_proc endedByForeign
endedByForeign:
  subq $40, %rsp
  .seh_stackalloc 40
  .seh_endprologue
  movq %rcx, %rax
  movq %rdx, %rcx
.Lbegin:
  call *%rax
  nop
.Lend:
  xorl %eax, %eax
.Lleave:
  addq $40, %rsp
  ret
.Lcaught:
  movl $1, %eax
  jmp .Lleave
  .seh_handler __C_specific_handler, @except
  .seh_handlerdata
  .long 1
  .rva .Lbegin, .Lend, isForeign, .Lcaught
  .text
  .seh_endproc
)");

void runCatching(void (*call)(void*), void* context) {
  if (endedByForeign(call, context)) throw std::runtime_error("a callback threw");
}
