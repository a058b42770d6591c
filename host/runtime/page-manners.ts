/**
 * Runs in the page of every window before its own scripts, and disables behaviour of a browser that an application should not
 * have. Passed as source text, so it can't use anything from outside.
 */
export function teachManners(report: (channel: string, ...args: unknown[]) => void): void {
  // The UI library uses innerHTML, which isolated web apps allow only with a Trusted Types policy.
  const { trustedTypes } = window as unknown as {
    trustedTypes?: { defaultPolicy: unknown; createPolicy: (name: string, rules: object) => void }
  }
  const same = (text: string) => text
  if (trustedTypes && !trustedTypes.defaultPolicy)
    trustedTypes.createPolicy('default', { createHTML: same, createScript: same, createScriptURL: same })

  // Dark background until the page's script has set the colour scheme.
  const first = new CSSStyleSheet()
  first.replaceSync(`@media (prefers-color-scheme: dark) {
    :root:not(.light, .dark) { --ui-bg: #171717 !important; background: #171717 }
  }`)
  document.adoptedStyleSheets = [first]

  const isEdited = (event: Event) => {
    const target = event.composedPath()[0]
    const element = target instanceof Text ? target.parentElement : target
    return element instanceof Element && element.closest('input, textarea, [contenteditable="true"]') !== null
  }
  const isSelected = ({ clientX: x, clientY: y }: MouseEvent) => {
    const selection = getSelection()
    const isAt = ({ bottom, left, right, top }: DOMRect) => x >= left && x <= right && y >= top && y <= bottom
    return !!selection?.toString() && [...selection.getRangeAt(0).getClientRects()].some(isAt)
  }
  /** Disables the browser's context menu except in text fields, where it offers spelling corrections. */
  function replaceMenu(event: MouseEvent): void {
    // Synthetic events don't open the browser's menu.
    if (!event.isTrusted || event.defaultPrevented || isEdited(event)) return
    event.preventDefault()
    // If text is selected and the element has no menu of its own, the page's general menu is opened.
    if (isSelected(event)) document.dispatchEvent(new MouseEvent(event.type, event))
  }
  addEventListener('contextmenu', replaceMenu)
  addEventListener(
    'contextmenu',
    event => {
      // If the page stops the event, the listener above isn't called, so it is called here.
      const stop = () => Event.prototype.stopPropagation.call(event)
      event.stopPropagation = () => {
        stop()
        replaceMenu(event)
      }
    },
    true,
  )
  // A file or link that is dropped outside a drop target would replace the page.
  for (const type of ['dragover', 'drop'] as const)
    addEventListener(type, event => {
      if (event.defaultPrevented) return
      if (isEdited(event) && !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })

  // Ctrl with the wheel would zoom the browser's way. The listener is only added while Ctrl is held, as it slows down scrolling.
  const keepZoom = (event: WheelEvent) => event.preventDefault()
  let isWatching = false
  const watchWheel = (held: boolean) => {
    if (held === isWatching) return
    isWatching = held
    if (held) addEventListener('wheel', keepZoom, { passive: false })
    else removeEventListener('wheel', keepZoom)
  }
  addEventListener('keydown', event => event.key === 'Control' && watchWheel(true), true)
  addEventListener('keyup', event => event.key === 'Control' && watchWheel(false), true)
  addEventListener('blur', () => watchWheel(false))
  // Without the focus a window gets no key events, but pointer events contain the state of Ctrl.
  addEventListener('pointermove', event => watchWheel(event.ctrlKey), true)

  const isForeign = (url: string) =>
    /^(https?|mailto):/i.test(url) && URL.canParse(url) && new URL(url).origin !== location.origin
  for (const type of ['click', 'auxclick'] as const)
    addEventListener(type, event => {
      const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
      if (!link || event.defaultPrevented || event.button === 2 || !isForeign(link.href)) return
      event.preventDefault()
      report('runtime:openUrl', link.href)
    })
  window.open = url => {
    if (url && isForeign(String(url))) report('runtime:openUrl', String(url))
    return null
  }

  addEventListener('resize', () => {
    const { availLeft = 0, availTop = 0, availWidth, availHeight } = screen as Screen & Record<string, number>
    report('runtime:resize', { x: availLeft, y: availTop, width: availWidth, height: availHeight })
  })

  // Messages sent during `pagehide` are lost on a reload, so the page's listeners for saving run earlier.
  addEventListener('beforeunload', () => dispatchEvent(new Event('pagehide')))
}
