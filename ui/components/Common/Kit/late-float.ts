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
  type ShallowRef,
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
  /** Nobody has come near by these. */
  ignores?: (event: Event) => boolean
  /** What the kit says of itself on the button, as it is while nothing is open. */
  says: Attributes
  /** For all that floats of this kind, unless somebody wants it otherwise. */
  content?: Attributes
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

/** What floats, or where its code comes from. */
type Kit = Component | KitSource
interface KitSource {
  load: () => Promise<Component>
  /** Null until it is there. */
  loaded: ShallowRef<Component | null>
}
const sources: KitSource[] = []
/** For what a start never shows: its code comes when the first window stands, or when somebody is faster. */
export function kitFrom(load: () => Promise<{ default: unknown }>): KitSource {
  const loaded = shallowRef<Component | null>(null)
  const source = { loaded, load: async () => (loaded.value ??= (await load()).default as Component) }
  sources.push(source)
  return source
}
export const fetchKitCode = (): Promise<unknown> => Promise.all(sources.map(({ load }) => load()))

/**
 * Nearly every button has a tooltip or a menu, and hardly any is ever looked at: what floats is made only when somebody comes
 * near. Until then there is just the button.
 */
export function makeLate(
  name: string,
  kit: Kit,
  { content, hears, ignores, isForTheKit, says, wakes }: Kind,
): Component {
  const source = 'loaded' in kit ? kit : null
  const findKit = () => (source ? source.loaded.value : (kit as Component))
  return defineComponent({
    name,
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      // Whoever puts it beside something else wants all of it at once.
      if ('reference' in attrs || !slots.default) {
        void source?.load()
        return () => {
          const found = findKit()
          return found && h(found, attrs, slots)
        }
      }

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
      /** The browser would open a menu of its own meanwhile. */
      async function hearLater(event: Event): Promise<void> {
        let heard = event
        if (event.type === 'contextmenu') {
          if (event.defaultPrevented) return
          event.preventDefault()
          heard = new MouseEvent(event.type, event)
        }
        await source?.load()
        await nextTick()
        if (isMade) hear(heard)
      }
      function hear(event: Event): void {
        if (ignores?.(event)) return
        isVisited.value = event.type !== 'pointerleave'
        const listener = listeners[toHandlerKey(event.type)] as ((event: Event) => void) | undefined
        if (isMade) listener?.(event)
        else if (wakes.includes(event.type)) {
          isNear.value = true
          if (!findKit()) return void hearLater(event)
          // What still fades away after it was closed is never drawn again.
          void nextTick(() => isMade && hear(event))
        }
      }
      const hearing = Object.fromEntries(
        [...wakes, ...hears, 'pointerleave'].map(type => [toHandlerKey(type), hear]),
      )

      return () => {
        const isWanted = isNear.value || !!attrs.open
        const found = findKit()
        if (isWanted && !found) void source?.load()
        isMade ||= isWanted && !!found
        const given = Object.entries(attrs)
        const forTheKit = Object.fromEntries(given.filter(([key]) => isForTheKit(key)))
        if (content) forTheKit.content = { ...content, ...(attrs.content as Attributes) }
        if (isMade && typeof attrs.items === 'function') {
          if (!items || isVisited.value || said['data-state'] === 'open') items = readItems(attrs.items)
          forTheKit.items = items
        }
        const forTheButton = Object.fromEntries(given.filter(([key]) => !isForTheKit(key) || key in says))
        return [
          isMade ? h(found!, forTheKit, { ...slots, default: () => h(StandIn) }) : null,
          // A menu that the button opens listens to it as well.
          decorate(slots.default?.() ?? [], mergeProps(said, forTheButton, hearing)),
        ]
      }
    },
  })
}
