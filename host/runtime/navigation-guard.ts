import type { BrowserSession } from './browser/browser-pipe.ts'
import { FILE_ORIGIN, schemeOfHost } from './private-addresses.ts'
import type { Initiator } from './types.ts'

/**
 * Decides where a page may lead its frame. What an extension or an artifact shows could otherwise leave with all that it
 * has seen, and a foreign site would stand in its place.
 */
export class NavigationGuard {
  /** The private origin at which a frame began. */
  private readonly homes = new Map<string, string>()

  constructor(
    root: BrowserSession,
    private readonly isLedToFile: (frame: string, url: string) => boolean,
  ) {
    root.on('Target.targetDestroyed', ({ targetId }) => {
      // The target of an inner frame may go while the frame stays.
      if (!this.homes.get(String(targetId))?.startsWith('orvo-ext:')) this.homes.delete(String(targetId))
    })
  }

  mayGo(frame: string, { kind, origin }: Initiator, url: string): boolean {
    const { host } = new URL(url)
    const to = schemeOfHost(host)
    const home = this.homes.get(frame)
    // Whoever shows an extension makes a new frame for whatever comes next.
    if (home?.startsWith('orvo-ext:') || origin.startsWith('orvo-ext:')) return false
    const target = to && `${to.scheme}://${to.authority}`
    if (home) return target === home
    // As in any browser, no page of the web opens a file.
    if (to?.scheme === 'file') {
      const isFile = origin === FILE_ORIGIN
      return (isFile && kind === 'guest') || ((isFile || kind !== 'frame') && this.isLedToFile(frame, url))
    }
    if (to?.scheme !== 'orvo-artifact' && to?.scheme !== 'orvo-ext') return !to || kind !== 'guest'
    // Ours begin in a frame of their own: neither a page of the web nor our window itself becomes one.
    if (kind === 'window') return false
    if (kind === 'guest' && (to.scheme === 'orvo-ext' || !origin.startsWith('about:'))) return false
    this.homes.set(frame, target!)
    return true
  }
}
