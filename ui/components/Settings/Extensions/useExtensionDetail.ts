/*
 * Loads the details of the extension that is open in the settings and keeps them up to date. A
 * change of the selection, the list or the host loads them again, as does a diagnostics event for
 * this extension. A counter makes sure that only the newest request sets the result.
 */
import type { ExtensionDetail } from '@shared/contract/extensions.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { onScopeDispose, ref, type Ref, type ShallowRef, shallowRef, watch } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useExtensionDetail(): { detail: ShallowRef<ExtensionDetail | null>; error: Ref<string> } {
  const { extensions } = useVelmora().state
  const detail = shallowRef<ExtensionDetail | null>(null)
  const error = ref('')
  let newest = 0
  async function load(): Promise<void> {
    const own = ++newest
    const installationId = extensions.detailId
    // Another extension's details disappear at once, while a reload of the same one keeps showing
    // the old details until the new ones arrive.
    if (detail.value?.extension.installationId !== installationId) detail.value = null
    if (!installationId || extensions.host.kind !== 'ready') return
    try {
      const found = await invokeBackend('extensions_detail', { installationId })
      if (own !== newest) return
      detail.value = found
      error.value = ''
    } catch (failure) {
      if (own === newest) error.value = toErrorMessage(failure)
    }
  }
  watch(() => [extensions.detailId, extensions.list, extensions.host], load, { immediate: true })

  let isOver = false
  let unsubscribe = () => {}
  subscribeBackendEvent('extensions:diagnostics', id => id === extensions.detailId && void load()).then(
    stop => {
      // The subscription may be ready only after the scope has ended. It is then stopped here,
      // because the dispose handler has already run.
      if (isOver) stop()
      else unsubscribe = stop
    },
    (failure: unknown) => (error.value = toErrorMessage(failure)),
  )
  onScopeDispose(() => {
    isOver = true
    newest++
    unsubscribe()
  })
  return { detail, error }
}
