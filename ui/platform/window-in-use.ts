import { readonly, ref, type Ref } from 'vue'
import { getActivePlatformAdapter } from './backend-bridge.ts'

let isInUse: Ref<boolean> | undefined

/**
 * Whether this window has the focus. `document.hasFocus()` is false while the focus is in an embedded web page, which is a
 * document of its own.
 */
export function useWindowInUse(): Readonly<Ref<boolean>> {
  if (isInUse) return readonly(isInUse)
  const inUse = (isInUse = ref(true))
  const { window } = getActivePlatformAdapter()
  window.isFocused().then(
    focused => (inUse.value = focused),
    () => {},
  )
  window.onFocusChanged(focused => (inUse.value = focused))
  return readonly(inUse)
}
