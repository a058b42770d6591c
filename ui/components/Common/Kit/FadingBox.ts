import { defineComponent, h, setTransitionHooks, type VNode } from 'vue'

const FADE_MS = 150

/** What is left is a picture: nobody finds it, presses it or writes in it. */
function becomePicture(box: HTMLElement): void {
  const holder = document.activeElement
  // While the box still is a dialog: as one it gives the focus back.
  if (holder instanceof HTMLElement && box.contains(holder)) holder.blur()
  for (const name of box.getAttributeNames()) if (!/^(?:class|style)$/.test(name)) box.removeAttribute(name)
  box.inert = true
}
function fade(box: HTMLElement, remove: () => void): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return remove()
  becomePicture(box)
  const fading = box.animate({ opacity: [1, 0] }, { duration: FADE_MS, easing: 'ease-in' })
  fading.finished.then(remove, remove)
}
const hooks: Parameters<typeof setTransitionHooks>[1] = {
  mode: 'default',
  persisted: false,
  beforeEnter: () => {},
  enter: () => {},
  leave: (element, remove) => fade(element as HTMLElement, remove),
  clone: () => hooks,
}

// Whoever takes away the whole dialog, not only its box, asks no hook: all that lies where it was drawn goes at once. The box
// steps aside before that, with what is scrolled and marked in it; a browser that can't do so shows no fading.
function stepAside({ el }: VNode): void {
  const { parentNode } = el as HTMLElement
  if (parentNode && 'moveBefore' in parentNode) (parentNode as Movable).moveBefore(el as HTMLElement, null)
}
function fadeAside({ el }: VNode): void {
  const box = el as HTMLElement
  if (box.isConnected && !box.inert) fade(box, () => box.remove())
}
type Movable = ParentNode & { moveBefore: (node: Node, before: Node | null) => void }

/** A dialog's box: closing ends the dialog at once, and only how it looks takes a moment to go. */
export const FadingBox = defineComponent({
  inheritAttrs: false,
  setup:
    (_, { attrs, slots }) =>
    () => {
      const own = { onVnodeBeforeUnmount: stepAside, onVnodeUnmounted: fadeAside }
      const box = h('div', { ...attrs, ...own }, slots.default?.())
      setTransitionHooks(box, hooks)
      return box
    },
})
