import { defineComponent, h, setTransitionHooks } from 'vue'

const FADE_MS = 150

/** What is left is a picture: nobody finds it, presses it or writes in it. */
function becomePicture(box: HTMLElement): void {
  for (const name of box.getAttributeNames()) if (!/^(?:class|style)$/.test(name)) box.removeAttribute(name)
  box.inert = true
}
const hooks: Parameters<typeof setTransitionHooks>[1] = {
  mode: 'default',
  persisted: false,
  beforeEnter: () => {},
  enter: () => {},
  leave(element, remove) {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return remove()
    becomePicture(element as HTMLElement)
    const fading = element.animate({ opacity: [1, 0] }, { duration: FADE_MS, easing: 'ease-in' })
    fading.finished.then(remove, remove)
  },
  clone: () => hooks,
}

/** A dialog's box: closing ends the dialog at once, and only how it looks takes a moment to go. */
export const FadingBox = defineComponent({
  inheritAttrs: false,
  setup:
    (_, { attrs, slots }) =>
    () => {
      const box = h('div', attrs, slots.default?.())
      setTransitionHooks(box, hooks)
      return box
    },
})
