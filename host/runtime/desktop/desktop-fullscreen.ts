import { XDisplay } from './x-display.ts'

const STATE = '_NET_WM_STATE'

/** The active window of a process, or its first one. */
export async function findWindow(display: XDisplay, pid: number): Promise<number | null> {
  const [active] = await display.numbers(display.root, '_NET_ACTIVE_WINDOW')
  const all = await display.numbers(display.root, '_NET_CLIENT_LIST')
  for (const window of [...(active ? [active] : []), ...all])
    // The window may have been closed meanwhile.
    if ((await display.numbers(window, '_NET_WM_PID').catch(() => []))[0] === pid) return window
  return null
}

/**
 * Makes a window full screen through the window manager, as the browser would show a notice over the page. False if that isn't
 * supported.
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

/** Asks the window manager, as the person may have left full screen with a desktop shortcut. */
export async function isDesktopFullscreen(pid: number): Promise<boolean> {
  const isFull = await XDisplay.use(async display => {
    const window = await findWindow(display, pid)
    const fullscreen = await display.atom(`${STATE}_FULLSCREEN`)
    return window !== null && (await display.numbers(window, STATE)).includes(fullscreen)
  })
  return isFull ?? false
}
