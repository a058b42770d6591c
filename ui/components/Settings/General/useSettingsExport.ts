/*
 * Exports the saved settings as a JSON file once the person has confirmed a modal.
 * `exportSettings` flushes pending edits, builds and serializes the file and hands the text to
 * `saveSettingsFile`. A remote control client gets a browser download; elsewhere a save dialog
 * picks the path and the backend writes there. Cancelling the modal or the dialog ends quietly,
 * while a failure after the modal becomes an error toast.
 */
import { useOverlay } from '@nuxt/ui/composables'
import { toErrorMessage } from '@shared/errors.ts'
import {
  getActivePlatformAdapter,
  invokeBackend,
  isRemoteControlClient,
  useToastQueue,
} from '@/platform/backend-bridge.ts'
import { downloadTextFile } from '@/platform/remote/browser-files.ts'
import { buildSettingsFile, serializeSettingsFile, SETTINGS_FILE_NAME } from '@/settings/settings-file.ts'
import { cloneSettings } from '@/settings/settings-snapshots.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import SettingsExportModal from './SettingsExportModal.vue'

/** Asks for a file and writes the text to it. Resolves to the file's name; null if the person cancels. */
async function saveSettingsFile(contents: string): Promise<string | null> {
  // This branch has no dialog to cancel, so it returns the fixed name and never null.
  if (isRemoteControlClient()) {
    downloadTextFile(SETTINGS_FILE_NAME, contents)
    return SETTINGS_FILE_NAME
  }
  const path = await getActivePlatformAdapter().dialog.saveFile({
    defaultPath: SETTINGS_FILE_NAME,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  })
  if (!path) return null
  await invokeBackend('export_settings_file', { path, contents })
  // Keeps the last non-empty part, split at both kinds of slash: `/docs/a.json` and
  // `C:\docs\a.json` both give `a.json`.
  return path.split(/[/\\]/).findLast(Boolean) ?? path
}

export function useSettingsExport(): { exportSettings: () => Promise<void> } {
  const overlay = useOverlay()
  const toasts = useToastQueue()
  const { flushSettingsAutosave, state } = useVelmora()
  return {
    async exportSettings() {
      const choice = await overlay.create(SettingsExportModal, { destroyOnClose: true }).open().result
      if (!choice) return
      try {
        // Save pending changes first, so that the exported file includes them.
        await flushSettingsAutosave()
        const appVersion = await getActivePlatformAdapter().app.getVersion()
        // Reads `state.settings`, not the draft, so an edit that the flush did not store stays out
        // of the file.
        const file = buildSettingsFile(cloneSettings(state.settings), {
          ...choice,
          appVersion,
          isRemoteControlClient: isRemoteControlClient(),
          now: new Date(),
        })
        const name = await saveSettingsFile(serializeSettingsFile(file))
        if (name) toasts.add({ title: 'Settings exported', description: name, icon: 'i-lucide-file-check' })
      } catch (error) {
        toasts.add({
          title: 'Could not export settings',
          description: toErrorMessage(error),
          icon: 'i-lucide-circle-alert',
          color: 'error',
        })
      }
    },
  }
}
