// Every function here runs inside pages: it is handed over as source text and can use nothing from outside itself
// but what it is given.

/** In an artifact: it may open a foreign address only when the person has just asked for something. */
export function reportPresses(report: () => void): void {
  for (const type of ['pointerdown', 'pointerup', 'keydown'])
    addEventListener(type, event => event.isTrusted && report(), true)
}

/** In the frame of an extension: a plain link would replace what it shows with the browser's word that it may not leave. */
export function keepLinks(): void {
  addEventListener('click', event => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (link && new URL(link.href, location.href).origin !== location.origin) event.preventDefault()
  })
}
