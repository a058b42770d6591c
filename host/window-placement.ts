import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { moveSync } from '@system/files.ts'
import type { PlacementReport } from './page-placement.ts'
import { type AppWindow, type Bounds, FIRST_BOUNDS, fitToScreen, type Runtime } from './runtime/index.ts'

const MINIMUM = { width: 1100, height: 700 }
/** Delay before saving, as moving a window causes many changes. */
const REST_MS = 500
const FIRST: Placement = { ...FIRST_BOUNDS, maximized: false }

interface Placement extends Bounds {
  maximized: boolean
}

/** Null at the first start. */
function readPlacement(profile: string): Placement | null {
  try {
    const stored = JSON.parse(readFileSync(join(profile, 'window.json'), 'utf8')) as Partial<Placement>
    const sound = [stored.x, stored.y, stored.width, stored.height].every(Number.isFinite)
    return sound ? { ...FIRST, ...stored } : null
  } catch {
    return null
  }
}

function writePlacement(profile: string, placement: Placement): void {
  const file = join(profile, 'window.json')
  writeFileSync(`${file}.new`, JSON.stringify(placement))
  moveSync(`${file}.new`, file)
}

/** Opens the main window at its last position, and saves changes of it. */
export async function createWindow(runtime: Runtime, profile: string): Promise<AppWindow> {
  let markOpened!: () => void
  const opened = new Promise<void>(resolve => (markOpened = resolve))
  let window: AppWindow | null = null
  const stored = readPlacement(profile)
  let placement = stored ?? FIRST
  let isNormal = !placement.maximized

  let written = JSON.stringify(stored)
  let rest: NodeJS.Timeout | undefined
  function write(): void {
    clearTimeout(rest)
    const now = JSON.stringify(placement)
    if (now === written) return
    try {
      writePlacement(profile, placement)
      written = now
    } catch {
      // The disk is full, for example. The place is saved at the next change; an error here would end Orvo with all that it runs.
    }
  }
  /** Saves the window's place after a delay instead of at exit, as the host may be killed. */
  function remember(now: Placement): void {
    placement = now
    clearTimeout(rest)
    rest = setTimeout(write, REST_MS)
  }

  runtime.handle('placement:opened', () => opened)
  runtime.handle('placement:report', async (from, { window: bounds, screen }: PlacementReport) => {
    if (from !== window || !isNormal) return
    remember({ ...bounds, maximized: false })
    if (!screen) return
    const fitting = fitToScreen(bounds, screen)
    if (JSON.stringify(fitting) !== JSON.stringify(bounds)) await window.setBounds(fitting)
  })

  const { maximized, ...size } = placement
  // At first, the browser and the window manager find the place: only they know the size of the window's frame.
  const main = await runtime.openWindow({ name: 'main', path: '/', size: stored && size, minimum: MINIMUM })
  window = main
  if (maximized) await main.setState('maximized')
  markOpened()

  async function look(): Promise<void> {
    const state = await main.state()
    isNormal = state === 'normal'
    if (isNormal) remember({ ...(await main.bounds()), maximized: false })
    else if (state === 'maximized') remember({ ...placement, maximized: true })
  }
  for (const event of ['resize', 'blur'] as const) main.on(event, () => void look().catch(() => {}))
  void main.closed.then(write)
  return main
}
