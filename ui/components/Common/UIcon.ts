// Stands in for the kit's icon everywhere (vite.config.ts resolves the name to this file).
import { buildIcon, getIcon } from '@iconify/vue'
import KitIcon from '@nuxt/ui/components/Icon.vue'
import { type FunctionalComponent, h } from 'vue'

type IconProps = InstanceType<typeof KitIcon>['$props']

/** The screen holds hundreds of icons, but only of some kinds. */
const drawings = new Map<string, Record<string, unknown>>()

function findDrawing(name: string): Record<string, unknown> | undefined {
  const known = drawings.get(name)
  if (known) return known
  const icon = getIcon(name.replace(/^i-/, ''))
  // Names within a drawing must differ each time.
  if (!icon || icon.body.includes(' id="')) return undefined
  const { attributes, body } = buildIcon(icon)
  const drawing = { ...attributes, 'aria-hidden': true, role: 'img', innerHTML: body }
  drawings.set(name, drawing)
  return drawing
}

/** Draws what is known by now at once; the kit does the rest, such as icons that come later. */
const UIcon: FunctionalComponent<IconProps> = props => {
  const { name, size, mode, customize } = props
  const drawing = typeof name === 'string' && !mode && !customize ? findDrawing(name) : undefined
  if (!drawing) return h(KitIcon, props)
  const classes = `iconify iconify--${String(name).replace(/^i-/, '').split(/[-:]/)[0]}`
  return h('svg', { ...drawing, class: classes, ...(size && { width: size, height: size }) })
}
UIcon.props = ['name', 'mode', 'size', 'customize']
export default UIcon
