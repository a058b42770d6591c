/*
 * Copies a text and sets a flag for a moment, but only if there was text and copying succeeded.
 */
import { onScopeDispose, readonly, type Ref, ref } from 'vue'
import { copyText } from '@/platform/clipboard.ts'

const SHOWN_MS = 1200

export function useCopyFeedback(): {
  copied: Readonly<Ref<boolean>>
  copy: (text: string) => Promise<void>
} {
  const copied = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))
  return {
    copied: readonly(copied),
    async copy(text) {
      if (!text || !(await copyText(text))) return
      copied.value = true
      // Without this, the timer of an earlier copy would end the new feedback too soon.
      clearTimeout(timer)
      timer = setTimeout(() => (copied.value = false), SHOWN_MS)
    },
  }
}
