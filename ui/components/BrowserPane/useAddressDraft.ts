import { computed, ref, type Ref, watch, type WritableComputedRef } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { normalizeBrowserUrl } from '@/model/workspace/panes/browser-url.ts'

interface AddressDraft {
  text: string
  /** What the pane showed when the text was sent off; null while it is written. */
  navigationFrom: string | null
}
export interface AddressField {
  shown: WritableComputedRef<string>
  isInvalid: Ref<boolean>
  /** The address to open; null when there is none in the text. */
  submit: () => string | null
  /** That address has led somewhere, maybe back to the same page. */
  arrive: (address: string) => void
  reset: () => void
}

/** The address that a pane shows, and what the person writes over it. */
export function useAddressDraft(browserId: () => string, url: () => string): AddressField {
  const { clear, value: draft } = useWorkspaceDraft<AddressDraft | null>(
    () => ['browser', browserId(), 'address'],
    () => null,
  )
  const isInvalid = ref(false)
  // What was sent off stays until the page has moved: when that fails, it can be corrected.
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
