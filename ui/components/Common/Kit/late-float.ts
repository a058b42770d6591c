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
  /** Whether an attribute is meant for the floating element. All others go to the button. */
  isForTheKit: (name: string) => boolean
  /** Events that create the floating element. */
  wakes: string[]
  /** Further events that the UI library needs. */
  hears: string[]
  /** Ignores an event that shouldn't create the element. */
  ignores?: (event: Event) => boolean
  /** Attributes that the UI library sets on the button, with their values while nothing is open. */
  says: Attributes
  /** Default `content` options. */
  content?: Attributes
}

/** Lets a menu read its items only when it is needed, not after each change of the data. */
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
/** For components that aren't visible at startup. Their code is loaded after the first window is shown, or when needed. */
export function kitFrom(load: () => Promise<{ default: unknown }>): KitSource {
  const loaded = shallowRef<Component | null>(null)
  const source = { loaded, load: async () => (loaded.value ??= (await load()).default as Component) }
  sources.push(source)
  return source
}
export const fetchKitCode = (): Promise<unknown> => Promise.all(sources.map(({ load }) => load()))

/** Creates a tooltip or menu when the pointer or focus reaches its button, as nearly every button has one. */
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
      // With a `reference` element, the component must exist at once.
      if ('reference' in attrs || !slots.default) {
        void source?.load()
        return () => {
          const found = findKit()
          return found && h(found, attrs, slots)
        }
      }

      const isNear = shallowRef(false)
      let isMade = false
      /** The pointer or focus is at the button. Between two visits the menu keeps its items. */
      const isVisited = shallowRef(false)
      let items: unknown
      const said = shallowReactive({ ...says })
      let listeners: Attributes = {}
      /** Rendered as the trigger, to receive the attributes and listeners that the UI library has for it. */
      const StandIn: FunctionalComponent<Attributes> = (_, { attrs: given }) => {
        listeners = given
        for (const key in says) said[key] = given[key]
        return null
      }
      /** While the code is loading, prevent the browser's own context menu. */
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
          // An unmounted button that is still fading out never renders its menu.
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
          // The button may also have listeners for a menu of its own.
          decorate(slots.default?.() ?? [], mergeProps(said, forTheButton, hearing)),
        ]
      }
    },
  })
}
