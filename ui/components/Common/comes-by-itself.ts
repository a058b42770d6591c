import type { Directive } from 'vue'

/**
 * Makes an element ignore clicks for half a second. Called when it moves under a resting pointer, or gets another function there,
 * because the person may have meant the former element.
 */
export function comeByItself(element: HTMLElement): void {
  element.classList.remove('comes-by-itself')
  // Reading the layout restarts the animation.
  element.getBoundingClientRect()
  element.classList.add('comes-by-itself')
}

/** Calls `comeByItself` when the directive's value changes. The value identifies the element's position or function. */
export const vComesByItself: Directive<HTMLElement, unknown> = {
  mounted: element => element.classList.add('comes-by-itself'),
  updated(element, { oldValue, value }) {
    if (value !== oldValue) comeByItself(element)
  },
}

/** Whether the element has just come by itself, so that it still ignores clicks. */
export const hasJustCome = (element: Element): boolean => getComputedStyle(element).pointerEvents === 'none'
