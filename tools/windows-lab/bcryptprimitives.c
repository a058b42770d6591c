/* Wine 8 lacks this library, which every newer program in Rust asks for random bytes: Rolldown, Tailwind, Lightning CSS. */
#include <windows.h>
BOOLEAN NTAPI SystemFunction036(PVOID, ULONG);
__declspec(dllexport) BOOL WINAPI ProcessPrng(PBYTE data, SIZE_T size) { return SystemFunction036(data, (ULONG)size); }
