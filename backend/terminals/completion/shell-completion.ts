import { unescapeMarkText } from '@shared/terminals/mark-text.ts'
import { homedir } from 'node:os'
import { PseudoTerminal } from '../pseudo-terminal.ts'
import { prepareShell, type ShellStart } from '../shell-integration.ts'
import { ShellMarkReader } from '../shell-marks.ts'
import { orNothing } from './file-names.ts'

/** A shell that doesn't answer for this long is ended. The next request starts another one. */
const HANG_MS = 5000
const IDLE_MS = 10 * 60_000
/**
 * Matches lines with a command in them, such as `$(date)`. To complete such a line, the shell may run that command, so these
 * lines are never sent to it.
 */
const HOLDS_COMMAND = /[\0-\x1f\x7f`]|[$<>=]\(/
/** Matches a query for the terminal's type. Some shells don't start until it is answered. */
const TERMINAL_QUESTION = /\x1b\[0?c/
const TERMINAL_ANSWER = '\x1b[?62c'

export interface ShellName {
  name: string
  detail?: string
}

/** A shell in a terminal that nobody sees. It only completes lines, and never runs them. */
class HiddenShell {
  private readonly terminal: PseudoTerminal
  private timer: NodeJS.Timeout | undefined
  private isOver = false
  private tell = (_text: string): void => {}
  /** The answer to the last request. The next request waits for it, so that answers aren't mixed up. */
  private last: Promise<string>

  constructor(
    private readonly start: ShellStart,
    env: Record<string, string>,
    private readonly ended: () => void,
  ) {
    const marks = new ShellMarkReader(start.markKey!, ({ letter, rest }) => {
      if (letter === 'P' || letter === 'M') this.tell(unescapeMarkText(rest))
    })
    this.terminal = new PseudoTerminal({
      ...start,
      cwd: homedir(),
      env: { ...env, ...start.env },
      cols: 80,
      rows: 24,
      onData: bytes => {
        if (TERMINAL_QUESTION.test(marks.push(bytes).toString('latin1'))) this.terminal.write(TERMINAL_ANSWER)
      },
      onExit: () => {
        this.isOver = true
        this.tell('')
        clearTimeout(this.timer)
        this.ended()
      },
    })
    this.last = this.listen()
  }

  private listen(): Promise<string> {
    this.endIn(HANG_MS)
    return new Promise(done => {
      this.tell = text => {
        this.endIn(IDLE_MS)
        done(text)
      }
    })
  }
  private endIn(ms: number): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.end(), ms).unref()
  }
  /** Asks the shell how a line may continue. Resolves to an empty text if the shell wasn't free in time. */
  ask(folder: string, line: string, patienceMs: number): Promise<string> {
    const latest = performance.now() + patienceMs
    return (this.last = this.last.then(() => {
      if (this.isOver || performance.now() > latest) return ''
      this.terminal.write(this.start.askForNames!(folder, line))
      return this.listen()
    }))
  }
  end(): Promise<void> {
    return this.terminal.stop(0)
  }
}

/**
 * Completes lines with the person's own shell, which knows their aliases and the arguments of commands. For this, the shell may
 * run code of the folder, such as that of a Makefile. So it is only asked when the person has pressed a key for it.
 */
export function createShellCompletion(folder: string, environment: () => Record<string, string>) {
  let shell: HiddenShell | null = null
  function open(): HiddenShell | null {
    const env = environment()
    const start = prepareShell(folder, env)
    return start.askForNames ? new HiddenShell(start, env, () => (shell = null)) : null
  }
  return {
    /** Returns the names that can complete a line. Empty if the shell takes too long. */
    async ask(cwd: string, line: string, patienceMs: number): Promise<ShellName[]> {
      if (HOLDS_COMMAND.test(cwd + line)) return []
      shell ??= open()
      if (!shell) return []
      const names = shell.ask(cwd, line, patienceMs).then(text =>
        text.split('\n').flatMap(row => {
          const [name, detail] = row.split('\t')
          return name?.trim() ? { name: name.trimEnd(), ...(detail && { detail }) } : []
        }),
      )
      return orNothing(names, patienceMs)
    },
    close: async () => shell?.end(),
  }
}
