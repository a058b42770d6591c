import { useOverlay } from '@nuxt/ui/composables'
import { watch } from 'vue'
import { type Toast, useToastQueue } from '@/platform/backend-bridge.ts'

export interface ToastErrorDetails {
  title: string
  message: string
}

/** Number of characters in a toast's line, and of lines that a toast shows. */
const [LINE, SHOWN_LINES] = [52, 6]
/** Pixels beside the text of a toast, and average width of a character. */
const [FRAME, SIGN] = [80, 6.5]
/** Number of characters in a line. Toasts are narrower if they are placed above a narrow explorer. */
function lineLength(): number {
  const width = parseFloat(document.documentElement.style.getPropertyValue('--app-toast-width'))
  return width > FRAME ? Math.min(LINE, (width - FRAME) / SIGN) : LINE
}
/** Whether a toast can't show the whole text. It then stays until it is closed, because the end often tells the reason. */
function isLong(text: string): boolean {
  const length = lineLength()
  const lines = text.split('\n').map(line => Math.max(1, Math.ceil(line.length / length)))
  return lines.reduce((sum, count) => sum + count, 0) > SHOWN_LINES
}

const MARKER = 'data-toast-error-details'

function toastErrorDetails(toast: Partial<Toast>): ToastErrorDetails | null {
  if (toast.color !== 'error' || typeof toast.description !== 'string' || !toast.description) return null
  return {
    title: typeof toast.title === 'string' && toast.title ? toast.title : 'Error',
    message: toast.transcript ?? toast.description,
  }
}

export function useToastErrorDetails(): void {
  const queue = useToastQueue()
  const overlay = useOverlay()

  async function open(id: Toast['id']): Promise<void> {
    const toast = queue.toasts.value.find(shown => shown.id === id)
    const shown = toast && toastErrorDetails(toast)
    if (!shown) return
    const { default: ToastErrorDetailsModal } = await import('./ToastErrorDetailsModal.vue')
    void overlay.create(ToastErrorDetailsModal, { destroyOnClose: true }).open(shown).result
  }

  function decorated(toast: Toast): Toast {
    const actions = toast.actions ?? []
    const hasDetails = actions.some(action => MARKER in action)
    const details = toastErrorDetails(toast)
    const stays = !!details && toast.duration !== 0 && isLong(details.message)
    const wanted =
      details && !hasDetails
        ? [
            ...actions,
            {
              [MARKER]: '',
              icon: 'i-lucide-text-search',
              'aria-label': 'Show error details',
              title: 'Show error details',
              color: 'neutral' as const,
              variant: 'ghost' as const,
              // Keep the toast open while the dialog shows the details.
              closeOnClick: false,
              onClick: () => void open(toast.id),
            },
          ]
        : actions
    const allGhost = wanted.every(action => action.variant === 'ghost')
    if (wanted === actions && allGhost && !stays) return toast
    return {
      ...toast,
      ...(stays && { duration: 0 }),
      actions: wanted.map(action => ({ ...action, variant: 'ghost' as const })),
    }
  }

  watch(
    queue.toasts,
    toasts => {
      const next = toasts.map(decorated)
      if (next.some((toast, index) => toast !== toasts[index])) queue.toasts.value = next
    },
    { flush: 'sync', immediate: true },
  )
}
