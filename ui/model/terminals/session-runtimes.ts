import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { findScriptKey } from './script-ids.ts'
import type { TerminalsAreaState } from './state.ts'

/** The runtime that a session belongs to; null for one that has been replaced, or was never known. */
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

/** Only the backend begins such an entry, and those of other sources are none of ours. */
export function writeTerminalPaneStatus(
  { paneStatuses }: Pick<TerminalsAreaState, 'paneStatuses'>,
  runtimeKey: string,
  displayStatus: DisplayStatus,
): void {
  const key = findScriptKey(paneStatuses, runtimeKey)
  const entry = paneStatuses[key]
  if (entry?.source !== 'terminal' || entry.displayStatus === displayStatus) return
  // Since when, the backend tells in a moment.
  paneStatuses[key] = { ...entry, displayStatus, updatedAt: '' }
}
