// Replaces the UI library's list of icons (vite.config.ts resolves the module to this file).
import { _api, addIcon, getIcon, type IconifyIcon, setCustomIconsLoader } from '@iconify/vue'
import { init } from 'virtual:nuxt-ui-icons'

// Icons that are named in the code are bundled. Names that are built at run time come from these complete sets, which are loaded
// when first needed, never from a server.
setCustomIconsLoader(async () => (await import('@iconify-json/lucide/icons.json')).default, 'lucide')
setCustomIconsLoader(async () => (await import('@iconify-json/catppuccin/icons.json')).default, 'catppuccin')
_api.setFetch(() => Promise.reject(new Error('Icons are bundled.')))

/** `usual`: body of an icon with the most common size. */
const packed = new Map<string, IconifyIcon & { usual?: string }>()
/** Attributes that the build removes from most icons (vite.config.ts). */
const USUAL =
  'fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round" stroke-width="2"'
const keyOf = (name: string) => name.replace(':', '-')

/**
 * Registers icons when they are first used. The UI library would register all bundled icons before the first frame, which needs
 * about twenty.
 */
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
