import { XDisplay } from './x-display.ts'

const STATE = '_NET_WM_STATE'

/** The window of one process that the person works in. */
export async function findWindow(display: XDisplay, pid: number): Promise<number | null> {
  const [active] = await display.numbers(display.root, '_NET_ACTIVE_WINDOW')
  const all = await display.numbers(display.root, '_NET_CLIENT_LIST')
  for (const window of [...(active ? [active] : []), ...all])
    // The list may name one that has just been closed.
    if ((await display.numbers(window, '_NET_WM_PID').catch(() => []))[0] === pid) return window
  return null
}

/**
 * Lets the desktop make a window as large as the screen: when the browser does it, a notice lies over the page for some
 * seconds. False where there is nobody to ask.
 */
export async function setDesktopFullscreen(pid: number, on: boolean): Promise<boolean> {
  const isSet = await XDisplay.use(async display => {
    const window = await findWindow(display, pid)
    const known = await display.numbers(display.root, '_NET_SUPPORTED')
    const fullscreen = await display.atom(`${STATE}_FULLSCREEN`)
    if (!window || !known.includes(fullscreen)) return false
    await display.tellManager(window, STATE, [on ? 1 : 0, fullscreen, 0, 1])
    return true
  })
  return isSet ?? false
}

/** The person may have left it by a key of their desktop. */
export async function isDesktopFullscreen(pid: number): Promise<boolean> {
  const isFull = await XDisplay.use(async display => {
    const window = await findWindow(display, pid)
    const fullscreen = await display.atom(`${STATE}_FULLSCREEN`)
    return window !== null && (await display.numbers(window, STATE)).includes(fullscreen)
  })
  return isFull ?? false
}
