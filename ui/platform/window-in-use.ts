import { readonly, ref, type Ref } from 'vue'
import { getActivePlatformAdapter } from './backend-bridge.ts'

let isInUse: Ref<boolean> | undefined

/**
 * Whether this window has the focus, including embedded web pages. For those `document.hasFocus()` is false, as they are separate
 * documents.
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
