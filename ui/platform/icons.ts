// Stands in for the kit's list of icons (vite.config.ts resolves the name to this file).
import { _api, addIcon, getIcon, type IconifyIcon, setCustomIconsLoader } from '@iconify/vue'
import { init } from 'virtual:nuxt-ui-icons'

// The build packs the icons whose names stand in the code. Names put together at run time come from these whole
// sets, loaded when first needed, never from a server.
setCustomIconsLoader(async () => (await import('@iconify-json/lucide/icons.json')).default, 'lucide')
setCustomIconsLoader(async () => (await import('@iconify-json/catppuccin/icons.json')).default, 'catppuccin')
_api.setFetch(() => Promise.reject(new Error('Icons are bundled.')))

/** `usual` is the body of one in the size that most have. */
const packed = new Map<string, IconifyIcon & { usual?: string }>()
/** What the build leaves out of most icons (vite.config.ts). */
const USUAL =
  'fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round" stroke-width="2"'
const keyOf = (name: string) => name.replace(':', '-')

/** The kit would check and store all the packed icons before the first frame, of which some twenty are in it. */
export function findIcon(name: string): ReturnType<typeof getIcon> {
  if (!packed.size) init((packedName, icon) => packed.set(keyOf(packedName), icon))
  const icon = packed.get(keyOf(name))
  if (icon) {
    const { usual, ...rest } = icon
    const whole = usual ? { ...rest, width: 24, height: 24, body: usual } : rest
    addIcon(name, { ...whole, body: whole.body.replaceAll('~', USUAL).replaceAll("'", '"') })
  }
  return getIcon(name)
}

export default { install: () => {} }
