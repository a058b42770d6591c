// All functions here run in the page, so they can't use anything from outside.

export interface ElementBox {
  /** Center of the element. */
  x: number
  y: number
  left: number
  top: number
  width: number
  height: number
}
/**
 * If both are given, `ref` wins over `selector`.
 */
interface Wanted {
  ref?: string
  selector?: string
  refAttribute: string
}

export function locateElement({
  clear,
  focus,
  ref,
  refAttribute,
  selector,
}: Wanted & { focus: boolean; clear: boolean }): ElementBox | { error: string } {
  let element: Element | null = null
  try {
    // The ref is escaped, so that a quote or bracket in it can't end the attribute selector early.
    // A selector that the browser can't parse throws, and the catch below turns that into an error
    // for the caller.
    if (ref) element = document.querySelector(`[${refAttribute}="${CSS.escape(ref)}"]`)
    else if (selector) element = document.querySelector(selector)
  } catch (error) {
    return { error: `Invalid selector: ${(error as Error).message}` }
  }
  if (!element)
    return {
      error: ref ? `No element with ref ${ref}; take a new snapshot` : `No element matches ${selector}`,
    }
  // The jump must be instant, as the box is measured right afterwards; during a smooth scroll the
  // coordinates would soon be outdated.
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  if (focus) {
    ;(element as HTMLElement).focus()
    // `clear` deletes nothing. It selects the whole content, so that the next inserted text
    // replaces it, and it has no effect without `focus`.
    if (clear && (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement))
      element.select()
    else if (clear) getSelection()?.selectAllChildren(element)
  }
  // The box is relative to the viewport, not to the document: left 100 and width 50 give x 125.
  const { height, left, top, width } = element.getBoundingClientRect()
  if (!width && !height) return { error: 'The element has no size (hidden?)' }
  return { x: left + width / 2, y: top + height / 2, left, top, width, height }
}

export function scrollBy({
  deltaX,
  deltaY,
  ref,
  refAttribute,
  selector,
}: Wanted & { deltaX: number; deltaY: number }): string | null {
  const wanted = ref ? `[${refAttribute}="${CSS.escape(ref)}"]` : selector
  // Without a ref or selector, the page itself is scrolled.
  const element = wanted ? document.querySelector(wanted) : document.scrollingElement
  if (!element) return 'Scroll target not found'
  element.scrollBy({ left: deltaX, top: deltaY, behavior: 'instant' })
  return null
}

export function pageMatches({ selector, text }: { text?: string; selector?: string }): boolean {
  // Both conditions must hold if both are given; with neither, each page matches.
  if (selector && !document.querySelector(selector)) return false
  return !text || document.body.innerText.includes(text)
}

/**
 * Inserts text at the cursor or replaces the selection; false if no editable element has the focus. Also works in a hidden page.
 */
export function insertText(text: string): boolean {
  return document.execCommand('insertText', false, text)
}
