import { hideSecretsInText } from '../secret-words.ts'

const MAX_LENGTH = 10_000
const SECRET =
  /(?:pass(?:word|wd|phrase)?|token|secret|api[_-]?key|access[_-]?key|private[_-]?key)["']?\s*[=:]|--(?:password|token|secret|api-key)\s|authorization["']?\s*:|:\/\/[^/\s:@]*:[^/\s@]+@/i

/** Whether a command may be stored. As in a shell, a leading blank excludes it. */
export function mayBeKept(command: string): boolean {
  return /^\S/.test(command) && command.length <= MAX_LENGTH && !SECRET.test(command)
}

/**
 * Describes a terminal's latest commands and their output to an agent that reads them by itself. Commands that may contain secrets
 * are left out with their output.
 */
export const describeCommands = (runs: readonly { command: string; output: string }[]): string =>
  runs
    .filter(({ command }) => mayBeKept(command))
    .map(({ command, output }) => `$ ${command}\n${hideSecretsInText(output)}`.trimEnd())
    .join('\n')
