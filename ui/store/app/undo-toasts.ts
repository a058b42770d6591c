import { toErrorMessage } from '@shared/errors.ts'
import { effectScope, shallowReactive, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { ToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from './app-log.ts'
import { onAppStateReset } from './state-reset.ts'

const DURATION_MS = 10_000

export interface UndoToast {
  id?: string
  /** The closed panes that Undo brings back, with what they showed. */
  panes?: readonly PaneRuntime[]
  title: string
  description: string
  icon?: string
  /** Whether the toast stays until it is closed. For changes that nobody can undo without it. */
  isLasting?: boolean
  undo: () => unknown
  /** Another answer, which makes the change permanent at once. */
  instead?: { label: string; run: () => unknown }
  /** Whether the change was undone in another way. The toast is then removed. */
  isBack?: () => boolean
  /** Called once the toast is gone. It makes the change permanent. */
  finalize?: () => void
}
export type ShowUndoToast = (toast: UndoToast) => void

interface Offer {
  at: number
  isOpen: () => boolean
  takeBack: () => Promise<void>
}
/** Number of latest changes that can be undone, one after the other. */
const MAX_OFFERS = 50
/** The latest offers, newest first. */
const offersOf = new WeakMap<AppState, Offer[]>()

export function noteUndoOffer(state: AppState, offer: Omit<Offer, 'at'>): void {
  const offers = [{ ...offer, at: performance.now() }, ...(offersOf.get(state) ?? [])]
  offersOf.set(state, offers.slice(0, MAX_OFFERS))
}
/**
 * Returns the undo function of the latest change that can still be undone. Null if there is none, or if it was made before
 * `moment`, the time of a newer change.
 */
export function undoOfferedSince(state: AppState, moment: number): (() => Promise<void>) | null {
  const offers = offersOf.get(state) ?? []
  const last = offers.find(({ at, isOpen }) => at >= moment && isOpen())
  if (!last) return null
  return () => {
    offersOf.set(
      state,
      offersOf.get(state)!.filter(offer => offer !== last),
    )
    return last.takeBack()
  }
}

interface Manager {
  pending: ReadonlyMap<string, UndoToast>
  show: ShowUndoToast
}
const managers = new WeakMap<AppState, Manager>()
/** Lists the closed panes that a toast offers to bring back at the moment. */
export const listPanesToUndo = (state: AppState): PaneRuntime[] =>
  [...(managers.get(state)?.pending.values() ?? [])].flatMap(({ panes = [] }) => panes)

/** Returns a function that shows a toast with an Undo button for ten seconds. It is the same one for the whole page. */
export function createUndoToastManager(state: AppState, toasts: () => ToastQueue): ShowUndoToast {
  const known = managers.get(state) ?? createManager(state, toasts)
  managers.set(state, known)
  return known.show
}
function createManager(state: AppState, toasts: () => ToastQueue): Manager {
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
  /** Watches the toasts, because a change becomes permanent when its toast disappears for any reason. */
  function watchToasts(): void {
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
        // The backend may just be restarting, so the toast is shown again for another attempt.
        if (isPending) offer({ ...toast, id: undefined }, reason)
        else toasts().add({ ...failed, description: reason })
      }
    }
    const onClick = () => void takeBack()
    const { instead } = toast
    const other = instead && {
      label: instead.label,
      async onClick() {
        toasts().remove(id)
        try {
          await instead.run()
        } catch (error) {
          recordError(state, 'undo', error)
        }
      },
    }
    toasts().add({
      id,
      ...(failure
        ? { ...failed, description: failure }
        : { title, description, icon, color: 'primary' as const }),
      duration: toast.isLasting ? 0 : DURATION_MS,
      actions: [{ label: failure ? 'Try again' : 'Undo', onClick }, ...(other ? [other] : [])].map(
        action => ({
          ...action,
          color: 'neutral' as const,
          variant: 'outline' as const,
        }),
      ),
    })
    pending.set(id, toast)
    const shownAt = performance.now()
    // A key that is pressed much later isn't meant for a toast that has stayed.
    const isFresh = () => !toast.isLasting || performance.now() - shownAt < DURATION_MS
    noteUndoOffer(state, { isOpen: () => pending.has(id) && isFresh(), takeBack })
    if (watching) return
    watching = true
    // Detached, because the first toast may come from a component that is just closing.
    effectScope(true).run(watchToasts)
  }
  return { pending, show: toast => offer(toast) }
}
