// Replaces the UI library's icon (vite.config.ts resolves the name to this file).
import { buildIcon } from '@iconify/vue'
import KitIcon from '@nuxt/ui/components/Icon.vue'
import { type FunctionalComponent, h, type VNode } from 'vue'
import { findIcon } from '@/platform/icons.ts'

type IconProps = InstanceType<typeof KitIcon>['$props']
type Attributes = Record<string, string>
type Shape = [tag: string, attributes: Attributes, shapes: Shape[]]

/** Parsed icons by name. A page has hundreds of icons of a few kinds, and parsing their markup each time is slow. */
const drawings = new Map<string, { attributes: Attributes; shapes: Shape[] }>()

const TAG = /<(?:\/(\w+)|(\w+)((?:\s+[\w:-]+="[^"&]*")*)\s*(\/?))>/y

/** Parses an icon's markup. Returns null if it contains anything but plain shapes. */
function readShapes(body: string): Shape[] | null {
  const top: Shape[] = []
  const open: Shape[] = []
  for (TAG.lastIndex = 0; TAG.lastIndex < body.length;) {
    const [, ended, tag, attributes, isEmpty] = TAG.exec(body) ?? []
    if (ended) {
      if (open.pop()?.[0] !== ended) return null
      continue
    }
    if (!tag) return null
    const pairs = [...attributes!.matchAll(/([\w:-]+)="([^"]*)"/g)].map(([, name, value]) => [name!, value!])
    const shape: Shape = [tag, Object.fromEntries(pairs), []]
    ;(open.at(-1)?.[2] ?? top).push(shape)
    if (!isEmpty) open.push(shape)
  }
  return open.length ? null : top
}
const draw = (shapes: Shape[]): VNode[] =>
  shapes.map(([tag, attributes, inner]) => h(tag, attributes, draw(inner)))

function findDrawing(name: string) {
  const known = drawings.get(name)
  if (known) return known
  const icon = findIcon(name.replace(/^i-/, ''))
  // Ids must be unique in the page, so an icon that contains ids can't be drawn several times from the same data.
  if (!icon || icon.body.includes(' id="')) return undefined
  const { attributes, body } = buildIcon(icon)
  const shapes = readShapes(body)
  if (!shapes) return undefined
  const drawing = { attributes: { ...attributes, role: 'img' }, shapes }
  drawings.set(name, drawing)
  return drawing
}

/** Renders an icon directly if it is loaded. For all other cases, such as loading it, uses the UI library's component. */
const UIcon: FunctionalComponent<IconProps> = (props, { attrs }) => {
  const { name, size, mode, customize } = props
  const drawing = typeof name === 'string' ? findDrawing(name) : undefined
  // A labelled icon has a meaning of its own, so expose it to screen readers.
  const hidden = { 'aria-hidden': attrs['aria-label'] ? 'false' : 'true' } as const
  if (!drawing || mode || customize) return h(KitIcon, { ...props, ...hidden })
  const classes = `iconify iconify--${String(name).replace(/^i-/, '').split(/[-:]/)[0]}`
  const attributes = {
    ...drawing.attributes,
    ...hidden,
    class: classes,
    ...(size && { width: size, height: size }),
  }
  return h('svg', attributes, draw(drawing.shapes))
}
UIcon.props = ['name', 'mode', 'size', 'customize']
export default UIcon
