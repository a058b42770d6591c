import { wholeFailure } from '@shared/errors.ts'
import { type Toast as KitToast, useToast } from '@nuxt/ui/composables'
import type { App, Ref } from 'vue'

export interface Toast extends KitToast {
  /** All that a failed program printed, if the description is only the end of it. The toast's details show it. */
  transcript?: string
}
type NewToast = Omit<Partial<Toast>, 'id'> & { id?: string | number }

const MAX_SHOWN = 5
const LEAVING_MS = 200
/** How long the UI library shows a toast by default, in milliseconds. */
const SHORT_MS = 5000
const MS_PER_LETTER = 60
/** For a toast that must stay from now on. With a duration of 0, the UI library would keep its old timer. */
const ENDLESS = { duration: 2 ** 31 - 1, progress: false }

/**
 * Returns how long a toast is shown. Longer texts and buttons need more time, so that the button is still there when the text was
 * read.
 */
function readingTime({ actions = [], description, title }: NewToast): Partial<Toast> {
  const letters = [title, description].reduce(
    (sum, text) => sum + (typeof text === 'string' ? text.length : 0),
    0,
  )
  const ms = letters * MS_PER_LETTER + (actions.length && SHORT_MS)
  return ms > SHORT_MS ? { duration: ms } : {}
}

/** If there are too many toasts, removes one: one that is already closing, then the oldest with a time limit, then the oldest. */
function makeRoom(shown: Toast[]): Toast[] {
  if (shown.length < MAX_SHOWN) return shown
  const closing = shown.findIndex(({ open }) => !open)
  const passing = shown.findIndex(({ duration }) => duration !== 0 && duration !== ENDLESS.duration)
  return shown.toSpliced(closing >= 0 ? closing : Math.max(passing, 0), 1)
}

export interface ToastQueue {
  readonly toasts: Ref<Toast[]>
  /** Shows a toast, or updates the one with the same id. */
  add: (toast: NewToast) => Toast
  update: (id: string | number, changes: Omit<Partial<Toast>, 'id'>) => void
  remove: (id: string | number) => void
  clear: () => void
}

/**
 * Changes the UI library's list of toasts directly. The library's own functions have errors: they add a toast one tick late, so
 * that an immediate update is lost; they don't remove a toast that was just updated; and they forget a duration that isn't
 * repeated.
 */
export function createToastQueue(toasts: Ref<Toast[]>): ToastQueue {
  let counter = 0
  const leaving = new Map<string | number, ReturnType<typeof setTimeout>>()

  function stay(id: string | number): void {
    clearTimeout(leaving.get(id))
    leaving.delete(id)
  }
  function change(id: string | number, changes: Partial<Toast>): boolean {
    if (!toasts.value.some(toast => toast.id === id)) return false
    toasts.value = toasts.value.map(toast => {
      if (toast.id !== id) return toast
      const isKept = changes.duration === 0 && toast.duration !== 0
      return { ...toast, ...changes, ...(isKept && ENDLESS), id }
    })
    return true
  }
  return {
    toasts,
    add(given) {
      const id = given.id ?? `toast-${++counter}`
      const toast = { open: true, ...readingTime(given), ...given, id } as Toast
      if (typeof toast.description === 'string') toast.description = wholeFailure(toast.description)
      stay(toast.id)
      if (!change(toast.id, toast)) toasts.value = [...makeRoom(toasts.value), toast]
      return toast
    },
    update(id, changes) {
      stay(id)
      change(id, { ...changes, open: true })
    },
    remove(id) {
      if (!change(id, { open: false }) || leaving.has(id)) return
      leaving.set(
        id,
        setTimeout(() => {
          leaving.delete(id)
          toasts.value = toasts.value.filter(toast => toast.id !== id)
        }, LEAVING_MS),
      )
    },
    clear() {
      toasts.value = []
    },
  }
}

let queue: ToastQueue | undefined

export function installToastQueue(app: App): void {
  queue = createToastQueue(app.runWithContext(() => useToast().toasts) as Ref<Toast[]>)
}

/** Returns the list of toasts. There is only one for the whole page. */
export function useToastQueue(): ToastQueue {
  if (!queue) throw new Error('The toast queue is not installed yet.')
  return queue
}
