/**
 * What the page of every window gets besides its bridge, so that it behaves as an application and not as a page in a
 * browser. Handed over as source text: nothing from outside can be used in it.
 */
export function teachManners(report: (channel: string, ...args: unknown[]) => void): void {
  // The interface kit writes its styles with innerHTML, which the isolated form allows only through a policy.
  const { trustedTypes } = window as unknown as {
    trustedTypes?: { defaultPolicy: unknown; createPolicy: (name: string, rules: object) => void }
  }
  const same = (text: string) => text
  if (trustedTypes && !trustedTypes.defaultPolicy)
    trustedTypes.createPolicy('default', { createHTML: same, createScript: same, createScriptURL: same })

  // Until its own script has chosen a scheme, the page would be white.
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
  /** Where text is edited the browser's own menu helps with the spelling; elsewhere it offers what isn't ours. */
  function replaceMenu(event: MouseEvent): void {
    // One that the page made itself opens nothing of the browser's.
    if (!event.isTrusted || event.defaultPrevented || isEdited(event)) return
    event.preventDefault()
    // Nothing there had a menu; the page has one for any text.
    if (isSelected(event)) document.dispatchEvent(new MouseEvent(event.type, event))
  }
  addEventListener('contextmenu', replaceMenu)
  addEventListener(
    'contextmenu',
    event => {
      // What is stopped on its way, so that no menu around opens, never comes to the window.
      const stop = () => Event.prototype.stopPropagation.call(event)
      event.stopPropagation = () => {
        stop()
        replaceMenu(event)
      }
    },
    true,
  )
  // A file or link dropped beside every target would replace the page.
  for (const type of ['dragover', 'drop'] as const)
    addEventListener(type, event => {
      if (event.defaultPrevented) return
      if (isEdited(event) && !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })

  // Ctrl with the wheel would zoom the browser's own way. Listening at other times would slow down all scrolling.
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
  // A window without the keyboard hears of the key only by the pointer over it.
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

  addEventListener('resize', () => report('runtime:resize'))

  // In its last moment a page that is loaded anew isn't heard any more: what still has to be saved goes before.
  addEventListener('beforeunload', () => dispatchEvent(new Event('pagehide')))
}
