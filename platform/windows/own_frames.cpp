// In 32 bits the library catches what it throws in every host. Where that has gcc's runtime as a file, gcc tells only
// this one of the library's frames, but the library asks the runtime inside itself.
#ifndef _WIN64
#include <windows.h>

extern "C" IMAGE_DOS_HEADER __ImageBase;  // of the library
extern "C" void __register_frame(void* frames);
extern "C" void __deregister_frame(void* frames);

asm(R"(
  .section .eh_frame
_amongFrames:
  .text
)");
extern "C" char amongFrames[];

static void* ownFrames() {
  char* const base = reinterpret_cast<char*>(&__ImageBase);
  const auto* const headers = reinterpret_cast<const IMAGE_NT_HEADERS*>(base + __ImageBase.e_lfanew);
  const IMAGE_SECTION_HEADER* section = IMAGE_FIRST_SECTION(headers);
  while (amongFrames >= base + section->VirtualAddress + section->Misc.VirtualSize) ++section;
  return base + section->VirtualAddress;
}

namespace {
class KnownFrames {
 public:
  KnownFrames() {
    if (frames_) __register_frame(frames_);
  }
  ~KnownFrames() {
    if (frames_) __deregister_frame(frames_);
  }

 private:
  void* const frames_ = GetModuleHandleW(L"libgcc_s_dw2-1.dll") ? ownFrames() : nullptr;
};
}  // namespace
static const KnownFrames known __attribute__((init_priority(101)));  // before anything can throw
#endif
