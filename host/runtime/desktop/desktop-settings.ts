import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { RuntimeFeatures } from '../types.ts'
import { XDisplay } from './x-display.ts'

type CornerButtons = RuntimeFeatures['cornerButtons']
const NONE: CornerButtons = { start: 0, end: 0 }
/** macOS keeps its round buttons in every window, also over a page that fills it. */
const ON_MAC: CornerButtons = { start: 3, end: 0 }

const TYPES = { string: 1, color: 2 }

/** Counts the buttons on each side of a layout such as `menu:minimize,close`. */
export function countButtons(layout: string): CornerButtons {
  const count = (side = '') =>
    side.split(',').filter(name => ['minimize', 'maximize', 'close'].includes(name.trim())).length
  const [start, end] = layout.split(':')
  return { start: count(start), end: count(end) }
}

/** Reads a string from the XSETTINGS data that a desktop provides to all windows. */
export function readDesktopSetting(data: Buffer, wanted: string): string | null {
  const little = data[0] === 0
  const short = (at: number) => (little ? data.readUInt16LE(at) : data.readUInt16BE(at))
  const long = (at: number) => (little ? data.readUInt32LE(at) : data.readUInt32BE(at))
  const padded = (length: number) => (length + 3) & ~3
  let at = 12
  for (let left = long(8); left > 0; left--) {
    const type = data[at]
    const name = data.toString('latin1', at + 4, at + 4 + short(at + 2))
    // Skips the name and the serial number of the last change.
    at += 4 + padded(short(at + 2)) + 4
    if (type === TYPES.string) {
      if (name === wanted) return data.toString('utf8', at + 4, at + 4 + long(at))
      at += 4 + padded(long(at))
    } else at += type === TYPES.color ? 8 : 4
  }
  return null
}

/** Asks the desktop for the places of window buttons; null if it doesn't provide this setting. */
const askDesktop = () =>
  XDisplay.use(async (display, screen) => {
    const owner = await display.ownerOf(await display.atom(`_XSETTINGS_S${screen}`))
    if (!owner) return null
    const settings = await display.property(owner, await display.atom('_XSETTINGS_SETTINGS'))
    return readDesktopSetting(settings, 'Gtk/DecorationLayout')
  })

/**
 * Counts the window buttons that the browser draws over our page. Our profile disables them, but the desktop's setting and the
 * person's own configuration take precedence.
 */
export async function findCornerButtons(): Promise<CornerButtons> {
  if (process.platform === 'darwin') return ON_MAC
  if (process.platform !== 'linux') return NONE
  const told = await askDesktop()
  if (told !== null) return countButtons(told)
  const home = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
  try {
    const own = readFileSync(join(home, 'gtk-3.0', 'settings.ini'), 'utf8')
    const layout = /^\s*gtk-decoration-layout\s*=\s*(.*)$/m.exec(own)?.[1]
    return layout === undefined ? NONE : countButtons(layout)
  } catch {
    return NONE
  }
}
