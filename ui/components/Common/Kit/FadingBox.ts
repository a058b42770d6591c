import { defineComponent, h, setTransitionHooks, type VNode } from 'vue'

const FADE_MS = 150

/** Turns the element of a closed dialog into a mere picture, without focus, roles and input. */
function becomePicture(box: HTMLElement): void {
  const holder = document.activeElement
  // Remove the focus before the attributes, so that the dialog can still return it.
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

// When the whole dialog is removed, Vue runs no transition, and the box would disappear at once. Move it out of the dialog before
// that. `moveBefore` keeps its scroll position and selection. Browsers without this function show no fading.
function stepAside({ el }: VNode): void {
  const { parentNode } = el as HTMLElement
  if (parentNode && 'moveBefore' in parentNode) (parentNode as Movable).moveBefore(el as HTMLElement, null)
}
function fadeAside({ el }: VNode): void {
  const box = el as HTMLElement
  if (box.isConnected && !box.inert) fade(box, () => box.remove())
}
type Movable = ParentNode & { moveBefore: (node: Node, before: Node | null) => void }

/** The box of a dialog. A closed dialog ends at once, and only a picture of it fades out. */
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
