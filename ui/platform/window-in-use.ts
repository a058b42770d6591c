import { readonly, ref, type Ref } from 'vue'
import { getActivePlatformAdapter } from './backend-bridge.ts'

let isInUse: Ref<boolean> | undefined

/**
 * Whether the focus is in this window, also in a web page that is embedded there: `document.hasFocus()` is false then, as such a
 * page is a document apart.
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
