import {
  cloneVNode,
  Comment,
  type Component,
  defineComponent,
  Fragment,
  type FunctionalComponent,
  h,
  mergeProps,
  nextTick,
  shallowReactive,
  shallowRef,
  toHandlerKey,
  type VNode,
} from 'vue'

type Attributes = Record<string, unknown>

interface Kind {
  /** Those of its attributes that aren't for the button. */
  isForTheKit: (name: string) => boolean
  /** By these events somebody comes near the button. */
  wakes: string[]
  /** These, too, the kit wants to know of. */
  hears: string[]
  /** What the kit says of itself on the button, as it is while nothing is open. */
  says: Attributes
}

/** The entries of a menu that are put together when somebody comes near it, and not for every change before. */
export const lateItems = <T>(read: () => T): T => read as T
export const readItems = <T>(items: T): T => (typeof items === 'function' ? (items as () => T)() : items)

/** Gives the attributes to the first thing in the list that can have some. */
function decorate(nodes: VNode[], attributes: Attributes): VNode[] {
  const flat = nodes.flatMap(node => (node.type === Fragment ? (node.children as VNode[]) : [node]))
  if (flat.some(({ type }) => type === Fragment)) return decorate(flat, attributes)
  const at = flat.findIndex(({ type }) => type !== Comment)
  return flat.map((node, index) => {
    if (index !== at) return node
    const decorated = cloneVNode(node, {})
    decorated.props = mergeProps(attributes, node.props ?? {})
    return decorated
  })
}

/**
 * Nearly every button has a tooltip or a menu, and hardly any is ever looked at: what floats is made only when somebody comes
 * near. Until then there is just the button.
 */
export function makeLate(name: string, kit: Component, { isForTheKit, wakes, hears, says }: Kind): Component {
  return defineComponent({
    name,
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      // Whoever puts it beside something else wants all of it at once.
      if ('reference' in attrs || !slots.default) return () => h(kit, attrs, slots)

      const isNear = shallowRef(false)
      let isMade = false
      /** Somebody is there; between two visits the menu stays as it was. */
      const isVisited = shallowRef(false)
      let items: unknown
      const said = shallowReactive({ ...says })
      let listeners: Attributes = {}
      /** In the kit's eyes the trigger, for which it takes the next element when there is nothing here. */
      const StandIn: FunctionalComponent<Attributes> = (_, { attrs: given }) => {
        listeners = given
        for (const key in says) said[key] = given[key]
        return null
      }
      function hear(event: Event): void {
        isVisited.value = event.type !== 'pointerleave'
        const listener = listeners[toHandlerKey(event.type)] as ((event: Event) => void) | undefined
        if (isMade) listener?.(event)
        else if (wakes.includes(event.type)) {
          isNear.value = true
          // What still fades away after it was closed is never drawn again.
          void nextTick(() => isMade && hear(event))
        }
      }
      const hearing = Object.fromEntries(
        [...wakes, ...hears, 'pointerleave'].map(type => [toHandlerKey(type), hear]),
      )

      return () => {
        isMade ||= isNear.value || !!attrs.open
        const given = Object.entries(attrs)
        const forTheKit = Object.fromEntries(given.filter(([key]) => isForTheKit(key)))
        if (isMade && typeof attrs.items === 'function') {
          if (!items || isVisited.value || said['data-state'] === 'open') items = readItems(attrs.items)
          forTheKit.items = items
        }
        const forTheButton = Object.fromEntries(given.filter(([key]) => !isForTheKit(key) || key in says))
        return [
          isMade ? h(kit, forTheKit, { ...slots, default: () => h(StandIn) }) : null,
          // A menu that the button opens listens to it as well.
          decorate(slots.default?.() ?? [], mergeProps(said, forTheButton, hearing)),
        ]
      }
    },
  })
}
