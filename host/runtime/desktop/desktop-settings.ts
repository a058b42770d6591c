import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { RuntimeFeatures } from '../types.ts'
import { XDisplay } from './x-display.ts'

type CornerButtons = RuntimeFeatures['cornerButtons']
const NONE: CornerButtons = { start: 0, end: 0 }

const TYPES = { string: 1, color: 2 }

/** From the desktop's notation: what stands left and right, as `menu:minimize,close`. */
export function countButtons(layout: string): CornerButtons {
  const count = (side = '') =>
    side.split(',').filter(name => ['minimize', 'maximize', 'close'].includes(name.trim())).length
  const [start, end] = layout.split(':')
  return { start: count(start), end: count(end) }
}

/** One text from the list of settings that a desktop offers to all its windows. */
export function readDesktopSetting(data: Buffer, wanted: string): string | null {
  const little = data[0] === 0
  const short = (at: number) => (little ? data.readUInt16LE(at) : data.readUInt16BE(at))
  const long = (at: number) => (little ? data.readUInt32LE(at) : data.readUInt32BE(at))
  const padded = (length: number) => (length + 3) & ~3
  let at = 12
  for (let left = long(8); left > 0; left--) {
    const type = data[at]
    const name = data.toString('latin1', at + 4, at + 4 + short(at + 2))
    // Behind the name stands when the setting was last changed.
    at += 4 + padded(short(at + 2)) + 4
    if (type === TYPES.string) {
      if (name === wanted) return data.toString('utf8', at + 4, at + 4 + long(at))
      at += 4 + padded(long(at))
    } else at += type === TYPES.color ? 8 : 4
  }
  return null
}

/** Null where the desktop tells its windows nothing of this. */
const askDesktop = () =>
  XDisplay.use(async (display, screen) => {
    const owner = await display.ownerOf(await display.atom(`_XSETTINGS_S${screen}`))
    if (!owner) return null
    const settings = await display.property(owner, await display.atom('_XSETTINGS_SETTINGS'))
    return readDesktopSetting(settings, 'Gtk/DecorationLayout')
  })

/**
 * The browser would draw window buttons of its own over our page. Its settings say that there are none, but a desktop
 * that tells all windows what it wishes is heard first, and so is the person's own file.
 */
export async function findCornerButtons(): Promise<CornerButtons> {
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
