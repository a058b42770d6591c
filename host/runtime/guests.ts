import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { BROWSER_PARTITION, EXTENSION_PARTITION } from '@shared/browser-views.ts'
import type { BrowserPipe, Params } from './browser/browser-pipe.ts'
import { Downloads } from './downloads.ts'
import { Guest } from './guest.ts'
import type { AuthAnswer } from './interception.ts'
import { FILE_ORIGIN, schemeAddressOf } from './private-addresses.ts'
import type { GuestPage, Off } from './types.ts'
import type { Target } from './windows.ts'

const EMBEDDED_LOOK_MS = 50

/**
 * The embedded pages. Each starts at a URL with its id and partition: `about:blank#g17,persist:browser`. Only the frames of
 * extensions start at their own URL, as our page talks to them directly.
 */
export class GuestPages {
  private readonly byTarget = new Map<string, Guest>()
  private readonly coming = new Set<string>()
  private readonly events = new EventEmitter()

  private readonly downloads: Downloads
  /** Popups and extension frames have no id from our page, so they get negative ones. */
  private lastUnnamed = 0

  constructor(
    private readonly pipe: BrowserPipe,
    userDataDir: string,
    private readonly focusMoved = () => {},
    private readonly fullScreen = (_isFull: boolean) => {},
  ) {
    const { root } = pipe
    this.downloads = new Downloads(root, join(userDataDir, 'downloads'), frame => {
      const guest = this.around(frame)
      return guest && (download => guest.tell('download', download))
    })
    const meet = ({ targetInfo }: Params) => {
      const { targetId, type, url, openerId, openerFrameId } = targetInfo as Target & Record<string, string>
      const known = this.byTarget.get(targetId)
      if (known) return known.refresh()
      if (this.coming.has(targetId)) return
      // A popup may have any URL, so its partition is never taken from that.
      const opener = openerId
        ? [...this.byTarget.values()].find(one => one.holds(openerId) || one.holds(openerFrameId ?? ''))
        : undefined
      const [, id, partition = ''] = (!openerId && /^about:blank#g(\d+)(?:,(.*))?$/.exec(url)) || []
      const isExtension = !openerId && schemeAddressOf(url).startsWith('orvo-ext:')
      if (!id && !opener && !isExtension) return
      this.coming.add(targetId)
      this.isEmbedded(targetId, type)
        .then(isOurs =>
          !isOurs
            ? undefined
            : opener
              ? this.adoptWindow(targetId, opener)
              : isExtension
                ? this.adopt(targetId, --this.lastUnnamed, EXTENSION_PARTITION)
                : this.adopt(targetId, Number(id), decodeURIComponent(partition)),
        )
        .catch(error => console.error('[window] guest page lost:', error))
        .finally(() => this.coming.delete(targetId))
    }
    root.on('Target.targetCreated', meet)
    root.on('Target.targetInfoChanged', meet)
    root.on('Target.targetDestroyed', ({ targetId }) => {
      this.byTarget.get(String(targetId))?.markDestroyed()
      this.byTarget.delete(String(targetId))
    })
  }

  /**
   * Whether a target is an embedded page. If the window is busy, a page has its URL before its frame attaches it. Until then the
   * browser lists it with type "other", and doesn't report the change.
   */
  private async isEmbedded(targetId: string, type: string): Promise<boolean> {
    while (type === 'other') {
      await delay(EMBEDDED_LOOK_MS)
      const found = await this.pipe.root
        .send<{ targetInfo: Target }>('Target.getTargetInfo', { targetId })
        .catch(() => null)
      if (!found) return false
      ;({ type } = found.targetInfo)
    }
    return type === 'webview'
  }

  private async adopt(targetId: string, id: number, partition: string): Promise<void> {
    const [session] = await Promise.all([this.pipe.attach(targetId), this.downloads.prepare()])
    const guest = new Guest(id, partition, targetId, session, this.pipe, this.downloads)
    guest.on('focusMoved', this.focusMoved)
    guest.on('fullScreen', this.fullScreen)
    await guest.start()
    this.byTarget.set(targetId, guest)
    this.events.emit('guest', guest)
  }

  private async adoptWindow(targetId: string, opener: Guest): Promise<void> {
    const session = await this.pipe.attach(targetId)
    const { partition } = opener
    const guest = new Guest(--this.lastUnnamed, partition, targetId, session, this.pipe, this.downloads, true)
    // The page is registered before it is ready, as it may close at any time.
    this.byTarget.set(targetId, guest)
    guest.on('focusMoved', this.focusMoved)
    guest.on('fullScreen', this.fullScreen)
    await guest.start()
    opener.tell('opened', guest)
    void guest.destroyed.then(() => opener.refresh())
  }

  /** Reports a URL that the embedded page may not open itself, so that it can be opened elsewhere. */
  handOn(targetId: string, url: string): void {
    this.byTarget.get(targetId)?.wantsToOpen(url)
  }
  /**
   * Whether a page may show a local file: only if a person or agent has opened it, or if it is framed by a file in the same
   * folder or above. Otherwise an agent with access to one folder could write a page that frames any of the person's files.
   */
  isLedToFile(frame: string, url: string): boolean {
    const guest = this.byTarget.get(frame)
    if (guest) return guest.ledTo === url
    const page = this.around(frame)?.loadedFrom ?? ''
    return page.startsWith(FILE_ORIGIN) && schemeAddressOf(url).startsWith(new URL('.', page).href)
  }
  /** Whether a frame may load another document now. Asks the person if that would lose something. */
  async mayLoad(frame: string, method: string): Promise<boolean> {
    return (await this.around(frame)?.mayLoad(frame, method)) ?? true
  }
  /** Asks the person for the user name and password that a site wants before it shows a document in a frame. */
  async signIn(frame: string, site: string): Promise<AuthAnswer> {
    return (await this.around(frame)?.signIn(frame, site)) ?? { response: 'Default' }
  }
  private around(frame: string): Guest | undefined {
    return [...this.byTarget.values()].find(one => one.holds(frame))
  }
  /** Call before the pages are closed, so that the person is still signed in to them after the next start. */
  async keepSignIns(): Promise<void> {
    const page = [...this.byTarget.values()].find(({ partition }) => partition === BROWSER_PARTITION)
    await page?.keepSessionCookies()
  }
  /** Whether an embedded page has the focus. A page that hangs never answers, so the first one with the focus is enough. */
  haveFocus(): Promise<boolean> {
    const asked = [...this.byTarget.values()].map(async guest => {
      if (!(await guest.evaluate('document.hasFocus()', { apart: true }))) throw new Error('elsewhere')
    })
    return Promise.any(asked).then(
      () => true,
      () => false,
    )
  }
  get(id: number): GuestPage | undefined {
    return [...this.byTarget.values()].find(guest => guest.id === id)
  }
  onGuest(listener: (guest: GuestPage) => void): Off {
    this.events.on('guest', listener)
    return () => this.events.off('guest', listener)
  }
}
