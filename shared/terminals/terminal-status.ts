import type { DisplayStatus, ScriptRuntimeStatus, TerminalHealthState } from '../contract/terminals.ts'

/** What is said of work that ended with the backend. */
export const LOST_WORK = 'Backend restarted; live process was lost.'
/** What is said of work that somebody has ended by closing the window. */
export const ENDED_WITH_APP = 'Stopped as Orvo ended'

/** Ctrl+C, and Ctrl+Z as Linux and macOS number it. */
const INTERRUPTED: ReadonlySet<number | null> = new Set([130, 148, 146])
/** The person has ended the command: that is no failure. */
export const isInterrupted = (exitCode: number | null): boolean => INTERRUPTED.has(exitCode)

/** What a pane shows of its session. A shell shows how its last command went, a script how the script goes. */
export function deriveDisplayStatus(
  kind: 'shell' | 'command',
  status: ScriptRuntimeStatus,
  lastExitSuccess: boolean | null,
  { previous = 'idle', exitCode = null }: { previous?: DisplayStatus; exitCode?: number | null } = {},
): DisplayStatus {
  if (kind === 'command' && status === 'running') return 'running'
  if (lastExitSuccess === false && status !== 'error' && isInterrupted(exitCode)) {
    if (kind === 'command') return 'stopped'
    if (status === 'running') return 'idle'
  }
  if (status === 'error' || lastExitSuccess === false) return 'failed'
  if (lastExitSuccess) return 'succeeded'
  if (kind === 'shell') return status === 'running' && previous === 'running' ? 'running' : 'idle'
  return status === 'stopped' ? 'stopped' : 'idle'
}
export function deriveHealthState(
  status: ScriptRuntimeStatus,
  previous: TerminalHealthState,
): TerminalHealthState {
  if (status === 'running') return previous === 'starting' ? 'starting' : 'ready'
  return status === 'idle' ? 'notStarted' : status
}
