/*
 * Shows toasts about checkouts, joining their non-empty sentences with spaces into one
 * description.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'

interface Tell {
  title: string
  color: 'success' | 'neutral' | 'warning' | 'error'
  icon?: string
  /** Sentences of the toast's description. Empty ones are left out. */
  text?: string[]
}

export function useCheckoutToasts(): {
  tell: (what: Tell) => void
  tellFailure: (icon: string) => (error: unknown) => void
} {
  const toasts = useToastQueue()
  const tell = ({ title, color, icon = 'i-lucide-git-pull-request', text = [] }: Tell) =>
    void toasts.add({ title, color, icon, description: text.filter(Boolean).join(' ') })
  return {
    tell,
    // Takes the icon first and returns an error handler, so that callers can pass it on directly
    // as an onError callback.
    tellFailure: icon => error =>
      tell({
        title: 'Could not update from pull request',
        color: 'error',
        icon,
        text: [toErrorMessage(error)],
      }),
  }
}
