const MAX_LENGTH = 10_000
const SECRET =
  /(?:pass(?:word|wd|phrase)?|token|secret|api[_-]?key|access[_-]?key|private[_-]?key)["']?\s*[=:]|--(?:password|token|secret|api-key)\s|authorization["']?\s*:|:\/\/[^/\s:@]*:[^/\s@]+@/i

/** Whether a command may be stored. As in a shell, a leading blank excludes it. */
export function mayBeKept(command: string): boolean {
  return /^\S/.test(command) && command.length <= MAX_LENGTH && !SECRET.test(command)
}
