#include "platform/catching.h"

#include <windows.h>

#include <stdexcept>

#include "base/restore.h"

static bool isForeign(const EXCEPTION_RECORD& thrown) {
  constexpr DWORD thrownByMicrosofts = 0xE06D7363;
  return thrown.ExceptionCode == thrownByMicrosofts;
}

// Calls `call` and says whether an exception of Microsoft's compiler ended it: from a frame of the system's own kind.
extern "C" bool endedByForeign(void (*call)(void*), void* context);

#ifdef _WIN64
extern "C" LONG choose(const EXCEPTION_POINTERS* thrown, void*) {
  return isForeign(*thrown->ExceptionRecord) ? EXCEPTION_EXECUTE_HANDLER : EXCEPTION_CONTINUE_SEARCH;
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
  .rva .Lbegin, .Lend, choose, .Lcaught
  .text
  .seh_endproc
)");
#else
// The system finds them in a list.
struct Frame {
  Frame* next;
  EXCEPTION_DISPOSITION (*choose)(EXCEPTION_RECORD* thrown, void* frame, CONTEXT*, void*);
  void* place[5];
};
static Frame* newestFrame() {
  Frame* frame;
  asm volatile("movl %%fs:0, %0" : "=r"(frame));
  return frame;
}
static void setNewestFrame(Frame* frame) { asm volatile("movl %0, %%fs:0" : : "r"(frame) : "memory"); }

static EXCEPTION_DISPOSITION choose(EXCEPTION_RECORD* thrown, void* frame, CONTEXT*, void*) {
  if (!isForeign(*thrown) || thrown->ExceptionFlags & EXCEPTION_UNWINDING) return ExceptionContinueSearch;
  RtlUnwind(frame, nullptr, thrown, nullptr);
  __builtin_longjmp(newestFrame()->place, 1);  // of the registers only the stack's are as before
}

bool endedByForeign(void (*call)(void*), void* context) {
  Frame frame{newestFrame(), choose, {}};
  const AtExit takeOut([&] { setNewestFrame(frame.next); });
  if (__builtin_setjmp(frame.place)) return true;
  setNewestFrame(&frame);
  call(context);
  return false;
}
#endif

void runCatching(void (*call)(void*), void* context) {
  if (endedByForeign(call, context)) throw std::runtime_error("a callback threw");
}
