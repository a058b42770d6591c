import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { findScriptKey } from './script-ids.ts'
import type { TerminalsAreaState } from './state.ts'

/** The runtime key of a session; null if the session was replaced or is unknown. */
export function resolveSessionRuntimeKey(
  { scriptRuntime, sessionScriptMap }: Pick<TerminalsAreaState, 'scriptRuntime' | 'sessionScriptMap'>,
  sessionId: string,
): string | null {
  const mapped = sessionScriptMap[sessionId]
  if (mapped !== undefined) {
    const key = findScriptKey(scriptRuntime, mapped)
    const shown = scriptRuntime[key]?.sessionId
    if (shown !== undefined && shown !== sessionId) {
      delete sessionScriptMap[sessionId]
      return null
    }
    if (key !== mapped) sessionScriptMap[sessionId] = key
    return key
  }
  const found = Object.keys(scriptRuntime).find(key => scriptRuntime[key]!.sessionId === sessionId)
  if (found === undefined) return null
  return (sessionScriptMap[sessionId] = found)
}

/** Updates the status of a terminal. Only the backend creates entries, and those from other sources are left alone. */
export function writeTerminalPaneStatus(
  { paneStatuses }: Pick<TerminalsAreaState, 'paneStatuses'>,
  runtimeKey: string,
  displayStatus: DisplayStatus,
): void {
  const key = findScriptKey(paneStatuses, runtimeKey)
  const entry = paneStatuses[key]
  if (entry?.source !== 'terminal' || entry.displayStatus === displayStatus) return
  // The time is left empty, because the backend sends it right after this.
  paneStatuses[key] = { ...entry, displayStatus, updatedAt: '' }
}
