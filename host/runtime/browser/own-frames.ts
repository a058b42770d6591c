// Every function here runs inside pages: it is handed over as source text and can use nothing from outside itself
// but what it is given.

/** An artifact may open a foreign address, and a page give another file, only when the person has asked for something. */
export function reportPresses(report: () => void): void {
  for (const type of ['pointerdown', 'pointerup', 'keydown'])
    addEventListener(type, event => event.isTrusted && report(), true)
}

/** The browser tells nobody outside when the focus enters or leaves a frame. */
export function reportFocusMoves(report: () => void): void {
  for (const type of ['focus', 'blur']) addEventListener(type, report)
}

/** The browser says nothing of a page that is called otherwise after it has loaded. */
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
 * A link to where its frame can't go would replace what it shows with the browser's word for that: in the frame of an
 * extension every one that leads away, elsewhere those for other programs.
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

/** In the frame of an extension the browser's menu would load our whole window anew. It stays for text. */
export function keepMenu(): void {
  if (!location.hostname.startsWith('orvo-x-')) return
  addEventListener('contextmenu', event => {
    const [target] = event.composedPath()
    const isField =
      target instanceof Element && target.closest('input, textarea, [contenteditable="true"]') !== null
    if (event.isTrusted && !isField && !getSelection()?.toString()) event.preventDefault()
  })
}
