/**
 * Plays one key press with synthetic events, then does by hand what such events don't cause:
 * typing, moving the cursor or focus, submitting and scrolling. The focused element is classified
 * once, before the first event, and the helpers for Tab, Enter and movement rely on that. Keydown
 * comes first, and if the page cancels it, only keyup follows. Enter and characters also need a
 * keypress that isn't cancelled.
 */
export interface PressedKey {
  key: string
  ctrlKey: boolean
  shiftKey: boolean
  altKey: boolean
  metaKey: boolean
}

/**
 * Presses a key at the page's own focus with synthetic events, and also does what the browser would do for a real key. A real key
 * would go to where the person is typing. Runs in the page, so it can't use anything from outside.
 */
export function pressKeyInPage(pressed: PressedKey): void {
  const { altKey, ctrlKey, key, metaKey, shiftKey } = pressed
  const CODES: Record<string, number> = {
    Backspace: 8,
    Tab: 9,
    Enter: 13,
    Escape: 27,
    ' ': 32,
    PageUp: 33,
    PageDown: 34,
    End: 35,
    Home: 36,
    ArrowLeft: 37,
    ArrowUp: 38,
    ArrowRight: 39,
    ArrowDown: 40,
    Delete: 46,
  }
  // For focus within a shadow tree, the document names only the host, so this goes down through
  // the open shadow roots to the real element.
  function focused(): HTMLElement {
    let element = document.activeElement ?? document.body
    while (element.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
    return element as HTMLElement
  }
  const isCharacter = key.length === 1
  // "a" gives 65 and "1" gives 49, as letters count in upper case. Long names that aren't in the
  // table, such as "F5", give 0.
  const keyCode = CODES[key] ?? (isCharacter ? key.toUpperCase().charCodeAt(0) : 0)
  const code = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key
  // Looks up the focus for each event, so keyup reaches the new element after Tab. False means
  // that the page has cancelled the event.
  function send(type: string): boolean {
    const init = {
      ...pressed,
      code,
      keyCode,
      which: keyCode,
      bubbles: true,
      cancelable: true,
      composed: true,
    }
    return focused().dispatchEvent(new KeyboardEvent(type, init as KeyboardEventInit))
  }
  const element = focused()
  const isLine = element instanceof HTMLInputElement
  // Input types that aren't excluded here count as text, so an unusual type is still typed into.
  const isWritten =
    element.isContentEditable ||
    element instanceof HTMLTextAreaElement ||
    (isLine && !/^(?:button|submit|reset|checkbox|radio|file|range|color|image)$/.test(element.type))
  const isPressed = element.matches(
    'button, summary, input:is([type="button"], [type="submit"], [type="reset"], [type="image"], [type="file"], [type="color"])',
  )
  // Kept apart from `isPressed`, as the space key toggles these, but Enter submits their form.
  const isTicked = element.matches('input:is([type="checkbox"], [type="radio"])')

  function tab(): void {
    const all = [
      ...document.querySelectorAll<HTMLElement>(
        'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]',
      ),
    ].filter(one => one.tabIndex >= 0 && !(one as HTMLInputElement).disabled && one.checkVisibility())
    // Wraps around at both ends: with 5 elements, Tab on the last gives (4 + 1 + 5) % 5 = 0.
    // Adding the length keeps the index from becoming negative with Shift. An empty list gives no
    // element.
    const next = all[(all.indexOf(element) + (shiftKey ? -1 : 1) + all.length) % all.length]
    next?.focus()
    if (next instanceof HTMLInputElement) next.select()
  }
  function enter(): void {
    if (isPressed || element.matches('a[href]')) element.click()
    else if (isWritten && !isLine) document.execCommand(shiftKey ? 'insertLineBreak' : 'insertParagraph')
    else if (isLine && element.form) {
      const { form } = element
      // Searches the document instead of `form.elements`, which leaves out image buttons.
      // Comparing `form` also finds buttons outside the form that belong to it.
      const all = [...document.querySelectorAll<HTMLButtonElement | HTMLInputElement>('button, input')]
      const own = all.filter(one => one.form === form)
      const button = own.find(({ type }) => type === 'submit' || type === 'image')
      const lines = own.filter(({ type }) =>
        /^(?:text|search|url|tel|email|password|date|month|week|time|datetime-local|number)$/.test(type),
      )
      // Clicking the button, rather than submitting directly, also runs its click handlers. If it
      // is disabled, nothing is submitted.
      if (button) button.click()
      // In a form without a submit button, Enter only submits if there is a single text field.
      else if (lines.length < 2) form.requestSubmit()
    }
  }
  function move(): void {
    const [, arrow] = /^Arrow(\w+)$/.exec(key) ?? []
    const isBack = /^(?:ArrowLeft|ArrowUp|Home|PageUp)$/.test(key)
    if (element instanceof HTMLSelectElement && arrow) {
      const last = element.options.length - 1
      // Stays within the list: Up on the first option keeps index 0.
      element.selectedIndex = Math.min(last, Math.max(0, element.selectedIndex + (isBack ? -1 : 1)))
      // A change by script fires no events, so the page has to be told.
      for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
    } else if (isWritten) {
      const unit = /^(?:Home|End)$/.test(key) ? 'lineboundary' : /Up|Down/.test(key) ? 'line' : 'character'
      getSelection()?.modify(shiftKey ? 'extend' : 'move', isBack ? 'backward' : 'forward', unit)
    } else {
      // Home and End scroll by the whole height of the document, and the browser stops at the
      // edge. In a window 800 pixels high, PageDown scrolls by 720.
      const step = arrow
        ? 40
        : key.startsWith('Page')
          ? innerHeight * 0.9
          : document.documentElement.scrollHeight
      const isSideways = arrow === 'Left' || arrow === 'Right'
      const by = isBack ? -step : step
      scrollBy({ left: isSideways ? by : 0, top: isSideways ? 0 : by, behavior: 'instant' })
    }
  }

  if (send('keydown')) {
    // Apart from select all, undo and redo, key combinations only send their events. Shift alone
    // doesn't count here, so capital letters are typed below.
    if (ctrlKey || metaKey || altKey) {
      if (!altKey && key.toLowerCase() === 'a') document.execCommand('selectAll')
      else if (!altKey && key.toLowerCase() === 'z') document.execCommand(shiftKey ? 'redo' : 'undo')
    } else if (key === 'Enter') {
      if (send('keypress')) enter()
    } else if (isCharacter) {
      if (send('keypress')) {
        if (isWritten) document.execCommand('insertText', false, key)
        else if (key === ' ' && (isPressed || isTicked)) element.click()
      }
    } else if (key === 'Tab') tab()
    else if (key === 'Backspace') document.execCommand('delete')
    else if (key === 'Delete') document.execCommand('forwardDelete')
    else if (/^(?:Arrow|Page|Home|End)/.test(key)) move()
  }
  send('keyup')
}
