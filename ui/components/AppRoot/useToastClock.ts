import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useToastQueue } from '@/platform/backend-bridge.ts'

const findList = () => document.querySelector<HTMLElement>('.velmora-toast-overlay')
const isWatched = (list: Element) => !document.hasFocus() || list.matches(':hover, :focus-within')

/** Toasts stay for this time after the pointer has last moved towards them. */
const REACHING_MS = 500
const LOOK_MS = 50
const NEARER_PX = 4

/**
 * Toasts stay while the pointer is over them or moves towards them, so that a click doesn't hit what is behind. Also resumes
 * their timers after a toast was closed by hand, because the toaster leaves them paused.
 */
export function useToastClock(): void {
  const { toasts } = useToastQueue()
  function resumeTimers(): void {
    const list = findList()
    if (list && !isWatched(list)) list.dispatchEvent(new FocusEvent('focusout'))
  }
  watch(
    () => toasts.value.length > 0,
    // Wait until the toaster has registered its listeners.
    isShown => isShown && setTimeout(resumeTimers, 100),
  )

  let lookedAt = -Infinity
  let distance = Infinity
  let timer: ReturnType<typeof setTimeout> | undefined
  function look(event: PointerEvent): void {
    const { buttons, clientX: x, clientY: y, pointerType, timeStamp } = event
    // A drag isn't meant for a toast, and would end at the event that is made below.
    if (!toasts.value.length || buttons || pointerType === 'touch' || timeStamp - lookedAt < LOOK_MS) return
    const list = findList()
    const box = list?.querySelector('li')?.getBoundingClientRect()
    if (!list || !box) return
    const before = timeStamp - lookedAt < REACHING_MS ? distance : Infinity
    lookedAt = timeStamp
    distance = Math.hypot(Math.max(box.left - x, 0, x - box.right), Math.max(box.top - y, 0, y - box.bottom))
    if (before === Infinity || before - distance < NEARER_PX) return
    // This event makes the toaster pause its timers.
    list.dispatchEvent(new PointerEvent(event.type, { clientX: x, clientY: y, pointerType }))
    clearTimeout(timer)
    timer = setTimeout(resumeTimers, REACHING_MS)
  }
  useEventListener(window, 'pointermove', look, { capture: true, passive: true })
}
