import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserPipe, Params } from './browser/browser-pipe.ts'
import { Downloads } from './downloads.ts'
import { Guest } from './guest.ts'
import { FILE_ORIGIN, schemeAddressOf } from './private-addresses.ts'
import type { GuestPage, Off } from './types.ts'
import type { Target } from './windows.ts'

const EMBEDDED_LOOK_MS = 50

/** Embedded pages. The page starts each at an address that names its number: `about:blank#g17,persist:browser`. */
export class GuestPages {
  private readonly byTarget = new Map<string, Guest>()
  private readonly coming = new Set<string>()
  private readonly events = new EventEmitter()

  private readonly downloads: Downloads
  /** Windows that pages opened have no number from our page; theirs lie below zero. */
  private lastWindow = 0

  constructor(
    private readonly pipe: BrowserPipe,
    userDataDir: string,
    private readonly focusMoved = () => {},
  ) {
    const { root } = pipe
    this.downloads = new Downloads(root, join(userDataDir, 'downloads'), frame => {
      const guest = [...this.byTarget.values()].find(one => one.holds(frame))
      return guest && (download => guest.tell('download', download))
    })
    const meet = ({ targetInfo }: Params) => {
      const { targetId, type, url, openerId, openerFrameId } = targetInfo as Target & Record<string, string>
      const known = this.byTarget.get(targetId)
      if (known) return known.refresh()
      if (this.coming.has(targetId)) return
      // A window that a page opened may have any address, so it never gets its store by that.
      const opener = openerId
        ? [...this.byTarget.values()].find(one => one.holds(openerId) || one.holds(openerFrameId ?? ''))
        : undefined
      const [, id, partition = ''] = (!openerId && /^about:blank#g(\d+)(?:,(.*))?$/.exec(url)) || []
      if (!id && !opener) return
      this.coming.add(targetId)
      this.isEmbedded(targetId, type)
        .then(isOurs =>
          !isOurs
            ? undefined
            : opener
              ? this.adoptWindow(targetId, opener)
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
   * While the window is busy a page has its address before its frame takes it in. Until then the browser counts it among
   * other things, and doesn't tell when that changes.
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
    await guest.start()
    this.byTarget.set(targetId, guest)
    this.events.emit('guest', guest)
  }

  private async adoptWindow(targetId: string, opener: Guest): Promise<void> {
    const session = await this.pipe.attach(targetId)
    const { partition } = opener
    const guest = new Guest(--this.lastWindow, partition, targetId, session, this.pipe, this.downloads, true)
    // It may close at any time.
    this.byTarget.set(targetId, guest)
    guest.on('focusMoved', this.focusMoved)
    await guest.start()
    opener.tell('opened', guest)
    void guest.destroyed.then(() => opener.refresh())
  }

  /** An embedded page may not go there itself; whoever shows it can open the address elsewhere. */
  handOn(targetId: string, url: string): void {
    this.byTarget.get(targetId)?.wantsToOpen(url)
  }
  /**
   * Whether somebody has asked for that file, or a page beside or above it shows it in a frame. An agent that may look at
   * the pages of one folder would else write one that frames any file of the person's.
   */
  isLedToFile(frame: string, url: string): boolean {
    const guest = this.byTarget.get(frame)
    if (guest) return guest.ledTo === url
    const around = [...this.byTarget.values()].find(one => one.holds(frame))
    const page = around?.state().url ?? ''
    return page.startsWith(FILE_ORIGIN) && schemeAddressOf(url).startsWith(new URL('.', page).href)
  }
  /** Whether the person is in one of them. A page that hangs answers nothing, so the first that has the focus is enough. */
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
