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
  /** Whether an attribute is meant for the tooltip or menu. All others go to the button. */
  isForTheKit: (name: string) => boolean
  /** Events on the button that create the tooltip or menu. */
  wakes: string[]
  /** Further events that are passed on to the UI library. */
  hears: string[]
  /** Returns true for events that shouldn't create the tooltip or menu. */
  ignores?: (event: Event) => boolean
  /** Attributes that the UI library sets on the button, with their values while nothing is open. */
  says: Attributes
  /** Default for the `content` property of the UI library's component. */
  content?: Attributes
}

/** Passes a menu's entries as a function. They are computed when the menu is needed, not after each change of the data. */
export const lateItems = <T>(read: () => T): T => read as T
export const readItems = <T>(items: T): T => (typeof items === 'function' ? (items as () => T)() : items)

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

type Kit = Component | KitSource
interface KitSource {
  load: () => Promise<Component>
  loaded: ShallowRef<Component | null>
}
const sources: KitSource[] = []
/**
 * Loads a component of the UI library after the first window is shown, or as soon as it is needed. For components that aren't
 * visible at startup.
 */
export function kitFrom(load: () => Promise<{ default: unknown }>): KitSource {
  const loaded = shallowRef<Component | null>(null)
  const source = { loaded, load: async () => (loaded.value ??= (await load()).default as Component) }
  sources.push(source)
  return source
}
export const fetchKitCode = (): Promise<unknown> => Promise.all(sources.map(({ load }) => load()))

/**
 * Makes a component that creates its tooltip or menu only when the pointer or focus reaches the button. Nearly every button has
 * one, and creating all of them would be slow.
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
      // With a `reference` element there is no button whose events could create the component, so create it at once.
      if ('reference' in attrs || !slots.default) {
        void source?.load()
        return () => {
          const found = findKit()
          return found && h(found, attrs, slots)
        }
      }

      const isNear = shallowRef(false)
      let isMade = false
      /**
       * Whether the pointer or focus is at the button. While it isn't, the menu keeps its last entries and doesn't follow the
       * data.
       */
      const isVisited = shallowRef(false)
      let items: unknown
      const said = shallowReactive({ ...says })
      let listeners: Attributes = {}
      /**
       * Stands in for the button inside the UI library's component. It receives the attributes and listeners that are meant for
       * the button.
       */
      const StandIn: FunctionalComponent<Attributes> = (_, { attrs: given }) => {
        listeners = given
        for (const key in says) said[key] = given[key]
        return null
      }
      /** Handles an event again once the component's code is loaded. Prevents the browser's own context menu until then. */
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
          // If the button was removed and is only fading out, its menu is never created.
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
          // Merge the listeners, as the button may have others, for example for a menu of its own.
          decorate(slots.default?.() ?? [], mergeProps(said, forTheButton, hearing)),
        ]
      }
    },
  })
}
