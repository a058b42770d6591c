import { unescapeMarkText } from '@shared/terminals/mark-text.ts'
import { formatDuration } from '../app/texts/formats.ts'

export type ShellIntegrationMark =
  /** Start of the prompt (A) and of the input after it (B). */
  | { kind: 'A' | 'B' }
  /** The command line. It is uncertain if the shell read it from its history, which may not contain every line. */
  | { kind: 'E'; command: string; isCertain: boolean }
  | { kind: 'C'; timestamp: number | null; cwd?: string }
  | { kind: 'D'; timestamp: number | null; exitCode: number | null }

/** Reads the time of a mark in milliseconds, which has 13 digits. Shells with a finer clock append more. */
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
      return { kind: 'E', command: unescapeMarkText(fields.join(';')), isCertain: kind === 'E' }
    case 'C': {
      const cwd = fields.find(field => field.startsWith('OrvoCwd='))?.slice('OrvoCwd='.length)
      return { kind, timestamp: readTime(fields), ...(cwd !== undefined && { cwd: unescapeMarkText(cwd) }) }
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
  /** False if `command` may be the previous command. */
  isCertain: boolean
  status: 'running' | 'done' | 'failed'
  exitCode: number | null
  startedAtMs: number | null
  /** Null while the command runs, or if the shell reported no times. */
  durationMs: number | null
}
export interface ShellIntegrationParser {
  readonly atPrompt: boolean
  /** Returns the block that the mark started or ended. */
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
    // A command is running already, so the mark of its end was lost. The new command counts as part of it.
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
  // Uses the same format as the counter of the running command.
  if (ms >= 60_000) return formatDuration(ms)
  return ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(1)}s`
}
