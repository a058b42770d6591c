const MAX_LENGTH = 10_000
const SECRET =
  /(?:pass(?:word|wd|phrase)?|token|secret|api[_-]?key|access[_-]?key|private[_-]?key)["']?\s*[=:]|--(?:password|token|secret|api-key)\s|authorization["']?\s*:|:\/\/[^/\s:@]*:[^/\s@]+@/i

/** Whoever begins a command with a blank wants it forgotten, as in a shell. */
export function mayBeKept(command: string): boolean {
  return /^\S/.test(command) && command.length <= MAX_LENGTH && !SECRET.test(command)
}
