// Replaces the UI library's list of icons (vite.config.ts resolves the module to this file).
import { _api, addIcon, getIcon, type IconifyIcon, setCustomIconsLoader } from '@iconify/vue'
import { init } from 'virtual:nuxt-ui-icons'

// Icons that are named in the code are included in the build. If a name is built at run time, the icon comes from one of these
// complete sets. They are loaded when they are first needed, and never from a server.
setCustomIconsLoader(async () => (await import('@iconify-json/lucide/icons.json')).default, 'lucide')
setCustomIconsLoader(async () => (await import('@iconify-json/catppuccin/icons.json')).default, 'catppuccin')
_api.setFetch(() => Promise.reject(new Error('Icons are bundled.')))

/** Icons from the build. `usual` is the drawing of an icon that has the most common size. */
const packed = new Map<string, IconifyIcon & { usual?: string }>()
/** Most icons have these attributes. The build removes them to save space (vite.config.ts). */
const USUAL =
  'fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round" stroke-width="2"'
const keyOf = (name: string) => name.replace(':', '-')

/**
 * Returns an icon, and registers it when it is first used. The UI library would register all icons before the first frame, which
 * needs only about twenty.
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
