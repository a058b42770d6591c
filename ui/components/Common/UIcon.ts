// Stands in for the kit's icon everywhere (vite.config.ts resolves the name to this file).
import { buildIcon, getIcon } from '@iconify/vue'
import KitIcon from '@nuxt/ui/components/Icon.vue'
import { type FunctionalComponent, h, type VNode } from 'vue'

type IconProps = InstanceType<typeof KitIcon>['$props']
type Attributes = Record<string, string>
type Shape = string | [tag: string, attributes: Attributes, shapes: Shape[]]

/** The screen holds hundreds of icons, but only of some kinds: reading the markup of each would take longest of all. */
const drawings = new Map<string, { attributes: Attributes; shapes: Shape[] }>()

const readShapes = (parent: Element): Shape[] =>
  [...parent.childNodes].map(node => {
    if (!(node instanceof Element)) return node.textContent ?? ''
    const attributes = Object.fromEntries([...node.attributes].map(({ name, value }) => [name, value]))
    return [node.tagName, attributes, readShapes(node)]
  })
const draw = (shapes: Shape[]): (VNode | string)[] =>
  shapes.map(shape => (typeof shape === 'string' ? shape : h(shape[0], shape[1], draw(shape[2]))))

function findDrawing(name: string) {
  const known = drawings.get(name)
  if (known) return known
  const icon = getIcon(name.replace(/^i-/, ''))
  // Names within a drawing must differ each time.
  if (!icon || icon.body.includes(' id="')) return undefined
  const { attributes, body } = buildIcon(icon)
  const sheet = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  sheet.innerHTML = body
  const drawing = {
    attributes: { ...attributes, 'aria-hidden': 'true', role: 'img' },
    shapes: readShapes(sheet),
  }
  drawings.set(name, drawing)
  return drawing
}

/** Draws what is known by now at once; the kit does the rest, such as icons that come later. */
const UIcon: FunctionalComponent<IconProps> = props => {
  const { name, size, mode, customize } = props
  const drawing = typeof name === 'string' && !mode && !customize ? findDrawing(name) : undefined
  if (!drawing) return h(KitIcon, props)
  const classes = `iconify iconify--${String(name).replace(/^i-/, '').split(/[-:]/)[0]}`
  const attributes = { ...drawing.attributes, class: classes, ...(size && { width: size, height: size }) }
  return h('svg', attributes, draw(drawing.shapes))
}
UIcon.props = ['name', 'mode', 'size', 'customize']
export default UIcon
