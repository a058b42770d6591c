import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AppWindow, Bounds } from './runtime/index.ts'

export const MINIMUM = { minWidth: 1100, minHeight: 700 }
const FIRST: Placement = { x: 40, y: 40, width: 1600, height: 980, maximized: false }

interface Placement extends Bounds {
  maximized: boolean
}

export function readPlacement(profile: string): Placement {
  try {
    const stored = JSON.parse(readFileSync(join(profile, 'window.json'), 'utf8')) as Partial<Placement>
    const sound = [stored.x, stored.y, stored.width, stored.height].every(Number.isFinite)
    return sound ? { ...FIRST, ...stored } : FIRST
  } catch {
    return FIRST
  }
}

/** Remembers where the window stands, shortly after it was moved or resized. */
export function keepPlacement(window: AppWindow, profile: string): void {
  let timer: NodeJS.Timeout | undefined
  async function write(): Promise<void> {
    const state = await window.state()
    if (state === 'minimized' || state === 'fullscreen') return
    const maximized = state === 'maximized'
    const bounds = maximized ? readPlacement(profile) : await window.bounds()
    const file = join(profile, 'window.json')
    writeFileSync(`${file}.new`, JSON.stringify({ ...bounds, maximized }))
    renameSync(`${file}.new`, file)
  }
  const soon = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void write().catch(() => {}), 400)
  }
  window.on('resize', soon)
  window.on('blur', soon)
  void window.closed.then(() => clearTimeout(timer))
}
