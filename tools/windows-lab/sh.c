/* The `sh` of Git for Windows: runs the shell of Linux in its place (see `sh.bash`). Programs of Linux can't use the pipes of Wine,
   but they can use its sockets, so everything goes through three of these. */
#include <winsock2.h>
#include <windows.h>
#include <stdio.h>
static SOCKET accept_from(SOCKET server) { return accept(server, NULL, NULL); }
static DWORD WINAPI read_input(void *to) {
  char data[65536];
  DWORD length;
  while (ReadFile(GetStdHandle(STD_INPUT_HANDLE), data, sizeof data, &length, NULL) && length)
    for (DWORD sent = 0; sent < length;) {
      int more = send((SOCKET)to, data + sent, length - sent, 0);
      if (more <= 0) return 0;
      sent += more;
    }
  shutdown((SOCKET)to, SD_SEND);
  return 0;
}
static void pass_on(SOCKET from, DWORD to) {
  char data[65536];
  DWORD written;
  for (int length; (length = recv(from, data, sizeof data, 0)) > 0;)
    WriteFile(GetStdHandle(to), data, length, &written, NULL);
}
static DWORD WINAPI pass_errors(void *from) {
  pass_on((SOCKET)from, STD_ERROR_HANDLE);
  return 0;
}
int main(void) {
  WSADATA about;
  WSAStartup(MAKEWORD(2, 2), &about);
  SOCKET server = socket(AF_INET, SOCK_STREAM, 0);
  struct sockaddr_in place = {.sin_family = AF_INET, .sin_addr.s_addr = htonl(INADDR_LOOPBACK)};
  int length = sizeof place;
  bind(server, (void *)&place, length);
  listen(server, 3);
  getsockname(server, (void *)&place, &length);

  char *rest = GetCommandLineA();
  for (int quoted = 0; *rest && (quoted || *rest != ' '); rest++) quoted ^= *rest == '"';
  static char line[32768];
  snprintf(line, sizeof line, "bash \"%s\" %d%s", SCRIPT, ntohs(place.sin_port), rest);
  STARTUPINFOA start = {.cb = sizeof start};
  PROCESS_INFORMATION child;
  if (!CreateProcessA("Z:\\bin\\bash", line, NULL, NULL, FALSE, 0, NULL, NULL, &start, &child)) return 127;

  SOCKET control = accept_from(server), data = accept_from(server), errors = accept_from(server);
  char *all = GetEnvironmentStringsA(), *end = all;
  while (*end) end += strlen(end) + 1;
  send(control, all, end - all + 1, 0);
  CreateThread(NULL, 0, read_input, (void *)data, 0, NULL);
  HANDLE telling = CreateThread(NULL, 0, pass_errors, (void *)errors, 0, NULL);
  pass_on(data, STD_OUTPUT_HANDLE);
  WaitForSingleObject(telling, INFINITE);
  char code[8] = "127";
  recv(control, code, sizeof code - 1, 0);
  ExitProcess(atoi(code));
}
