import { bindDesktopShortcut, grabDisplayShortcut } from '../runtime/index.ts'

/** Manages the system-wide shortcut for screenshots. */
export function createScreenshotKey(pressed: () => void): (binding: string | null) => Promise<void> {
  let release = () => {}
  let latest = 0
  return async binding => {
    const own = ++latest
    release()
    release = () => {}
    if (binding === null) return
    try {
      if (process.platform !== 'linux') throw new Error('A page has no keys of the system.')
      const letGo =
        (await grabDisplayShortcut(binding, pressed)) ??
        (await bindDesktopShortcut('screenshot', 'Take a screenshot', binding, pressed))
      // The shortcut may have been changed while the desktop was asking the person.
      if (own === latest) release = letGo
      else letGo()
    } catch (error) {
      console.warn('[screenshots]', (error as Error).message)
      throw new Error(`Could not register screenshot shortcut: ${binding}`, { cause: error })
    }
  }
}
