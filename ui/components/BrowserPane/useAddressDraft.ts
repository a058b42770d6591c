import { computed, ref, type Ref, watch, type WritableComputedRef } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { normalizeBrowserUrl } from '@/model/workspace/panes/browser-url.ts'

interface AddressDraft {
  text: string
  /** URL of the page when the typed address was submitted; null while it is being edited. */
  navigationFrom: string | null
}
export interface AddressField {
  shown: WritableComputedRef<string>
  isInvalid: Ref<boolean>
  /** Returns the URL to open, or null if the text isn't one. */
  submit: () => string | null
  /** Called when the submitted address has loaded, even if the URL is the same as before. */
  arrive: (address: string) => void
  reset: () => void
}

export function useAddressDraft(browserId: () => string, url: () => string): AddressField {
  const { clear, value: draft } = useWorkspaceDraft<AddressDraft | null>(
    () => ['browser', browserId(), 'address'],
    () => null,
  )
  const isInvalid = ref(false)
  // The submitted text stays until the URL changes, so that it can be corrected after a failure.
  watch(
    () => [browserId(), url()],
    () => {
      const { navigationFrom = null } = draft.value ?? {}
      if (navigationFrom !== null && navigationFrom !== url()) clear()
    },
    { immediate: true },
  )
  const shown = computed({
    get: () => draft.value?.text ?? url(),
    set(text) {
      isInvalid.value = false
      if (text === url()) clear()
      else draft.value = { text, navigationFrom: null }
    },
  })
  return {
    shown,
    isInvalid,
    submit() {
      const address = normalizeBrowserUrl(shown.value)
      isInvalid.value = address === null
      if (address === null) return null
      if (address === url()) clear()
      else draft.value = { text: shown.value, navigationFrom: url() }
      return address
    },
    arrive(address) {
      const { navigationFrom = null, text = '' } = draft.value ?? {}
      if (navigationFrom !== null && normalizeBrowserUrl(text) === address) clear()
    },
    reset() {
      isInvalid.value = false
      clear()
    },
  }
}
