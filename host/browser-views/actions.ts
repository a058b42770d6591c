import {
  ARTIFACT_PARTITION,
  type BrowserViewAction,
  type BrowserViewActionResult,
  CAPTURE_VIEW,
  type CapturedImage,
  type ElementTarget,
  isNavigableUrl,
} from '@shared/browser-views.ts'
import type { GuestPage } from '../runtime/index.ts'
import { agentCursor, type AgentCursorCommand } from './page-scripts/agent-cursor.ts'
import { type ElementBox, insertText, locateElement, scrollBy } from './page-scripts/elements.ts'
import { pageSnapshot } from './page-scripts/page-snapshot.ts'
import {
  holdsEntry,
  pauseInWriting,
  readWritten,
  writeAgain,
  type WrittenField,
} from './page-scripts/written-fields.ts'
import { parseKey } from './parse-key.ts'
import { pressInPage } from './page-scripts/press-in-page.ts'
import { pressKeyInPage } from './page-scripts/press-key.ts'
import type { BrowserViewRegistry, RegisteredView } from './registry.ts'
import { REF_ATTRIBUTE, runInPage } from './run-in-page.ts'
import { rest, waitFor, waitForLoad } from './waits.ts'

const SNAPSHOT_MAX_CHARS = 24_000
const CURSOR_GLIDE_MS = 300
const MAX_WIDTH = 1280
const MAX_FULL_PAGE_HEIGHT = 8000
const JPEG_QUALITY = 80
const WRITING_PAUSE_MS = 500
const DRAWING_MS = 2000
/** After a pause of this length the person has probably finished typing. */
const SENTENCE_PAUSE_MS = 2000
const SENTENCE_MS = 15_000

type Act<Type extends BrowserViewAction['type']> = (
  view: RegisteredView,
  action: Extract<BrowserViewAction, { type: Type }>,
  registry: BrowserViewRegistry,
) => Promise<Omit<BrowserViewActionResult, 'state'> | void>

/** Shows the agent's cursor in the page. Errors are ignored, as it is only decoration. */
const showCursor = (guest: GuestPage, command: AgentCursorCommand): Promise<void> =>
  runInPage(guest, agentCursor, command).catch(() => {})
const pointAt = (guest: GuestPage, { x, y }: ElementBox) =>
  showCursor(guest, { op: 'move', x, y, ms: CURSOR_GLIDE_MS })

async function locate(
  guest: GuestPage,
  { ref, selector }: ElementTarget,
  { clear = false, focus = false } = {},
): Promise<ElementBox> {
  if (!ref && !selector) throw new Error('Pass a `ref` from browser_snapshot or a CSS `selector`')
  const found = await runInPage(guest, locateElement, {
    ref,
    selector,
    focus,
    clear,
    refAttribute: REF_ATTRIBUTE,
  })
  if ('error' in found) throw new Error(found.error)
  return found
}
async function pressKey(guest: GuestPage, text: string): Promise<void> {
  const { key, modifiers } = parseKey(text)
  const [ctrlKey, shiftKey, altKey, metaKey] = ['Control', 'Shift', 'Alt', 'Meta'].map(name =>
    modifiers.includes(name),
  ) as [boolean, boolean, boolean, boolean]
  await runInPage(guest, pressKeyInPage, { key, ctrlKey, shiftKey, altKey, metaKey })
  await rest()
}

async function navigate({ guest }: RegisteredView, url: string): Promise<void> {
  if (guest.partition === ARTIFACT_PARTITION) {
    const home = /^orvo-artifact:\/\/[^/]+/.exec(guest.state().url)?.[0]
    if (!home || (url !== home && !url.startsWith(`${home}/`)))
      throw new Error(`Cannot open ${url}: an artifact view only loads its own pages`)
  } else if (!isNavigableUrl(url))
    throw new Error(`Cannot open ${url}: only http, https, file and about URLs load in the browser`)
  // The URL names a file on another computer. The browser would ignore it without an error.
  else if (/^file:/i.test(url) && new URL(url).host)
    throw new Error(`Cannot open ${url}: files of other computers can't be shown here`)
  try {
    await guest.navigate(url)
    await waitForLoad(guest)
  } catch (error) {
    const { message } = error as Error
    // The browser also reports ERR_ABORTED if the page went on to another URL, or if the URL is a download. Neither is a failure.
    if (!message.includes('ERR_ABORTED')) throw new Error(`Failed to load ${url}: ${message}`)
  }
}
const go =
  (step: -1 | 1, missing: string) =>
  async ({ guest }: RegisteredView): Promise<void> => {
    const { canGoBack, canGoForward } = guest.state()
    if (!(step < 0 ? canGoBack : canGoForward)) throw new Error(missing)
    await guest.go(step)
    await waitForLoad(guest)
  }

/** The URL that agents see for a local page, instead of the one that the page reports itself; null for web pages. */
const ownAddressOf = (guest: GuestPage) => {
  const { url } = guest.state()
  return /^https?:/.test(url) ? null : url
}

async function capture(guest: GuestPage, fullPage: boolean): Promise<CapturedImage> {
  const { data, height, width } = await guest.capture({
    fullPage,
    maxWidth: MAX_WIDTH,
    maxHeight: MAX_FULL_PAGE_HEIGHT,
    quality: JPEG_QUALITY,
  })
  return { data: data.toString('base64'), mimeType: 'image/jpeg', width, height }
}

async function reloadPage(guest: GuestPage): Promise<void> {
  await guest.reload()
  await waitForLoad(guest)
}
/** The last reload of each page. Resolves with what it couldn't restore, because the page has crashed. */
const reloads = new WeakMap<GuestPage, Promise<WrittenField[]>>()
/**
 * An agent may change a page while the person types in it, so text fields are restored after the reload. Reloads run one after
 * another, so that each one keeps the restored text.
 */
async function reloadWithWords(guest: GuestPage): Promise<void> {
  const done = (reloads.get(guest) ?? Promise.resolve([])).then(async unrestored => {
    const isThere = !guest.state().lost
    const written = isThere
      ? await runInPage(guest, readWritten, WRITING_PAUSE_MS).catch(() => unrestored)
      : unrestored
    await reloadPage(guest)
    if (!written.length) return []
    return await runInPage(guest, writeAgain, written, DRAWING_MS).then(
      () => [],
      () => written,
    )
  })
  reloads.set(
    guest,
    done.catch(() => []),
  )
  await done
}

const acts: { [Type in BrowserViewAction['type']]: Act<Type> } = {
  navigate: (view, { url }) => navigate(view, url),
  back: go(-1, 'No previous page'),
  forward: go(1, 'No next page'),
  async reload({ guest }) {
    await (guest.partition === ARTIFACT_PARTITION ? reloadWithWords(guest) : reloadPage(guest))
  },
  stop: ({ guest }) => guest.stop(),
  holdsEntry: async ({ guest }) => ({ value: await runInPage(guest, holdsEntry) }),
  async click({ guest }, { target }) {
    await pointAt(guest, await locate(guest, target))
    // The element is located again, because scrolling may have moved it.
    const found = await locate(guest, target)
    const [x, y] = [Math.round(found.x), Math.round(found.y)]
    await showCursor(guest, { op: 'click', x, y })
    await runInPage(guest, pressInPage, x, y)
    await rest()
  },
  async type({ guest }, { clear = false, submit, target, text }) {
    if (target) {
      const box = await locate(guest, target, { focus: true, clear })
      await pointAt(guest, box)
      const { height, left: x, top: y, width } = box
      await showCursor(guest, { op: 'highlight', x, y, width, height })
    }
    if (text) {
      if (!(await runInPage(guest, insertText, text)))
        throw new Error('Nothing there takes text; click a field first or pass its ref')
    } else if (clear) await pressKey(guest, 'Backspace')
    if (submit) await pressKey(guest, 'Enter')
  },
  pressKey: ({ guest }, { key }) => pressKey(guest, key),
  async scroll({ guest }, { deltaX = 0, deltaY = 0, target = {} }) {
    let at = { x: 0, y: 0 }
    if (target.ref || target.selector) {
      const box = await locate(guest, target)
      await pointAt(guest, box)
      at = box
    } else {
      const size = await guest.evaluate('[innerWidth, innerHeight]').catch(() => [0, 0])
      const [width, height] = size as [number, number]
      at = { x: width / 2, y: height / 2 }
    }
    await showCursor(guest, { op: 'scroll', x: at.x, y: at.y, down: deltaY >= 0 })
    const fault = await runInPage(guest, scrollBy, {
      ...target,
      deltaX,
      deltaY,
      refAttribute: REF_ATTRIBUTE,
    })
    if (fault) throw new Error(fault)
  },
  evaluate: async ({ guest }, { expression }) => ({ value: await guest.evaluateToJson(expression) }),
  waitFor: ({ guest }, condition) => waitFor(guest, condition),
  snapshot: async ({ guest }) => ({
    text: await runInPage(guest, pageSnapshot, REF_ATTRIBUTE, SNAPSHOT_MAX_CHARS, ownAddressOf(guest)),
  }),
  async screenshot({ guest }, { fullPage = false }) {
    await showCursor(guest, { op: 'conceal' })
    try {
      return { image: await capture(guest, fullPage) }
    } finally {
      await showCursor(guest, { op: 'reveal' })
    }
  },
  consoleLogs: async (view, { clear }) => ({ logs: view.console.read(clear) }),
  openDevTools: ({ guest }) => guest.openDevTools(),
  async answerDialog({ guest, opener }, { accept, id, password, text }) {
    // The dialog may belong to the page below the popup.
    await (opener?.dialog?.id === id ? opener.guest : guest).answerDialog(id, accept, text, password)
  },
  async awaitPause({ guest }) {
    // If the script doesn't run in the page, nobody can type there either, so this counts as a pause.
    const pausing = runInPage(guest, pauseInWriting, SENTENCE_PAUSE_MS, SENTENCE_MS).catch(() => true)
    if (!(await pausing))
      throw new Error(
        'The person is writing in this page. Try again later, or open a page of your own with browser_open',
      )
  },
  placeWindow: async (view, { url }, registry) => registry.placeWindow(view, url),
  async closeWindow({ guest, opener }) {
    // Not awaited: the window may ask the person first, and has no answer once it is closed.
    if (opener) guest.closeWindow().catch(() => {})
    return { value: opener !== null }
  },
  awaitWindow: async (view, _, registry) => ({ value: await registry.showOpened(view) }),
  awaitDownload: async ({ leave }) => ({ value: await leave.mayGive() }),
  answerDownloads: async ({ leave }, { accept }) => leave.answer(accept),
  cancelDownload: async ({ guest }, { id }) => guest.cancelDownload(id),
}
/** Actions that work while the page is blocked by a dialog. */
const WORKS_BESIDE_DIALOG = new Set<BrowserViewAction['type']>([
  'answerDialog',
  'answerDownloads',
  'awaitDownload',
  'awaitWindow',
  'cancelDownload',
  'closeWindow',
  'consoleLogs',
  'openDevTools',
  'placeWindow',
])

/** Actions that leave a page. One that hangs would block them, so its process is ended first. */
const LEAVES_PAGE = new Set<BrowserViewAction['type']>(['back', 'forward', 'navigate', 'reload', 'stop'])

/** Rejects as soon as the page opens a dialog, with its text. */
function untilDialog({ dialog, guest }: RegisteredView): { asked: Promise<never>; off: () => void } {
  let off = () => {}
  const asked = new Promise<never>((_, reject) => {
    const tell = ({ message, type }: { message: string; type: string }) =>
      reject(
        new Error(
          `The page has stopped to ask the person (${type}): ${JSON.stringify(message)}. It goes on once they have answered in the pane.`,
        ),
      )
    if (dialog) tell(dialog)
    else off = guest.on('dialog', tell)
  })
  asked.catch(() => {})
  return { asked, off }
}

export async function runBrowserViewAction(
  registry: BrowserViewRegistry,
  browserId: string,
  action: BrowserViewAction,
): Promise<BrowserViewActionResult> {
  const view = registry.get(browserId)
  const act = (Object.hasOwn(acts, action.type) ? acts[action.type] : undefined) as
    | Act<BrowserViewAction['type']>
    | undefined
  const wasHung = LEAVES_PAGE.has(action.type) && (await view.guest.endIfHung())
  const { asked, off } =
    WORKS_BESIDE_DIALOG.has(action.type) || browserId.startsWith(CAPTURE_VIEW)
      ? { asked: new Promise<never>(() => {}), off: () => {} }
      : untilDialog(view)
  const gone = view.guest.destroyed.then(() => {
    // Popups often close when their task is done, so this isn't an error.
    if (view.opener && !view.opener.isGone) return
    throw new Error('The page was closed meanwhile')
  })
  let offCrash = () => {}
  const crashed = new Promise<never>((_, reject) => {
    offCrash = view.guest.on('gone', () => reject(new Error('The page crashed meanwhile')))
  })
  crashed.catch(() => {})
  try {
    const result = await Promise.race([act?.(view, action, registry), asked, gone, crashed])
    return { ...result, wasHung, state: registry.stateOf(view.isGone ? registry.get(browserId) : view) }
  } finally {
    off()
    offCrash()
    gone.catch(() => {})
  }
}
