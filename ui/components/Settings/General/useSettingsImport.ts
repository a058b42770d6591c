/*
 * Imports settings from a JSON file into the draft and saves them. `run` reads the text, builds a
 * plan against the current draft, lets the person choose entries in a modal, merges just those and
 * flushes the autosave. The save status after the flush decides between the success toast and an
 * error. A cancelled file choice or an empty selection gives `false` without a toast.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { toErrorMessage } from '@shared/errors.ts'
import { invokeBackend, isRemoteControlClient, useToastQueue } from '@/platform/backend-bridge.ts'
import { chooseFile } from '@/platform/remote/browser-files.ts'
import { buildSettingsImportPlan, settingsImportPatch } from '@/settings/settings-import.ts'
import { cloneSettings } from '@/settings/settings-snapshots.ts'
import { pickFile } from '@/store/workspace/projects/project-folders.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import SettingsImportModal from './SettingsImportModal.vue'

const MAX_BYTES = 1024 * 1024
async function readSettingsFile(): Promise<string | null> {
  if (isRemoteControlClient()) {
    const file = await chooseFile('.json,application/json')
    // Checks the size before the text is read. Exactly 1,048,576 bytes still pass; one byte more
    // throws.
    if (file && file.size > MAX_BYTES) throw new Error('Settings file is larger than 1 MB')
    return file && file.text()
  }
  const path = await pickFile([{ name: 'JSON', extensions: ['json'] }])
  return path ? invokeBackend('read_settings_file', { path }) : null
}

/** `importSettings` returns whether something was imported. */
export function useSettingsImport(): { importSettings: () => Promise<boolean> } {
  const overlay = useOverlay()
  const toasts = useToastQueue()
  const { flushSettingsAutosave, settingsSaveStatus, state } = useVelmora()

  async function run(): Promise<boolean> {
    const text = await readSettingsFile()
    // Only null means that no file was chosen. An empty string counts as text and goes on to the
    // plan.
    if (text === null) return false
    const plan = buildSettingsImportPlan(text, cloneSettings(state.settingsDraft), {
      validProjectIds: state.data.projects.map(({ id }) => id),
      isRemoteControlClient: isRemoteControlClient(),
    })
    const chosen = await overlay.create(SettingsImportModal, { destroyOnClose: true }).open({ plan }).result
    if (!chosen?.length) return false
    // Nothing here takes the values back out of the draft, so they stay in it if the save below is
    // blocked or fails.
    Object.assign(state.settingsDraft, settingsImportPatch(plan, chosen))
    await flushSettingsAutosave({ source: 'import' })
    if (settingsSaveStatus.value === 'blocked')
      throw new Error('Some settings have errors. Fix them, and they are saved, too.')
    if (settingsSaveStatus.value !== 'saved') throw new Error('The settings could not be saved.')
    toasts.add({
      title: 'Settings imported',
      description: pluralizeCount(chosen.length, 'setting'),
      icon: 'i-lucide-file-check',
    })
    return true
  }
  return {
    // A rejection of `run` ends here as a toast and `false`, so callers need no catch of their
    // own.
    importSettings: () =>
      run().catch(error => {
        toasts.add({
          title: 'Could not import settings',
          description: toErrorMessage(error),
          icon: 'i-lucide-circle-alert',
          color: 'error',
        })
        return false
      }),
  }
}
