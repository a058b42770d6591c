import { formatDuration } from '../app/texts/formats.ts'

/** What a shell says of its prompts and commands, by OSC 633. */
export type ShellIntegrationMark =
  /** A prompt begins, or has ended where the input begins. */
  | { kind: 'A' | 'B' }
  /** Uncertain when the shell only knows its history, which may not have kept the line. */
  | { kind: 'E'; command: string; isCertain: boolean }
  /** The command starts, or ended. */
  | { kind: 'C'; timestamp: number | null; cwd?: string }
  | { kind: 'D'; timestamp: number | null; exitCode: number | null }

/** What would end a mark is written in it as `\x` and two digits. */
function unescapeText(text: string): string {
  return text.replace(/\\(?:x([\da-f]{2})|\\)/gi, (_, hex?: string) =>
    hex ? String.fromCharCode(parseInt(hex, 16)) : '\\',
  )
}
/** Shells that count finer than milliseconds append digits to these 13. */
function readTime(fields: string[]): number | null {
  const text = fields.find(field => field.startsWith('OrvoTime='))?.slice('OrvoTime='.length) ?? ''
  return /^\d+$/.test(text) ? Number(text.slice(0, 13)) : null
}

export function parseShellIntegrationMark(payload: string): ShellIntegrationMark | null {
  const [kind, ...fields] = payload.split(';')
  switch (kind) {
    case 'A':
    case 'B':
      return { kind }
    case 'E':
    case 'e':
      return { kind: 'E', command: unescapeText(fields.join(';')), isCertain: kind === 'E' }
    case 'C': {
      const cwd = fields.find(field => field.startsWith('OrvoCwd='))?.slice('OrvoCwd='.length)
      return { kind, timestamp: readTime(fields), ...(cwd !== undefined && { cwd: unescapeText(cwd) }) }
    }
    case 'D': {
      const code = fields[0] ?? ''
      return { kind, timestamp: readTime(fields), exitCode: /^-?\d+$/.test(code) ? Number(code) : null }
    }
    default:
      return null
  }
}

export interface ShellCommandBlock {
  id: number
  command: string
  /** False when this may be the command before. */
  isCertain: boolean
  status: 'running' | 'done' | 'failed'
  exitCode: number | null
  startedAtMs: number | null
  /** Null also when the shell didn't tell the time. */
  durationMs: number | null
}
export interface ShellIntegrationParser {
  readonly atPrompt: boolean
  /** The block that the mark began or ended. */
  accept: (mark: ShellIntegrationMark) => ShellCommandBlock | null
  reset: () => void
}

export function createShellIntegrationParser(): ShellIntegrationParser {
  let atPrompt = false
  let command = ''
  let isCertain = true
  let running: ShellCommandBlock | null = null
  let lastId = 0

  function begin(startedAtMs: number | null): ShellCommandBlock | null {
    atPrompt = false
    // The end of a command may get lost; what follows then belongs to it.
    if (running || !command.trim()) return null
    const started = { status: 'running', exitCode: null, startedAtMs, durationMs: null } as const
    running = { id: ++lastId, command, isCertain, ...started }
    command = ''
    return running
  }
  function end(endedAtMs: number | null, exitCode: number | null): ShellCommandBlock | null {
    if (!running) return null
    const { startedAtMs } = running
    const ended: ShellCommandBlock = {
      ...running,
      status: exitCode ? 'failed' : 'done',
      exitCode,
      durationMs: startedAtMs === null || endedAtMs === null ? null : Math.max(0, endedAtMs - startedAtMs),
    }
    running = null
    return ended
  }
  return {
    get atPrompt() {
      return atPrompt
    },
    accept(mark) {
      if (mark.kind === 'C') return begin(mark.timestamp)
      if (mark.kind === 'D') return end(mark.timestamp, mark.exitCode)
      atPrompt ||= mark.kind !== 'E'
      command = mark.kind === 'E' ? mark.command : ''
      isCertain = mark.kind !== 'E' || mark.isCertain
      return null
    },
    reset() {
      atPrompt = false
      command = ''
      running = null
      lastId = 0
    },
  }
}

export function formatBlockDuration(ms: number | null): string {
  if (ms === null) return ''
  // As it was counted while the command ran.
  if (ms >= 60_000) return formatDuration(ms)
  return ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(1)}s`
}
