import type { DisplayStatus, ScriptRuntimeStatus, TerminalHealthState } from '../contract/terminals.ts'

/** What a pane shows of its session. A shell shows how its last command went, a script how the script goes. */
export function deriveDisplayStatus(
  kind: 'shell' | 'command',
  status: ScriptRuntimeStatus,
  lastExitSuccess: boolean | null,
  previous: DisplayStatus = 'idle',
): DisplayStatus {
  if (kind === 'command' && status === 'running') return 'running'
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
