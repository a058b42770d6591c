import type { DisplayStatus, PaneStatus, ScriptRuntimeStatus } from '@shared/contract/terminals.ts'
import { isInterrupted } from '@shared/terminals/terminal-status.ts'
import { findScriptKey } from './script-ids.ts'
import type { ScriptRuntimeEntry, TerminalsAreaState } from './state.ts'

/** The runtime entry of a script. An entry under the other form of its id is moved to `key`. */
export function ensureScriptRuntimeEntry(
  { scriptRuntime }: Pick<TerminalsAreaState, 'scriptRuntime'>,
  key: string,
): ScriptRuntimeEntry {
  const stored = findScriptKey(scriptRuntime, key)
  if (stored !== key) {
    scriptRuntime[key] = { ...scriptRuntime[stored]!, key }
    delete scriptRuntime[stored]
  }
  scriptRuntime[key] ??= {
    key,
    sessionKind: null,
    status: 'idle',
    exitCode: null,
    lastExitSuccess: null,
    ownerPaneId: null,
  }
  return scriptRuntime[key]
}

/** Whether a program runs in a terminal. That is also so for a shell that only waits for the next command. */
export const hasProgram = (
  { scriptRuntime }: Pick<TerminalsAreaState, 'scriptRuntime'>,
  key: string,
): boolean => scriptRuntime[findScriptKey(scriptRuntime, key)]?.status === 'running'

export function normalizeSessionStatus(value: unknown): ScriptRuntimeStatus {
  const known: readonly ScriptRuntimeStatus[] = ['running', 'stopped', 'exited', 'error']
  return known.find(status => status === value) ?? 'idle'
}
/** The status shown for a script or a shell. That of a running shell is the result of its last command. */
export function scriptRuntimeDisplayStatus(entry: ScriptRuntimeEntry | null | undefined): DisplayStatus {
  if (!entry) return 'idle'
  const { sessionKind, status, lastExitSuccess, exitCode } = entry
  if (status === 'running' && (sessionKind !== 'shell' || lastExitSuccess === null)) return 'running'
  if (status !== 'error' && lastExitSuccess === false && isInterrupted(exitCode)) {
    if (sessionKind !== 'shell') return 'stopped'
    if (status === 'running') return 'idle'
  }
  if (status === 'error' || lastExitSuccess === false) return 'failed'
  if (lastExitSuccess) return 'succeeded'
  return status === 'stopped' ? 'stopped' : 'idle'
}

export function paneStatusEntry(
  { paneStatuses }: Pick<TerminalsAreaState, 'paneStatuses'>,
  key: string,
): PaneStatus | null {
  return paneStatuses[findScriptKey(paneStatuses, key)] ?? null
}
/** The status that the backend reports for a pane, or else that of its runtime. */
export function paneDisplayStatus(
  state: Pick<TerminalsAreaState, 'paneStatuses' | 'scriptRuntime'>,
  key: string,
): string {
  const { scriptRuntime } = state
  const runtime = scriptRuntime[findScriptKey(scriptRuntime, key)]
  return paneStatusEntry(state, key)?.displayStatus ?? scriptRuntimeDisplayStatus(runtime)
}
export function aggregateScriptStatus(statuses: readonly string[]): DisplayStatus {
  const order = ['running', 'failed', 'succeeded', 'stopped'] as const
  return order.find(status => statuses.includes(status)) ?? 'idle'
}
