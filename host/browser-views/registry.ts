import {
  ARTIFACT_PARTITION,
  BROWSER_PARTITION,
  type BrowserViewState,
  CAPTURE_VIEW,
  EXTENSION_PARTITION,
  type GuestKeys,
  isNavigableUrl,
  isPopupUrl,
  type PageDialog,
  type PageDownload,
} from '@shared/browser-views.ts'
import {
  type GuestDialog,
  type GuestDownload,
  type GuestPage,
  type Off,
  type Runtime,
  schemeAddressOf,
} from '../runtime/index.ts'
import { ConsoleBuffer } from './console-buffer.ts'
import { DownloadLeave, sourceOf } from './download-leave.ts'
import { rest } from './waits.ts'

export interface RegisteredView {
  browserId: string
  guest: GuestPage
  console: ConsoleBuffer
  /** The first open dialog of the page. */
  dialog: PageDialog | null
  leave: DownloadLeave
  /** The page that opened this popup; it is shown again when the popup closes. */
  opener: RegisteredView | null
  opened: GuestPage | null
  /** The window that a script or a plain link of the page is opening. `isOver`: it communicates with the page, as for signing in. */
  opening: { url: string; isOver: boolean } | null
  isGone: boolean
}
export interface BrowserViewNews {
  state: (state: BrowserViewState) => void
  dialog: (dialog: PageDialog) => void
  dialogClosed: (closed: { browserId: string; id: number }) => void
  download: (download: PageDownload) => void
  shortcut: (keys: GuestKeys & { browserId: string }) => void
  /** Artifacts can't navigate to other sites, so the page that embeds them may open the URL beside them. */
  openExternal: (wish: { browserId: string | null; guestId: number; url: string }) => void
}

interface GuestWish {
  url: string
  userGesture: boolean
  hasOpener: boolean
  /** The link was opened by a frame that shows another site than the page. */
  isOfOtherSite: boolean
}

const ATTACH_MS = 10_000
const WINDOW_MS = 5000

export class BrowserViewRegistry {
  private readonly views = new Map<string, RegisteredView>()

  constructor(
    private readonly runtime: Pick<Runtime, 'guest' | 'onGuest'>,
    private readonly news: BrowserViewNews,
  ) {
    // Frames of extensions aren't browser panes, but the app's shortcuts work in them, too. Their id is their token.
    runtime.onGuest(guest => {
      if (guest.partition !== EXTENSION_PARTITION) return
      guest.on('shortcut', (keys: GuestKeys) =>
        news.shortcut({ ...keys, browserId: new URL(guest.state().url).host }),
      )
    })
  }

  get(browserId: string): RegisteredView {
    const view = this.views.get(browserId)
    if (!view) throw new Error(`Browser ${browserId} is not open; open a browser pane first`)
    return view
  }
  stateOf({ browserId, guest, opener }: RegisteredView): BrowserViewState {
    const state = guest.state()
    // Text that was entered in the page below a popup would be lost with the pane, too.
    return { browserId, ...state, written: state.written || opener?.guest.state().written === true }
  }

  /** Waits for the embedded page, as the request can arrive before it. */
  private meet(guestId: number): Promise<GuestPage | null> {
    const known = this.runtime.guest(guestId)
    if (known) return Promise.resolve(known)
    return new Promise(resolve => {
      const end = (guest: GuestPage | null) => {
        off()
        clearTimeout(late)
        resolve(guest)
      }
      const off = this.runtime.onGuest(guest => guest.id === guestId && end(guest))
      const late = setTimeout(() => end(null), ATTACH_MS)
    })
  }
  async attach(browserId: string, guestId: number, url: string): Promise<BrowserViewState> {
    const guest = await this.meet(guestId)
    if (!guest || ![BROWSER_PARTITION, ARTIFACT_PARTITION].includes(guest.partition))
      throw new Error('Not a browser pane of the app window')
    const known = this.views.get(browserId)
    if (known?.guest === guest) return this.stateOf(known)
    const isArtifact = guest.partition === ARTIFACT_PARTITION
    if (url && !(isArtifact ? /^orvo-artifact:\/\/./.test(url) : isNavigableUrl(url)))
      throw new Error(`Cannot open ${url}`)
    const view = this.show(browserId, guest, null)
    // Errors are shown in the pane and added to the page's console messages.
    if (url) guest.navigate(url).catch(() => {})
    return this.stateOf(view)
  }
  private show(browserId: string, guest: GuestPage, opener: RegisteredView | null): RegisteredView {
    const leave = new DownloadLeave(guest, !browserId.startsWith(CAPTURE_VIEW), name =>
      this.news.download({
        browserId,
        id: 'more',
        name,
        state: 'asking',
        received: 0,
        total: null,
        path: null,
      }),
    )
    const view: RegisteredView = {
      browserId,
      guest,
      console: new ConsoleBuffer(),
      dialog: null,
      leave,
      opener,
      opened: null,
      opening: null,
      isGone: false,
    }
    this.views.set(browserId, view)
    this.wire(view)
    return view
  }
  /** Answers the action `placeWindow`. */
  placeWindow(view: RegisteredView, url: string): { value: boolean; text?: string } {
    const { guest, opening } = view
    view.opening = null
    if (opening?.url === url) return { value: opening.isOver }
    const address = schemeAddressOf(url)
    // A web page can't lead to a local file, but a local page can.
    const isAllowed =
      isPopupUrl(address) || (isNavigableUrl(address) && guest.state().url.startsWith('file:'))
    return { value: false, ...(isAllowed && guest.mayOpenTab() && { text: address }) }
  }
  /**
   * Shows the popup that a page has opened in place of the page, until it closes. False if there is none, or if nobody asked for it:
   * an advertisement in the page could otherwise take what the person is typing there.
   */
  async showOpened(view: RegisteredView): Promise<boolean> {
    for (const until = Date.now() + WINDOW_MS; !view.opened && Date.now() < until;) await rest(20)
    const isFree = !view.opener && this.views.get(view.browserId) === view
    const isWanted = view.guest.takeWindowWish()
    if (!view.opened || !isFree || !isWanted) return false
    this.news.state(this.stateOf(this.show(view.browserId, view.opened, view)))
    return true
  }
  private isShown(view: RegisteredView): boolean {
    const top = this.views.get(view.browserId)
    return top === view || top?.opener === view
  }

  private wire(view: RegisteredView): void {
    const { browserId, console, guest } = view
    const offs: Off[] = []
    /** Listens to an event of the page. It is ignored after another page has taken over the pane. */
    const hear = <Detail>(event: Parameters<GuestPage['on']>[0], take: (detail: Detail) => void) =>
      offs.push(guest.on(event, (detail: never) => this.isShown(view) && take(detail)))
    const fail = (message: string) => console.push({ level: 'error', message, at: Date.now() })
    const tellState = () => {
      if (this.views.get(browserId) === view) this.news.state(this.stateOf(view))
    }

    hear('state', tellState)
    hear('console', ({ level, source, text }: { level: string; text: string; source?: string }) =>
      console.push({ level, message: text, ...(source && { source }), at: Date.now() }),
    )
    hear('loadFailed', ({ error, url }: { url: string; error: string }) => {
      if (error !== 'ERR_ABORTED') fail(`Failed to load ${url}: ${error || 'the page could not be shown'}`)
    })
    hear('gone', () => {
      fail('Page crashed: its process ended')
      tellState()
    })
    hear('openUrl', ({ url, userGesture, hasOpener, isOfOtherSite }: GuestWish) => {
      if (!isPopupUrl(url)) return
      const isArtifact = guest.partition === ARTIFACT_PARTITION
      const isOver = hasOpener && !isArtifact && !view.opener && !view.opened
      // A frame of another site, perhaps an advertisement, must not replace the page around it.
      if (isOfOtherSite && !isOver) return
      view.opening = { url, isOver }
      if (isArtifact) {
        if (userGesture) this.news.openExternal({ browserId, guestId: guest.id, url })
      } else if (!isOver) (view.opened ?? guest).navigate(url).catch(() => {})
    })
    hear('dialog', ({ url, ...dialog }: GuestDialog) => {
      if (browserId.startsWith(CAPTURE_VIEW)) return void guest.answerDialog(dialog.id, false).catch(() => {})
      view.dialog = { ...dialog, browserId, source: sourceOf(url) }
      this.news.dialog(view.dialog)
    })
    hear('dialogClosed', (id: number) => {
      view.dialog = null
      this.news.dialogClosed({ browserId, id })
      if (view.opener?.dialog) this.news.dialog(view.opener.dialog)
    })
    hear('opened', (opened: GuestPage) => {
      view.opened = opened
      void opened.destroyed.then(() => view.opened === opened && (view.opened = null))
    })
    hear('shortcut', (keys: GuestKeys) => this.news.shortcut({ ...keys, browserId }))
    // A download goes on after its page is gone, also when the window is reloaded. Closing Orvo would end it, so it is still told.
    guest.on('download', (download: GuestDownload) => this.news.download({ ...download, browserId }))
    void guest.destroyed.then(() => {
      offs.forEach(off => off())
      view.isGone = true
      if (this.views.get(browserId) !== view) return
      const { dialog, opener } = view
      if (dialog) this.news.dialogClosed({ browserId, id: dialog.id })
      if (!opener || opener.isGone) return void this.views.delete(browserId)
      this.views.set(browserId, opener)
      this.news.state(this.stateOf(opener))
      if (opener.dialog) this.news.dialog(opener.dialog)
    })
  }
}
