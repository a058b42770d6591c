import { toErrorMessage } from '@shared/errors.ts'
import type { AutomationActionRequest } from '@shared/contract/automations.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'

type RunCommand = (commandId: string, focus: boolean) => Promise<void>
let runCommand: RunCommand | null = null
/**
 * Sets the function that runs commands of the command palette. The store can't import the palette, so the palette passes it at
 * startup.
 */
export function setPaletteCommandRunner(run: RunCommand): void {
  runCommand = run
}

async function runAutomationFrontendAction(
  { kind, payload }: AutomationActionRequest,
  store: Pick<PaneOpeners, 'openAutomationShellPane'>,
): Promise<unknown> {
  if (kind === 'runCommandPalette') {
    if (!runCommand) throw new Error('Command palette is not ready yet.')
    if (typeof payload.commandId === 'string') await runCommand(payload.commandId, payload.focus === true)
    return null
  }
  // A newer backend may ask for an action that this page doesn't know.
  if (kind !== 'openShellPane') throw new Error(`Unknown automation bridge action: ${String(kind)}`)
  const { command, cwd, focus, name } = payload
  if (typeof command !== 'string' || typeof cwd !== 'string' || !command || !cwd)
    throw new Error('Shell pane action requires a command and cwd.')
  const fields = { name: typeof name === 'string' && name ? name : 'Shell command', command, cwd }
  const pane = await store.openAutomationShellPane({ ...fields, focus: focus !== false })
  const { paneId, key, sessionId, status, exitCode, lastExitSuccess: success } = pane
  if (!sessionId) throw new Error('Shell pane action did not start a terminal session.')
  return { paneId, key, sessionId, status, exitCode, success }
}
export async function answerAutomationAction(
  request: AutomationActionRequest,
  store: Pick<PaneOpeners, 'openAutomationShellPane'>,
): Promise<void> {
  const { actionId } = request
  try {
    const result = await runAutomationFrontendAction(request, store)
    await invokeBackend('complete_automation_action', { actionId, result })
  } catch (error) {
    // If sending the result has failed, the error is sent instead. Without any reply, the automation's run would wait.
    const answer = { actionId, error: toErrorMessage(error) }
    await invokeBackend('complete_automation_action', answer).catch(() => {})
  }
}
