import type { Directive } from 'vue'

/** Lets an element ignore clicks for half a second. Called when it gets another place or meaning under a resting pointer. */
export function comeByItself(element: HTMLElement): void {
  element.classList.remove('comes-by-itself')
  // Reading the layout restarts the animation.
  element.getBoundingClientRect()
  element.classList.add('comes-by-itself')
}

/** Calls `comeByItself` whenever the directive's value has changed. The value says where the element is, or what it does. */
export const vComesByItself: Directive<HTMLElement, unknown> = {
  mounted: element => element.classList.add('comes-by-itself'),
  updated(element, { oldValue, value }) {
    if (value !== oldValue) comeByItself(element)
  },
}
