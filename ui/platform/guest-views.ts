import type { SidecarBridge } from '@shared/bridge-channels.ts'
import {
  ARTIFACT_PARTITION,
  BROWSER_PARTITION,
  type BrowserViewKind,
  type BrowserViewState,
} from '@shared/browser-views.ts'

type Bridge = NonNullable<SidecarBridge['browserView']>

type OpenApart = (url: string, isInFront: boolean) => void

/** Shows web pages and artifacts inside the window. Each runs in a process of its own. */
export interface BrowserViewApi extends Omit<Bridge, 'attach'> {
  /**
   * Creates the element for a web page. The page is loaded when the element is added to the document. If the element was moved
   * later, the page would be loaded again.
   */
  createView: (
    browserId: string,
    url: string,
    kind?: BrowserViewKind,
    /** Opens a link in a pane of its own, because it was clicked with Ctrl, Shift or the middle button. */
    openApart?: OpenApart,
  ) => { element: HTMLElement; ready: Promise<BrowserViewState> }
}

/** Events of the `controlledframe` element, which TypeScript doesn't know. */
interface GuestEvent extends Event {
  window?: { attach: (frame: HTMLElement) => void; discard: () => void }
  targetUrl?: string
  windowOpenDisposition?: string
  dialog?: unknown
  permission?: string
  request?: { allow: () => void; deny: () => void }
}

const pictures = new Map<string, number>()
/** Makes a hidden page visible behind the panes, so that a screenshot can be taken. Call the returned function afterwards. */
function drawUnseen(browserId: string): () => void {
  const slot = document.querySelector<HTMLElement>(`[data-browser-view-slot="${CSS.escape(browserId)}"]`)
  const count = (step: 1 | -1) => {
    const now = (pictures.get(browserId) ?? 0) + step
    if (now) pictures.set(browserId, now)
    else pictures.delete(browserId)
    slot?.style.setProperty('--unseen', now ? 'none' : '')
  }
  count(1)
  return () => count(-1)
}
const held = new WeakMap<HTMLElement, unknown>()

/** Removes what the bridge writes before the host's error message. */
const plainly = (failure: unknown): never => {
  const message = failure instanceof Error ? failure.message : String(failure)
  throw new Error(message.replace(/^Error invoking remote method '[^']*': \w+: /, ''))
}

/** Removes the focus from an embedded page, which would otherwise receive all keys. Returns the element that had it. */
export function takeKeyboardFromPage(): HTMLElement | null {
  const holder = document.activeElement
  if (!(holder instanceof HTMLElement) || !holder.matches('controlledframe, iframe')) return null
  holder.blur()
  return holder
}

/**
 * Ends the full screen of an embedded page. Call it before anything is opened: the page would cover it, and the browser lets nothing
 * outside of a page in full screen have the focus.
 */
export async function leaveFullScreen(): Promise<void> {
  // The page may end its full screen itself meanwhile.
  if (document.fullscreenElement) await document.exitFullscreen().catch(() => {})
}

function createFrame(bridge: Bridge, browserId: string, partition: string): HTMLElement {
  const element: HTMLElement & { contentWindow?: Window } = document.createElement('controlledframe')
  element.setAttribute('partition', partition)
  element.style.cssText = 'display: block; width: 100%; height: 100%; border: 0'
  // Tab enters a page from its place in the pane. Otherwise it would also enter hidden pages, where Enter submits a form.
  element.tabIndex = -1
  // Focuses the page itself, as a click into it does. After the element's own `focus`, the browser would often focus this element
  // again at the next click into a field of the window, and the field would lose the keyboard.
  element.focus = () => element.contentWindow?.focus()
  // The host shows the page's dialogs, such as `alert`. As long as the dialog's object is kept here, the browser doesn't close
  // it.
  element.addEventListener('dialog', (event: GuestEvent) => {
    event.preventDefault()
    held.set(element, event.dialog)
  })
  element.addEventListener('permissionrequest', (event: GuestEvent) => {
    const { permission, request } = event
    if (permission === 'fullscreen') return request?.allow()
    if (permission !== 'download') return request?.deny()
    event.preventDefault()
    bridge.act(browserId, { type: 'awaitDownload' }).then(
      ({ value }) => (value ? request?.allow() : request?.deny()),
      () => request?.deny(),
    )
  })
  return element
}

/** Returns whether a new window lies above the page that opens it. If it belongs in a pane of its own, that is opened. */
async function placeWindow(
  bridge: Bridge,
  browserId: string,
  { targetUrl: url = '', windowOpenDisposition }: GuestEvent,
  openApart?: OpenApart,
): Promise<boolean> {
  if (/^(about:blank)?$/.test(url)) return true
  const { text: address, value } = await bridge.act(browserId, { type: 'placeWindow', url })
  if (address) openApart?.(address, windowOpenDisposition !== 'new_background_tab')
  return value === true
}

/**
 * Shows a popup window that communicates with the page that opened it, for example for signing in. It lies above the page. It is
 * invisible until the host handles its keys, and removed when it closes.
 */
function coverWithWindow(
  bridge: Bridge,
  browserId: string,
  opener: HTMLElement,
  event: GuestEvent,
  openApart?: OpenApart,
): void {
  const frame = createFrame(bridge, browserId, BROWSER_PARTITION)
  Object.assign(frame.style, {
    position: 'absolute',
    inset: '0',
    clipPath: 'inset(100%)',
    pointerEvents: 'none',
  })
  const end = () => {
    const hadKeyboard = document.activeElement === frame
    frame.remove()
    if (hadKeyboard) opener.focus()
  }
  frame.addEventListener('close', end)
  frame.addEventListener('newwindow', async (inner: GuestEvent) => {
    inner.preventDefault()
    await placeWindow(bridge, browserId, inner, openApart)
    inner.window?.discard()
  })
  opener.after(frame)
  event.window?.attach(frame)
  bridge.act(browserId, { type: 'awaitWindow' }).then(({ value }) => {
    if (!value) return end()
    Object.assign(frame.style, { clipPath: '', pointerEvents: '' })
    if (document.activeElement === opener) frame.focus()
  }, end)
}

export function createBrowserViewApi(bridge: Bridge): BrowserViewApi {
  return {
    ...bridge,
    async act(browserId, action) {
      const endDrawing = action.type === 'screenshot' ? drawUnseen(browserId) : () => {}
      return bridge.act(browserId, action).catch(plainly).finally(endDrawing)
    },
    createView(browserId, url, kind = 'browser', openApart) {
      const partition = kind === 'artifact' ? ARTIFACT_PARTITION : BROWSER_PARTITION
      const [id] = crypto.getRandomValues(new Uint32Array(1))
      const element = createFrame(bridge, browserId, partition)
      // The host recognises the page by this URL.
      element.setAttribute('src', `about:blank#g${id},${partition}`)
      // The host opens the URLs of all other windows in the page itself.
      element.addEventListener('newwindow', async (event: GuestEvent) => {
        event.preventDefault()
        const isOver = (await placeWindow(bridge, browserId, event, openApart)) && kind === 'browser'
        // Each page can only have one such popup. Otherwise, it could fill the memory.
        if (isOver && !element.nextElementSibling)
          coverWithWindow(bridge, browserId, element, event, openApart)
        else event.window?.discard()
      })
      return { element, ready: bridge.attach(browserId, id!, url).catch(plainly) }
    },
  }
}
