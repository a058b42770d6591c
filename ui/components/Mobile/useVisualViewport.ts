import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, shallowRef } from 'vue'

const OVERLAP = 50
const SHRINK = 120
const NOT_TYPED_IN = ['checkbox', 'radio', 'button', 'submit', 'file']

export interface VisibleArea {
  /** Height of the visible part; null if the browser doesn't support `visualViewport`. */
  height: ComputedRef<number | null>
  offsetTop: ComputedRef<number>
  keyboardOpen: ComputedRef<boolean>
}

function isEditableFocused(): boolean {
  // On devices with a mouse there is no on-screen keyboard.
  if (!matchMedia('(pointer: coarse)').matches) return false
  const element = document.activeElement
  if (element instanceof HTMLInputElement) return !NOT_TYPED_IN.includes(element.type)
  return (
    element instanceof HTMLTextAreaElement || (element instanceof HTMLElement && element.isContentEditable)
  )
}

/** The part of the page that the on-screen keyboard leaves visible. */
export function useVisualViewport(): VisibleArea {
  const viewport = window.visualViewport
  let width = window.innerWidth
  let tallest = window.innerHeight
  const read = () => {
    const layoutHeight = window.innerHeight
    // Turning the phone changes the height, too.
    tallest = window.innerWidth === width ? Math.max(tallest, layoutHeight) : layoutHeight
    width = window.innerWidth
    const height = viewport?.height ?? null
    const offsetTop = viewport?.offsetTop ?? 0
    if (height === null || viewport?.scale !== 1) return { height, offsetTop, inset: 0 }
    // Some on-screen keyboards cover the page, and others make it smaller. Calculate both.
    const overlap = Math.round(layoutHeight - height - offsetTop)
    const shrink = Math.round(tallest - layoutHeight)
    const shrunk = shrink >= SHRINK && isEditableFocused() ? shrink : 0
    return { height, offsetTop, inset: overlap >= OVERLAP ? overlap : shrunk }
  }
  const area = shallowRef(read())
  const update = () => (area.value = read())
  if (viewport) {
    useEventListener(viewport, ['resize', 'scroll'], update)
    // During the event, `document.activeElement` isn't updated yet.
    useEventListener(document, ['focusin', 'focusout'], () => setTimeout(update))
  }
  return {
    height: computed(() => area.value.height),
    offsetTop: computed(() => area.value.offsetTop),
    keyboardOpen: computed(() => area.value.inset > 0),
  }
}
