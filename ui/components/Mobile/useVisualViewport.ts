import { useEventListener } from '@vueuse/core'
import { computed, type ComputedRef, shallowRef } from 'vue'

const OVERLAP = 50
const SHRINK = 120
const NOT_TYPED_IN = ['checkbox', 'radio', 'button', 'submit', 'file']

export interface VisibleArea {
  /** Null where the browser doesn't tell. */
  height: ComputedRef<number | null>
  offsetTop: ComputedRef<number>
  keyboardOpen: ComputedRef<boolean>
}
interface Sources {
  viewport: VisualViewport | null
  readLayoutHeight: () => number
  readLayoutWidth: () => number
  readEditableFocused: () => boolean
}

function isEditableFocused(): boolean {
  const element = document.activeElement
  if (element instanceof HTMLInputElement) return !NOT_TYPED_IN.includes(element.type)
  return (
    element instanceof HTMLTextAreaElement || (element instanceof HTMLElement && element.isContentEditable)
  )
}
const fromWindow = (): Sources => ({
  viewport: window.visualViewport,
  readLayoutHeight: () => window.innerHeight,
  readLayoutWidth: () => window.innerWidth,
  // Nobody types on the screen of a machine with a mouse.
  readEditableFocused: () => matchMedia('(pointer: coarse)').matches && isEditableFocused(),
})

/** How much of the page the keyboard on the screen leaves. */
export function useVisualViewport(sources: Partial<Sources> = {}): VisibleArea {
  const { readEditableFocused, readLayoutHeight, readLayoutWidth, viewport } = { ...fromWindow(), ...sources }
  let width = readLayoutWidth()
  let tallest = readLayoutHeight()
  const read = () => {
    const layoutHeight = readLayoutHeight()
    // Turned around, the page has another height of its own.
    tallest = readLayoutWidth() === width ? Math.max(tallest, layoutHeight) : layoutHeight
    width = readLayoutWidth()
    const height = viewport?.height ?? null
    const offsetTop = viewport?.offsetTop ?? 0
    if (height === null || viewport?.scale !== 1) return { height, offsetTop, inset: 0 }
    // Some keyboards lie over the page, others make it smaller.
    const overlap = Math.round(layoutHeight - height - offsetTop)
    const shrink = Math.round(tallest - layoutHeight)
    const shrunk = shrink >= SHRINK && readEditableFocused() ? shrink : 0
    return { height, offsetTop, inset: overlap >= OVERLAP ? overlap : shrunk }
  }
  const area = shallowRef(read())
  const update = () => (area.value = read())
  if (viewport) {
    useEventListener(viewport, ['resize', 'scroll'], update)
    // The focus moves only after the event.
    useEventListener(document, ['focusin', 'focusout'], () => setTimeout(update))
  }
  return {
    height: computed(() => area.value.height),
    offsetTop: computed(() => area.value.offsetTop),
    keyboardOpen: computed(() => area.value.inset > 0),
  }
}
