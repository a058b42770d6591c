/** What page and host say to each other about embedded pages of the web, and about those of artifacts. */

export const BROWSER_PARTITION = 'persist:browser'
export const ARTIFACT_PARTITION = 'persist:artifacts'
/** Begins the names of pages that are only pictured: nobody sees them, or could answer them. */
export const CAPTURE_VIEW = 'artifact-capture:'
export type BrowserViewKind = 'browser' | 'artifact'

const NAVIGABLE_SCHEMES = ['http:', 'https:', 'file:', 'about:']
const schemeOf = (url: string) => (URL.canParse(url) ? new URL(url).protocol : '')

/** Whether a browser pane may show this address. */
export const isNavigableUrl = (url: string): boolean => NAVIGABLE_SCHEMES.includes(schemeOf(url))
/** Whether a page that opens another window gets this address. */
export const isPopupUrl = (url: string): boolean => /^https?:$/.test(schemeOf(url))

export interface BrowserViewState {
  browserId: string
  /** Empty before the first page. */
  url: string
  title: string
  loading: boolean
  /** It crashed or didn't load: nothing is there that could load itself anew. */
  lost: boolean
  canGoBack: boolean
  canGoForward: boolean
}

/** What a page stops for until somebody answers. */
export interface PageDialog {
  browserId: string
  id: number
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  /** Who asks: the host of its address. */
  source: string
  message: string
  /** What stands in the field of a question at first. */
  defaultText: string
}
/** A file that a page gave. */
export interface PageDownload {
  browserId: string
  id: string
  name: string
  /** "asking": it is no file yet, but a page with this name that wants to give more of them. */
  state: 'asking' | 'running' | 'done' | 'failed'
  received: number
  /** Null while nobody knows. */
  total: number | null
  /** Where it lies, once it is done. */
  path: string | null
}

/** What was pressed in a page that had no use for it. */
export type GuestKeys = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'
>

export interface ElementTarget {
  /** Such as "e12", out of the newest snapshot of the page; it counts before the selector. */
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
  | { type: 'answerDialog'; id: number; accept: boolean; text?: string }
  /** For an agent that is about to take the page's caret: done once the person who writes there has paused. */
  | { type: 'awaitPause' }
  /** Answers with whether the page may give a file now, which the person may have to say first. */
  | { type: 'awaitDownload' }
  /** Answers with whether the empty window that the page opened is in its place now. */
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
  /** In base64. */
  data: string
  mimeType: 'image/jpeg'
  width: number
  height: number
}
/** What came of an action, with the page as it is after it. */
export interface BrowserViewActionResult {
  state: BrowserViewState
  value?: unknown
  text?: string
  image?: CapturedImage
  logs?: ConsoleEntry[]
}
