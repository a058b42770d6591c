// Stands in for the kit's tooltip everywhere (vite.config.ts resolves the name to this file).
import KitTooltip from '@nuxt/ui/components/Tooltip.vue'
import {
  camelize,
  cloneVNode,
  Comment,
  defineComponent,
  Fragment,
  type FunctionalComponent,
  h,
  mergeProps,
  nextTick,
  shallowRef,
  toHandlerKey,
  type VNode,
} from 'vue'

type Attributes = Record<string, unknown>

const WAKING = ['pointermove', 'pointerdown', 'focus']
const HEARD = [...WAKING, 'pointerleave', 'blur', 'click']

const ownProps = (KitTooltip as unknown as { props: Attributes }).props
const isForTheKit = (name: string) => name !== 'class' && camelize(name) in ownProps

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
 * Nearly every button has a tooltip, and hardly any is ever looked at: the kit makes one only when somebody comes near. Until
 * then there is just the button.
 */
export default defineComponent({
  name: 'UTooltip',
  inheritAttrs: false,
  setup(_, { attrs, slots }) {
    // Whoever says when it is open, or puts it beside something else, wants all of it at once.
    if ('open' in attrs || 'reference' in attrs) return () => h(KitTooltip, attrs, slots)

    const isNear = shallowRef(false)
    const description = shallowRef<unknown>()
    let listeners: Attributes = {}
    /** In the kit's eyes the trigger, for which it takes the next element when there is nothing here. */
    const StandIn: FunctionalComponent<Attributes> = (_, { attrs: given }) => {
      listeners = given
      description.value = given['aria-describedby']
      return null
    }
    function hear(event: Event): void {
      const listener = listeners[toHandlerKey(event.type)] as ((event: Event) => void) | undefined
      if (isNear.value) listener?.(event)
      else if (WAKING.includes(event.type)) {
        isNear.value = true
        void nextTick(() => hear(event))
      }
    }
    const hearing = Object.fromEntries(HEARD.map(type => [toHandlerKey(type), hear]))

    return () => {
      const given = Object.entries(attrs)
      const forTheKit = Object.fromEntries(given.filter(([name]) => isForTheKit(name)))
      const forTheButton = Object.fromEntries(given.filter(([name]) => !isForTheKit(name)))
      return [
        isNear.value ? h(KitTooltip, forTheKit, { ...slots, default: () => h(StandIn) }) : null,
        // A menu that the button opens listens to it as well.
        decorate(
          slots.default?.() ?? [],
          mergeProps(forTheButton, hearing, {
            // By this the kit sees that the pointer has gone on to another one.
            'data-grace-area-trigger': '',
            ...(description.value !== undefined && { 'aria-describedby': description.value }),
          }),
        ),
      ]
    }
  },
})
