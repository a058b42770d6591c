import { toErrorMessage } from '@shared/errors.ts'
import { shallowReactive, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { ToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from './app-log.ts'
import { onAppStateReset } from './state-reset.ts'

const DURATION_MS = 10_000

export interface UndoToast {
  /** For who takes it back in another way. */
  id?: string
  title: string
  description: string
  icon?: string
  undo: () => unknown
  /** Whether it came back in another way: then there is nothing left to offer. */
  isBack?: () => boolean
  /** Makes the change final when the toast has gone without being used. */
  finalize?: () => void
}
export type ShowUndoToast = (toast: UndoToast) => void

interface Offer {
  at: number
  isOpen: () => boolean
  takeBack: () => Promise<void>
}
const lastOffers = new WeakMap<AppState, Offer>()

/** For a message with an "Undo" of its own. */
export function noteUndoOffer(state: AppState, offer: Omit<Offer, 'at'>): void {
  lastOffers.set(state, { ...offer, at: performance.now() })
}
/** The latest "Undo" that a message still offers, if nothing else was changed after it: `moment` is when that was. */
export function undoOfferedSince(state: AppState, moment: number): (() => Promise<void>) | null {
  const last = lastOffers.get(state)
  return last && last.at >= moment && last.isOpen() ? last.takeBack : null
}

/** Offers "Undo" for ten seconds after something was taken away. */
export function createUndoToastManager(state: AppState, toasts: () => ToastQueue): ShowUndoToast {
  const pending = shallowReactive(new Map<string, UndoToast>())
  let watching = false

  onAppStateReset(
    state,
    () => {
      const ids = [...pending.keys()]
      pending.clear()
      for (const id of ids) toasts().remove(id)
    },
    { detached: true },
  )
  /** However a toast goes, by time, by hand or pushed out by others, its change is final then. */
  function watchToasts(): void {
    if (watching) return
    watching = true
    watch(
      () => [...pending].find(([, toast]) => toast.isBack?.()),
      back => {
        if (!back) return
        const [id, toast] = back
        pending.delete(id)
        toasts().remove(id)
        toast.finalize?.()
      },
    )
    watch(toasts().toasts, shown => {
      const ids = new Set(shown.map(({ id }) => id))
      for (const [id, toast] of pending) {
        if (ids.has(id)) continue
        pending.delete(id)
        toast.finalize?.()
      }
    })
  }

  function offer(toast: UndoToast, failure?: string): void {
    const { id = crypto.randomUUID(), description, icon = 'lucide:undo-2', title } = toast
    const failed = { title: 'Undo failed', icon: 'lucide:triangle-alert', color: 'error' } as const
    async function takeBack(): Promise<void> {
      const isPending = pending.delete(id)
      toasts().remove(id)
      try {
        if (!isPending) throw new Error('Too late to undo: the change is already final.')
        await toast.undo()
      } catch (error) {
        recordError(state, 'undo', error, { silent: true })
        const reason = toErrorMessage(error)
        // The backend may only be starting again.
        if (isPending) offer({ ...toast, id: undefined }, reason)
        else toasts().add({ ...failed, description: reason })
      }
    }
    const onClick = () => void takeBack()
    toasts().add({
      id,
      ...(failure
        ? { ...failed, description: failure }
        : { title, description, icon, color: 'primary' as const }),
      duration: DURATION_MS,
      actions: [{ label: failure ? 'Try again' : 'Undo', color: 'neutral', variant: 'outline', onClick }],
    })
    pending.set(id, toast)
    noteUndoOffer(state, { isOpen: () => pending.has(id), takeBack })
    watchToasts()
  }
  return toast => offer(toast)
}
