/** Messages between page and host about embedded web pages and artifacts. */

export const BROWSER_PARTITION = 'persist:browser'
export const ARTIFACT_PARTITION = 'persist:artifacts'
export const EXTENSION_PARTITION = 'extensions'
/** Id prefix of pages that are loaded only for a screenshot. Nobody sees them or could answer their dialogs. */
export const CAPTURE_VIEW = 'artifact-capture:'
export type BrowserViewKind = 'browser' | 'artifact'

const NAVIGABLE_SCHEMES = ['http:', 'https:', 'file:', 'about:']
const schemeOf = (url: string) => (URL.canParse(url) ? new URL(url).protocol : '')

/** Whether a browser pane may open this address. */
export const isNavigableUrl = (url: string): boolean => NAVIGABLE_SCHEMES.includes(schemeOf(url))
/** Whether a new window of a page may open this address. */
export const isPopupUrl = (url: string): boolean => /^https?:$/.test(schemeOf(url))

export interface BrowserViewState {
  browserId: string
  /** Empty before the first page is loaded. */
  url: string
  title: string
  loading: boolean
  /** The page crashed or failed to load, so it can't reload itself. */
  lost: boolean
  /** True if something was entered in the page since it was loaded. */
  written: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** Origins of the sites from which an artifact's page couldn't load, because the person hasn't allowed them. */
  blockedSites?: readonly string[]
}

/** A dialog of a page, which waits for the answer. */
export interface PageDialog {
  browserId: string
  id: number
  /** "signIn" asks for a user name and password. */
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' | 'signIn'
  /** Host name of the page that shows the dialog. */
  source: string
  message: string
  /** Initial text of a prompt. */
  defaultText: string
}
export interface PageDownload {
  browserId: string
  id: string
  name: string
  /** "asking" stands for a page that wants to start several downloads; `name` is the page's. */
  state: 'asking' | 'running' | 'done' | 'failed'
  received: number
  /** Null if unknown. */
  total: number | null
  /** The file's path once the download is complete. */
  path: string | null
}

/** A key event that the embedded page didn't handle. */
export type GuestKeys = Pick<
  KeyboardEvent,
  'key' | 'code' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'
>

export interface ElementTarget {
  /** An element's id in the latest snapshot, such as "e12". Takes precedence over the selector. */
  ref?: string
  selector?: string
}
export type BrowserViewAction =
  | { type: 'navigate'; url: string }
  | { type: 'back' | 'forward' | 'reload' | 'stop' | 'snapshot' | 'openDevTools' }
  | { type: 'click'; target: ElementTarget }
  | { type: 'type'; target?: ElementTarget; text?: string; clear?: boolean; submit?: boolean }
  | { type: 'pressKey'; key: string }
  | { type: 'scroll'; target?: ElementTarget; deltaX?: number; deltaY?: number }
  | { type: 'evaluate'; expression: string }
  | { type: 'waitFor'; text?: string; selector?: string; timeoutMs?: number }
  | { type: 'screenshot'; fullPage?: boolean }
  | { type: 'consoleLogs'; clear?: boolean }
  /** Returns whether the page holds text that the person has entered and the page hasn't taken yet. */
  | { type: 'holdsEntry' }
  | { type: 'answerDialog'; id: number; accept: boolean; text?: string; password?: string }
  /** Waits until the person pauses typing, before an agent takes the focus in the page. */
  | { type: 'awaitPause' }
  /** Returns whether the page may download a file. The person may have to allow it first. */
  | { type: 'awaitDownload' }
  /**
   * Returns where to show a window that the page opens. `value` is true if it communicates with the page, so it lies above it.
   * `text` is its address if it opens in a pane of its own, because a link was clicked with Ctrl, Shift or the middle button.
   */
  | { type: 'placeWindow'; url: string }
  /** Closes the window that lies above the page. Returns false if there is none. */
  | { type: 'closeWindow' }
  /** Returns whether the popup that the page opened has been placed. */
  | { type: 'awaitWindow' }
  | { type: 'answerDownloads'; accept: boolean }
  | { type: 'cancelDownload'; id: string }

export interface ConsoleEntry {
  level: string
  message: string
  /** Address and line. */
  source?: string
  at: number
}
export interface CapturedImage {
  /** Base64. */
  data: string
  mimeType: 'image/jpeg'
  width: number
  height: number
}
/** The result of an action, with the page's state after it. */
export interface BrowserViewActionResult {
  state: BrowserViewState
  /** The page hung, so its process was ended before the action. */
  wasHung?: boolean
  value?: unknown
  text?: string
  image?: CapturedImage
  logs?: ConsoleEntry[]
}

/** Expression that asks a page whether it holds unsaved changes, as the browser does before it leaves the page. */
export const WANTS_TO_STAY = `(() => {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  dispatchEvent(event)
  return event.defaultPrevented || event.returnValue !== ''
})()`
