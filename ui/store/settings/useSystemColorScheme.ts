import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export type PaintedScheme = 'dark' | 'light'

/** Returns whether the operating system is light or dark. Null until that is known, or while `active` is false. */
export function useSystemColorScheme({
  active,
  useBackend,
}: {
  active: Readonly<Ref<boolean>>
  /** Whether the backend reports the scheme. False on a paired device, which follows its own system instead. */
  useBackend: boolean
}): ComputedRef<PaintedScheme | null> {
  const query = typeof matchMedia === 'function' ? matchMedia('(prefers-color-scheme: dark)') : null
  const fromPage = ref<PaintedScheme | null>(null)
  const fromBackend = ref<PaintedScheme | null>(null)
  const settled = ref(false)
  let requests = 0

  async function askBackend(): Promise<void> {
    const request = ++requests
    const answer =
      useBackend && hasBackend() ? await invokeBackend('get_system_color_scheme').catch(() => null) : null
    if (request !== requests) return
    fromBackend.value = answer === 'dark' || answer === 'light' ? answer : null
    settled.value = true
  }
  function read(): void {
    fromPage.value = query && (query.matches ? 'dark' : 'light')
    void askBackend()
  }
  const onFocus = () => void askBackend()
  watch(
    active,
    (isActive, _, onCleanup) => {
      if (!isActive) return
      read()
      query?.addEventListener('change', read)
      if (useBackend) window.addEventListener('focus', onFocus)
      onCleanup(() => {
        query?.removeEventListener('change', read)
        window.removeEventListener('focus', onFocus)
      })
    },
    { immediate: true, flush: 'sync' },
  )
  return computed(() => (settled.value ? (fromBackend.value ?? fromPage.value) : null))
}
