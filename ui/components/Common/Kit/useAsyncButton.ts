import { useDocumentVisibility } from '@vueuse/core'
import { onScopeDispose, type Ref, ref, watch } from 'vue'
import { type Failure, toFailure } from '@shared/errors.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const OUTCOME_MS = 3000
export type AsyncOutcome = 'success' | 'error'
export interface ErrorHelp {
  label: string
  onClick: () => void
}

/** Runs a button's action, one at a time. Shows for a moment whether it succeeded, unless it returned false. */
export function useAsyncButton(options: {
  isBusy: () => boolean
  pending: Ref<boolean>
  /** Called when the action ends after the button was removed. A removed component can't emit `pending` itself. */
  tellEnd?: (pending: false) => void
  errorTitle: () => string
  /** Id of the toast for an error. The toast is removed when an action with the same id succeeds, even from another button. */
  errorId: () => string
  /** Whether the button is visible. If it isn't when the action fails, the toast stays until the person closes it. */
  isInSight: () => boolean
  /** Returns a button for the toast, which can help after the error. */
  errorHelp?: (failure: Failure) => ErrorHelp | undefined
}): {
  outcome: Readonly<Ref<AsyncOutcome | null>>
  run: (action: () => unknown) => Promise<void>
} {
  const toasts = useToastQueue()
  const visibility = useDocumentVisibility()
  const outcome = ref<AsyncOutcome | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  let [left, startedAt] = [0, 0]

  // Hides the outcome after a while. The time counts only while the window is visible.
  function countDown(): void {
    clearTimeout(timer)
    startedAt = performance.now()
    if (outcome.value && visibility.value === 'visible')
      timer = setTimeout(() => (outcome.value = null), left)
  }
  watch(visibility, now => {
    if (now !== 'visible') left -= performance.now() - startedAt
    countDown()
  })
  function show(next: AsyncOutcome | null): void {
    outcome.value = next
    left = OUTCOME_MS
    countDown()
  }
  let isGone = false
  onScopeDispose(() => {
    isGone = true
    clearTimeout(timer)
  })

  async function run(action: () => unknown): Promise<void> {
    if (options.isBusy()) return
    show(null)
    options.pending.value = true
    try {
      if ((await action()) === false) return
      show('success')
      toasts.remove(options.errorId())
    } catch (error) {
      show('error')
      const failure = toFailure(error)
      const isUnanswered = failure.reason === 'unanswered'
      const help = isUnanswered ? undefined : options.errorHelp?.(failure)
      toasts.add({
        id: options.errorId(),
        title: isUnanswered ? 'No answer' : options.errorTitle(),
        description: failure.message,
        transcript: failure.transcript,
        icon: 'i-lucide-circle-alert',
        color: 'error',
        ...(!options.isInSight() && { duration: 0 }),
        ...(help && { actions: [{ ...help, color: 'neutral', variant: 'outline' }] }),
      })
    } finally {
      options.pending.value = false
      if (isGone) options.tellEnd?.(false)
    }
  }
  return { outcome, run }
}
