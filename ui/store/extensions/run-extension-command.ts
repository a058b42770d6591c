/*
 * Runs a command of an extension in the backend and reports its progress and outcome in toasts.
 * The extension host is remembered at the start, and a result is shown only if the same host is
 * still in place when it arrives. A success also requires that the extension is still enabled,
 * whereas a failure is shown for a broken one, too.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listEnabledExtensions } from '@/model/extensions/find-extension.ts'
import { invokeBackend, isRemoteControlClient, useToastQueue } from '@/platform/backend-bridge.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'

const MAX_TEXT = 1024

/**
 * Remote control clients can't run commands, even if the extension is enabled.
 */
export function canRunExtensionCommand(state: AppState, installationId: string): boolean {
  return (
    !isRemoteControlClient() &&
    listEnabledExtensions(state).some(extension => extension.installationId === installationId)
  )
}

/** Runs the command and shows the result as a toast, unless the extension was disabled meanwhile. Never rejects. */
export async function runExtensionCommand(
  store: { state: AppState } & Pick<SettingsDialogSlice, 'openSettings'>,
  command: { installationId: string; commandId: string; title: string; projectId: string | null },
): Promise<void> {
  const { commandId, installationId, projectId, title } = command
  const { state } = store
  const toasts = useToastQueue()
  const { host } = state.extensions
  // Compares the object itself, so a host that was replaced meanwhile counts as another one even
  // if its contents are equal.
  const isSameHost = () => state.extensions.host === host
  const isCurrent = () => isSameHost() && canRunExtensionCommand(state, installationId)
  /** The command may have broken the extension. Its error is then shown although the extension no longer runs. */
  const isBroken = () =>
    isSameHost() &&
    state.extensions.list.some(one => one.installationId === installationId && one.status.kind === 'broken')
  // Stays until the command has finished. The finally block removes it on every path, including
  // the early return after an error.
  const running = toasts.add({ title: `Running ${title}…`, icon: 'i-lucide-loader-circle', duration: 0 })
  try {
    const { message } = await invokeBackend('extensions_run_command', {
      installationId,
      commandId,
      ...(projectId && { projectId }),
    })
    // A command that returns no message ends without a toast of its own.
    if (message && isCurrent()) toasts.add({ title: message.slice(0, MAX_TEXT), color: 'success' })
  } catch (error) {
    if (!isCurrent() && !isBroken()) return
    const onClick = () => {
      // Checked again because the toast can still be open when the extension has been disabled or
      // the host replaced.
      if (!isCurrent() && !isBroken()) return
      store.openSettings('extensions')
      state.extensions.detailId = installationId
    }
    toasts.add({
      title: `${title} failed`,
      description: toErrorMessage(error).slice(0, MAX_TEXT),
      color: 'error',
      actions: [{ label: 'Show logs', onClick }],
    })
  } finally {
    toasts.remove(running.id)
  }
}
