import { inject, type InjectionKey, onScopeDispose, provide } from 'vue'
import { noteChangesInDialog } from '@/components/Common/Kit/dialog-changes.ts'
import {
  createExtensionSettingsDraft,
  type ExtensionSettingsDraftHandle,
} from '@/store/extensions/settings-draft.ts'

const KEY: InjectionKey<ExtensionSettingsDraftHandle> = Symbol('extension-settings')
const shared = new Map<string, { handle: ReturnType<typeof createExtensionSettingsDraft>; owners: number }>()

/** Gives the settings to the components of a form. The setup uses this directly, because it has its own settings draft. */
export function provideExtensionSettings(handle: ExtensionSettingsDraftHandle): void {
  provide(KEY, handle)
  noteChangesInDialog(() => handle.isEdited.value)
}
/** All components with the settings of one installation share a draft. It is dropped when the last one is unmounted. */
export function ownExtensionSettings(installationId: string): ExtensionSettingsDraftHandle {
  const entry = shared.get(installationId) ?? {
    handle: createExtensionSettingsDraft(installationId),
    owners: 0,
  }
  shared.set(installationId, entry)
  entry.owners++
  onScopeDispose(() => {
    if (--entry.owners) return
    entry.handle.dispose()
    shared.delete(installationId)
  })
  provideExtensionSettings(entry.handle)
  return entry.handle
}
export function useExtensionSettings(): ExtensionSettingsDraftHandle {
  const handle = inject(KEY, null)
  if (!handle) throw new Error('Extension settings page missing')
  return handle
}
