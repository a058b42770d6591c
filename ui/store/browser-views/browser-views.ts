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

// Web pages live in one layer of the window, not in their panes: moving a frame in the document would reload it. The pane only
// reserves the space, and the page is placed over it.

export interface BrowserViewHostEntry {
  wrapper: HTMLElement
  ready: Promise<BrowserViewState>
  abort: (reason: Error) => void
  /** Resolves once the page is ready, or rejects if `abort` is called before that. */
  settled: Promise<BrowserViewState>
}

const defaultBrowserViewSize = { width: 1280, height: 800 }
const ATTACH_MS = 15_000
/**
 * CSS `clip-path` of a hidden page, so that it isn't drawn. While a screenshot is taken, `--unseen` makes the page visible behind
 * the panes.
 */
export const UNSEEN = 'var(--unseen, inset(100%))'

const browserViewEntries = shallowReactive(new Map<string, BrowserViewHostEntry>())
export const browserViewStates = shallowReactive(new Map<string, BrowserViewState>())
/** The web page or artifact whose pane the person has used last, or that an agent has opened since. */
export const activeBrowserViewId = ref('')
/** By browser id, the name of the agent that is using the web page. */
export const browserViewAgentLabels = shallowReactive(new Map<string, string>())
export const browserViewDialogs = shallowReactive(new Map<string, PageDialog>())
export const browserViewDownloads = shallowReactive(new Map<string, readonly PageDownload[]>())

/** Returns the functions that show web pages. Null if this device can't do that, such as a phone. */
export const getBrowserViewApi = (): BrowserViewApi | null => getActivePlatformAdapter().browserView ?? null
export const getBrowserViewEntry = (browserId: string): BrowserViewHostEntry | undefined =>
  browserViewEntries.get(browserId)
/** Moves the focus to a web page. Focusing its pane isn't enough, because the page is elsewhere in the document. */
export function focusBrowserView(browserId: string): void {
  const frame = browserViewEntries.get(browserId)?.wrapper.lastElementChild
  if (frame instanceof HTMLElement) frame.focus()
}

function getBrowserViewLayer(): HTMLElement {
  const known = document.querySelector<HTMLElement>('[data-browser-view-layer]')
  if (known) return known
  const layer = document.createElement('div')
  layer.dataset.browserViewLayer = ''
  // The pages' layer is inside `main`, so that menus and dialogs appear above the pages.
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
  // A URL that can't be opened would cause an error. Start with an empty page instead, so that the person can enter another URL.
  const first = kind === 'browser' && !isNavigableUrl(url) ? '' : url
  const { element, ready } = api.createView(browserId, first, kind, (address, isInFront) => {
    void import('./open-page-tab.ts').then(({ openPageTab }) => openPageTab(api, address, isInFront))
  })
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

/** Returns the page with this id, and creates it if needed. An existing page keeps its URL and kind. */
export async function ensureBrowserView(
  api: BrowserViewApi,
  browserId: string,
  url: string,
  kind: BrowserViewKind = 'browser',
): Promise<BrowserViewState> {
  watchBrowserViews(api)
  // The application shell may have been rendered again. The old page is then no longer in the document, and is replaced.
  if (browserViewEntries.get(browserId)?.wrapper.isConnected === false) disposeBrowserView(browserId)
  let entry = browserViewEntries.get(browserId)
  if (!entry) {
    const made = (entry = createEntry(api, browserId, url, kind))
    browserViewEntries.set(browserId, made)
    const late = setTimeout(() => made.abort(new Error('The browser view did not open in time')), ATTACH_MS)
    // Removes a page that couldn't be opened, so that the next call creates it again.
    const drop = () => browserViewEntries.get(browserId) === made && disposeBrowserView(browserId)
    made.settled.catch(drop).finally(() => clearTimeout(late))
  }
  const state = await entry.settled
  if (!browserViewStates.has(browserId) && browserViewEntries.get(browserId) === entry)
    browserViewStates.set(browserId, state)
  return state
}

/** Mutes a page whose pane was closed. The page is kept for a while, because the pane may be opened again. */
export function muteBrowserView(browserId: string, isMuted: boolean): void {
  const frames = browserViewEntries.get(browserId)?.wrapper.querySelectorAll('controlledframe') ?? []
  for (const frame of frames)
    (frame as Element & { setAudioMuted?: (isMuted: boolean) => void }).setAudioMuted?.(isMuted)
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
  entry?.wrapper.remove()
  entry?.abort(new Error('The browser view was closed before it loaded'))
}
