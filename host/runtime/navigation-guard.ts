import type { BrowserSession } from './browser/browser-pipe.ts'
import { FILE_ORIGIN, schemeOfHost } from './private-addresses.ts'
import type { Initiator } from './types.ts'

/**
 * Decides which URLs a frame may navigate to. Otherwise an extension or artifact could send data to another site through its URL,
 * or be replaced by that site.
 */
export class NavigationGuard {
  /** Private origin of each frame, which it can't leave. */
  private readonly homes = new Map<string, string>()

  constructor(
    root: BrowserSession,
    private readonly isLedToFile: (frame: string, url: string) => boolean,
  ) {
    root.on('Target.targetCreated', ({ targetInfo }) => {
      const { openerId, targetId } = targetInfo as Record<string, string>
      const home = this.homes.get(openerId ?? '')
      // A popup is closed at once, but could have sent its URL by then.
      if (home) this.homes.set(targetId!, home)
    })
    root.on('Target.targetDestroyed', ({ targetId }) => {
      // The target of a nested frame may be destroyed while the frame still exists.
      if (!this.homes.get(String(targetId))?.startsWith('orvo-ext:')) this.homes.delete(String(targetId))
    })
  }

  mayGo(frame: string, { kind, origin }: Initiator, url: string): boolean {
    const { host } = new URL(url)
    const to = schemeOfHost(host)
    const home = this.homes.get(frame)
    // Extension frames never navigate; a new frame is created instead.
    if (home?.startsWith('orvo-ext:') || origin.startsWith('orvo-ext:')) return false
    const target = to && `${to.scheme}://${to.authority}`
    if (home) return target === home
    // As in any browser, web pages can't open local files.
    if (to?.scheme === 'file') {
      const isFile = origin === FILE_ORIGIN
      return (isFile && kind === 'guest') || ((isFile || kind !== 'frame') && this.isLedToFile(frame, url))
    }
    if (to?.scheme !== 'orvo-artifact' && to?.scheme !== 'orvo-ext') return !to || kind !== 'guest'
    // Artifacts and extensions are only loaded in new frames, not in place of a web page or our own window.
    if (kind === 'window') return false
    // A new embedded page has no address yet, or an empty one.
    if (kind === 'guest' && origin && !origin.startsWith('about:')) return false
    this.homes.set(frame, target!)
    return true
  }
}
