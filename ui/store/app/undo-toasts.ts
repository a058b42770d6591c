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
  /** It takes back a step of the layout. */
  isLayoutStep?: boolean
  /** Makes the change final when the toast has gone without being used. */
  finalize?: () => void
}
export type ShowUndoToast = (toast: UndoToast) => void

interface Offer {
  at: number
  isOpen: () => boolean
  takeBack: () => Promise<void>
  isLayoutStep?: boolean
}
const lastOffers = new WeakMap<AppState, Offer>()

/** For a message with an "Undo" of its own. */
export function noteUndoOffer(state: AppState, offer: Omit<Offer, 'at'>): void {
  lastOffers.set(state, { ...offer, at: performance.now() })
}
/** The way back from what was taken away last, if a message still offers it and it was taken away after that moment. */
export function undoOfferedSince(state: AppState, moment: number): (() => Promise<void>) | null {
  const last = lastOffers.get(state)
  return last && last.at >= moment && last.isOpen() ? last.takeBack : null
}
/** Whether that is a step of the layout, which may lie where the person isn't any more. */
export const isLayoutOffered = (state: AppState): boolean => lastOffers.get(state)?.isLayoutStep === true

interface UndoEnd {
  at: number
  title: string
  description?: string
}
const lastEnds = new WeakMap<AppState, UndoEnd>()
/** Something that changed at that moment doesn't come back (any more): who presses the key for it means nothing older. */
export function noteUndoEnd(state: AppState, end: UndoEnd): void {
  lastEnds.set(state, end)
  if ((lastOffers.get(state)?.at ?? Infinity) < end.at) lastOffers.delete(state)
}
/** What ended since that moment; it is told once, and the next press goes on. */
export function takeUndoEndSince(state: AppState, moment: number): UndoEnd | null {
  const end = lastEnds.get(state)
  lastEnds.delete(state)
  return end && end.at >= moment ? end : null
}

/** Offers "Undo" for ten seconds after something was taken away. */
export function createUndoToastManager(state: AppState, toasts: () => ToastQueue): ShowUndoToast {
  const pending = shallowReactive(new Map<string, { at: number; toast: UndoToast }>())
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
      () => [...pending].find(([, { toast }]) => toast.isBack?.()),
      back => {
        if (!back) return
        const [id, { toast }] = back
        pending.delete(id)
        toasts().remove(id)
        toast.finalize?.()
      },
    )
    watch(toasts().toasts, shown => {
      const ids = new Set(shown.map(({ id }) => id))
      for (const [id, { at, toast }] of pending) {
        if (ids.has(id)) continue
        pending.delete(id)
        toast.finalize?.()
        // Tabs and panes still come back by the key. With anything else it must not reach past what was done last.
        if (toast.isLayoutStep) continue
        const what = [toast.title, toast.description].filter(Boolean).join(': ').replace(/\.$/, '')
        noteUndoEnd(state, {
          at,
          title: 'Nothing to undo here',
          description: `The last change was “${what}”.`,
        })
      }
    })
  }

  function offer(toast: UndoToast, failure?: string): void {
    const { id = crypto.randomUUID(), description, icon = 'lucide:undo-2', isLayoutStep, title } = toast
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
    pending.set(id, { at: performance.now(), toast })
    noteUndoOffer(state, { isOpen: () => pending.has(id), takeBack, isLayoutStep })
    watchToasts()
  }
  return toast => offer(toast)
}
