import type { DisplayStatus, ScriptRuntimeStatus, TerminalHealthState } from '../contract/terminals.ts'

/** Shown for a process that ended with the backend. */
export const LOST_WORK = 'Backend restarted; live process was lost.'
/** Shown for a process that ended because the person closed the window. */
export const ENDED_WITH_APP = 'Stopped as Orvo ended'

/** Exit codes of Ctrl+C, and of Ctrl+Z on Linux and macOS. */
const INTERRUPTED: ReadonlySet<number | null> = new Set([130, 148, 146])
/** Whether the person interrupted the command, which is no failure. */
export const isInterrupted = (exitCode: number | null): boolean => INTERRUPTED.has(exitCode)

/** The status that a pane shows: for a shell that of its last command, for a script that of the script. */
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
