/*
 * Writes text to the clipboard, reports the outcome in a toast with the caller's titles, and
 * returns whether it worked.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { writeClipboardText } from '@/platform/clipboard.ts'

export interface CopyTitles {
  /** No toast when empty. */
  successTitle: string
  failureTitle: string
}

/** Copies a text and says so; a failure is shown, never thrown. */
export function useClipboardCopy(): { copy: (text: string, titles: CopyTitles) => Promise<boolean> } {
  // Fetched once during setup, so `copy` can be called later from event handlers.
  const toasts = useToastQueue()
  return {
    async copy(text, { successTitle, failureTitle }) {
      try {
        await writeClipboardText(text)
      } catch (error) {
        toasts.add({
          title: failureTitle,
          description: toErrorMessage(error),
          color: 'error',
          icon: 'i-lucide-clipboard-x',
        })
        return false
      }
      // An empty title leaves out only the toast; the result is still true.
      if (successTitle) toasts.add({ title: successTitle, icon: 'i-lucide-clipboard-check' })
      return true
    },
  }
}
