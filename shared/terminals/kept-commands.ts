import { hideSecretsInText, PASSWORD_WORDS } from '../secret-words.ts'

const MAX_LENGTH = 10_000
/** How much of a terminal's output an agent gets that writes a command. The end is sent. */
export const MAX_SENT_OUTPUT = 6000
const SECRET = new RegExp(
  [
    String.raw`(?:${PASSWORD_WORDS}|token|secret|api[_-]?key|access[_-]?key|private[_-]?key)["']?\s*[=:]`,
    String.raw`--(?:${PASSWORD_WORDS}|token|secret|api-key)\s`,
    String.raw`authorization["']?\s*:`,
    String.raw`:\/\/[^/\s:@]*:[^/\s@]+@`,
  ].join('|'),
  'i',
)
/** Passwords in the options of programs that don't name them so, as in `mysql -pWORD` and `curl -u me:WORD`. */
const SECRET_OPTION =
  /\b(?:(?:mysql|mariadb)[\w-]*\s(?:.*\s)?-p\S|sshpass\s+-p|(?:curl|http|wget)\s(?:.*\s)?(?:-u|-a|--user|--auth)[\s=]*[^\s:]+:\S|(?:docker|podman|helm|az|oc)\s(?:.*\s)?login\s(?:.*\s)?-p|redis-cli\s(?:.*\s)?-a\s|(?:zip|7za?|unzip)\s(?:.*\s)?-[pP]\S)/

/** Whether a command may be stored. As in a shell, a leading blank excludes it. */
export function mayBeKept(command: string): boolean {
  return (
    /^\S/.test(command) &&
    command.length <= MAX_LENGTH &&
    !SECRET.test(command) &&
    !SECRET_OPTION.test(command)
  )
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
