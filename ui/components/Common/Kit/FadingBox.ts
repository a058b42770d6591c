import { defineComponent, h, setTransitionHooks, type VNode } from 'vue'

const FADE_MS = 150

/** Turns a closed dialog into an inert image of itself, without focus, roles and input. */
function becomePicture(box: HTMLElement): void {
  const holder = document.activeElement
  // Blur it before the attributes are removed: the dialog then returns the focus.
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

// Removing the whole dialog calls no transition hook and takes the box away at once. Move the box out before, which keeps its
// scroll position and selection. Browsers without `moveBefore` show no fading.
function stepAside({ el }: VNode): void {
  const { parentNode } = el as HTMLElement
  if (parentNode && 'moveBefore' in parentNode) (parentNode as Movable).moveBefore(el as HTMLElement, null)
}
function fadeAside({ el }: VNode): void {
  const box = el as HTMLElement
  if (box.isConnected && !box.inert) fade(box, () => box.remove())
}
type Movable = ParentNode & { moveBefore: (node: Node, before: Node | null) => void }

/** The box of a dialog. Closing ends the dialog at once; only its image fades out. */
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
