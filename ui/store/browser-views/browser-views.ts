import {
  type BrowserViewKind,
  type BrowserViewState,
  isNavigableUrl,
  type PageDialog,
  type PageDownload,
} from '@shared/browser-views.ts'
import { ref, shallowReactive } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'

// Pages of the web live in one layer of the window, whatever becomes of the panes that show them: moved in the document they
// would begin anew. A pane only keeps their place free, and they are laid over it.

export interface BrowserViewHostEntry {
  wrapper: HTMLElement
  ready: Promise<BrowserViewState>
  abort: (reason: Error) => void
  /** Whichever comes first. */
  settled: Promise<BrowserViewState>
}

const defaultBrowserViewSize = { width: 1280, height: 800 }
const ATTACH_MS = 15_000
/** Out of sight a page isn't drawn, unless somebody takes a picture of it: then it lies behind the panes for a moment. */
export const UNSEEN = 'var(--unseen, inset(100%))'

const browserViewEntries = shallowReactive(new Map<string, BrowserViewHostEntry>())
export const browserViewStates = shallowReactive(new Map<string, BrowserViewState>())
/** Which agent works in a page just now. */
export const browserViewAgentLabels = shallowReactive(new Map<string, string>())
/** What the pages have stopped for. */
export const browserViewDialogs = shallowReactive(new Map<string, PageDialog>())
/** Files that pages gave, the newest last. */
export const browserViewDownloads = shallowReactive(new Map<string, readonly PageDownload[]>())
/** The page that the person or an agent went to last. */
export const activeBrowserViewId = ref<string | null>(null)

/** Null where the window can't show pages of the web. */
export const getBrowserViewApi = (): BrowserViewApi | null => getActivePlatformAdapter().browserView ?? null
export const getBrowserViewEntry = (browserId: string): BrowserViewHostEntry | undefined =>
  browserViewEntries.get(browserId)
/** Gives the page the keyboard: it lies elsewhere in the document than its pane. */
export function focusBrowserView(browserId: string): void {
  const frame = browserViewEntries.get(browserId)?.wrapper.lastElementChild
  if (frame instanceof HTMLElement) frame.focus()
}

function getBrowserViewLayer(): HTMLElement {
  const known = document.querySelector<HTMLElement>('[data-browser-view-layer]')
  if (known) return known
  const layer = document.createElement('div')
  layer.dataset.browserViewLayer = ''
  // Among the panes, so that whatever floats over them also floats over these pages.
  const shell = document.querySelector('main') ?? document.body
  shell.append(layer)
  return layer
}

let isWatching = false
function watchBrowserViews(api: BrowserViewApi): void {
  if (isWatching) return
  isWatching = true
  void import('./browser-view-reaper.ts').then(({ useBrowserViewReaper }) => useBrowserViewReaper())
  api.onState(
    state => browserViewEntries.has(state.browserId) && browserViewStates.set(state.browserId, state),
  )
  api.onDialog(dialog => browserViewDialogs.set(dialog.browserId, dialog))
  api.onDialogClosed(({ browserId, id }) => {
    if (browserViewDialogs.get(browserId)?.id === id) browserViewDialogs.delete(browserId)
  })
  api.onDownload(download => {
    const { browserId, id } = download
    const known = browserViewDownloads.get(browserId) ?? []
    const isNew = !known.some(other => other.id === id)
    // Taken off the list, it doesn't come back at its next piece.
    if (isNew && download.received > 0 && download.state === 'running') return
    browserViewDownloads.set(
      browserId,
      isNew ? [...known, download] : known.map(other => (other.id === id ? download : other)),
    )
  })
}

export function dismissBrowserViewDownload(browserId: string, id: string): void {
  const left = browserViewDownloads.get(browserId)?.filter(download => download.id !== id)
  if (left) browserViewDownloads.set(browserId, left)
}

function createEntry(
  api: BrowserViewApi,
  browserId: string,
  url: string,
  kind: BrowserViewKind,
): BrowserViewHostEntry {
  // One that the host would refuse leaves an empty page, in which another address can be opened.
  const first = kind === 'browser' && !isNavigableUrl(url) ? '' : url
  const { element, ready } = api.createView(browserId, first, kind)
  const wrapper = document.createElement('div')
  wrapper.dataset.browserViewSlot = browserId
  const { height, width } = defaultBrowserViewSize
  wrapper.style.cssText = `position: fixed; left: 0; top: 0; width: ${width}px; height: ${height}px; clip-path: ${UNSEEN}; pointer-events: none; z-index: -1`
  wrapper.append(element)
  getBrowserViewLayer().append(wrapper)
  let abort!: (reason: Error) => void
  const aborted = new Promise<never>((_, reject) => (abort = reject))
  const settled = Promise.race([ready, aborted])
  settled.catch(() => {})
  ready.catch(() => {})
  return { wrapper, ready, abort, settled }
}

/** The page of that name, made when there is none; it keeps its address and its kind. */
export async function ensureBrowserView(
  api: BrowserViewApi,
  browserId: string,
  url: string,
  kind: BrowserViewKind = 'browser',
): Promise<BrowserViewState> {
  watchBrowserViews(api)
  // The shell may have been built anew around it.
  if (browserViewEntries.get(browserId)?.wrapper.isConnected === false) disposeBrowserView(browserId)
  let entry = browserViewEntries.get(browserId)
  if (!entry) {
    const made = (entry = createEntry(api, browserId, url, kind))
    browserViewEntries.set(browserId, made)
    const late = setTimeout(() => made.abort(new Error('The browser view did not open in time')), ATTACH_MS)
    // The next try starts anew.
    const drop = () => browserViewEntries.get(browserId) === made && disposeBrowserView(browserId)
    made.settled.catch(drop).finally(() => clearTimeout(late))
  }
  const state = await entry.settled
  if (!browserViewStates.has(browserId) && browserViewEntries.get(browserId) === entry)
    browserViewStates.set(browserId, state)
  return state
}

export function disposeBrowserView(browserId: string): void {
  const entry = browserViewEntries.get(browserId)
  for (const known of [
    browserViewEntries,
    browserViewStates,
    browserViewAgentLabels,
    browserViewDialogs,
    browserViewDownloads,
  ])
    known.delete(browserId)
  if (activeBrowserViewId.value === browserId) activeBrowserViewId.value = null
  entry?.wrapper.remove()
  entry?.abort(new Error('The browser view was closed before it loaded'))
}
