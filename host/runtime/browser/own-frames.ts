// All functions here run in pages: they are passed as source text, and can only use their arguments.

/** Reports clicks and keys. An artifact may open an external URL, and a page start another download, only after one. */
export function reportPresses(report: () => void): void {
  for (const type of ['pointerdown', 'pointerup', 'keydown'])
    addEventListener(type, event => event.isTrusted && report(), true)
}

/** Reports once that somebody has entered something in the page. */
export function reportWriting(report: () => void): void {
  function note({ isTrusted }: Event): void {
    if (!isTrusted) return
    removeEventListener('input', note, true)
    report()
  }
  addEventListener('input', note, true)
}

/** Reports the addresses that the page's policy doesn't let it load. */
export function reportBlocked(report: (url: string) => void): void {
  addEventListener('securitypolicyviolation', event => event.isTrusted && report(event.blockedURI), true)
}

/** Reports when the focus enters or leaves a frame, as the browser has no event for it. */
export function reportFocusMoves(report: () => void): void {
  for (const type of ['focus', 'blur']) addEventListener(type, report)
}

/** Reports when the page fills the screen, and when it no longer does. The browser has no event for it. */
export function reportFullScreen(report: (isFull: boolean) => void): void {
  document.addEventListener('fullscreenchange', () => report(document.fullscreenElement !== null))
}

/**
 * Asks before a page with unsaved changes is replaced. Only needed for pages with a service worker: it may answer the request for
 * the next page itself, so that the host has nothing to hold back. The host recognizes this dialog by its message.
 */
export function askBeforeLeaving(wantsToStay: () => boolean, message: string): void {
  const { navigation } = globalThis as unknown as { navigation: EventTarget }
  navigation.addEventListener('navigate', given => {
    const event = given as Event & {
      destination: { sameDocument: boolean }
      downloadRequest: string | null
      navigationType: string
    }
    if (!navigator.serviceWorker?.controller || event.destination.sameDocument) return
    // The host itself asks before a reload.
    if (event.downloadRequest !== null || event.navigationType === 'reload') return
    if (wantsToStay() && !confirm(message)) event.preventDefault()
  })
}

/** Reports changes of the title after loading, for which the browser has no event. */
export function reportTitle(report: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tell = () => {
    timer ??= setTimeout(() => {
      timer = undefined
      report()
    }, 300)
  }
  const follow = () =>
    document.head && new MutationObserver(tell).observe(document.head, { childList: true, subtree: true })
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', follow)
  else follow()
}

/**
 * Cancels links that can't be opened in their frame, as the browser would show an error page there. For extensions these are all
 * external links, elsewhere those for other programs.
 */
export function keepLinks(): void {
  const isExtension = location.hostname.startsWith('orvo-x-')
  addEventListener('click', event => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link) return
    const { origin, protocol } = new URL(link.href, location.href)
    const stays = isExtension
      ? origin === location.origin
      : /^(?:https?|file|about|blob|data|javascript):$/.test(protocol)
    if (!stays) event.preventDefault()
  })
}

/** In extension frames the browser's context menu could reload the whole window, so it is only available for text. */
export function keepMenu(): void {
  if (!location.hostname.startsWith('orvo-x-')) return
  addEventListener('contextmenu', event => {
    const [target] = event.composedPath()
    const isField =
      target instanceof Element && target.closest('input, textarea, [contenteditable="true"]') !== null
    if (event.isTrusted && !isField && !getSelection()?.toString()) event.preventDefault()
  })
}
