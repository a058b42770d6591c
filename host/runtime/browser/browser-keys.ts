// All functions here run in pages: they are passed as source text, and can only use their arguments.

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> & {
  getModifierState: (name: string) => boolean
  composedPath?: () => EventTarget[]
}

/** Whether the browser could use this shortcut, such as for closing the window, opening a tab, printing or zooming. */
export function isBrowserCommand(event: Keys, mac = navigator.platform.startsWith('Mac')): boolean {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
  // AltGr types characters, although Windows reports it as Ctrl+Alt.
  if (event.getModifierState('AltGraph') || /^(Control|Shift|Alt|Meta|Dead|Process)$/.test(key)) return false
  // Function keys may be commands of the browser. Shift+F10 isn't one: it opens the context menu of the focused element.
  if (/^F\d+$/.test(key)) return !altKey && !(key === 'F10' && shiftKey && !ctrlKey && !metaKey)
  // Shortcuts of the browser's task manager and for deleting browsing data.
  if (shiftKey && (key === 'Escape' || (mac ? metaKey && key === 'Backspace' : ctrlKey && key === 'Delete')))
    return true
  // On keyboards of another script the key's position counts, as in the browser.
  const letter = (/^[ -~]$/.test(key) ? key : code.replace(/^(Key|Digit)/, '')).toLowerCase()
  if (mac) {
    // Ctrl with a letter moves the cursor. With Tab, a digit or Shift, it is a shortcut.
    if (!metaKey && !(ctrlKey && (shiftKey || !/^[a-z]$/.test(letter)))) return false
    // Cmd with an arrow goes back or forward, but moves the cursor in text fields.
    const field = event.composedPath?.()[0] as Partial<HTMLElement> | undefined
    const isInText = field?.isContentEditable || field?.matches?.('input, textarea, select')
    if (key.startsWith('Arrow')) return altKey || (ctrlKey && metaKey) || (metaKey && !isInText)
  } else if (!ctrlKey && !metaKey)
    return altKey && (/^[a-z0-9]$/.test(letter) || /^(ArrowLeft|ArrowRight|Home)$/.test(key))
  if (/^(Arrow.*|Home|End|Backspace|Delete|Insert|Enter|Escape| )$/.test(key)) return false
  // The browser may handle these keys: clipboard and undo, and on a Mac also shortcuts of the system. With both Ctrl and Cmd, the same
  // letters are other shortcuts.
  const harmless = shiftKey ? /^[vz]$/ : mac ? /^[acvxzhqm]$/ : /^[acvxzy]$/
  return altKey || (ctrlKey && metaKey) || !harmless.test(letter)
}

/** For our own page: cancels browser shortcuts that the page hasn't handled. */
export function swallowBrowserKeys(isCommand: (event: KeyboardEvent) => boolean): void {
  const swallow = (event: KeyboardEvent) => {
    if (isCommand(event)) event.preventDefault()
  }
  addEventListener(
    'keydown',
    event => {
      if (!isCommand(event)) return
      // The listener is moved behind all others that the page has added since.
      removeEventListener('keydown', swallow)
      addEventListener('keydown', swallow)
      // If the page stops the event, the listener above isn't called, so the event is cancelled here.
      for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        const stop = event[name].bind(event)
        event[name] = () => {
          event.preventDefault()
          stop()
        }
      }
    },
    true,
  )
}

/**
 * For embedded pages and frames. They can use shortcuts like a page in a browser tab, except those that concern the window.
 * Unused ones are reported.
 */
export function guardFrameKeys(
  isCommand: (event: KeyboardEvent) => boolean,
  report: (text: string) => void,
): void {
  const take = (event: KeyboardEvent) => {
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat } = event
    event.preventDefault()
    report(JSON.stringify({ key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, repeat }))
  }
  const takeLeftOver = (event: KeyboardEvent) => {
    // Only real key presses count. Pages can also create events.
    if (event.isTrusted && !event.defaultPrevented && isCommand(event)) take(event)
  }
  addEventListener(
    'keydown',
    event => {
      if (!event.isTrusted || !isCommand(event)) return
      const isForWindow =
        /[NTW]/.test(String.fromCharCode(event.keyCode)) || /^(Tab|PageUp|PageDown)$/.test(event.key)
      if (isForWindow && !event.altKey) {
        event.stopImmediatePropagation()
        take(event)
      }
      removeEventListener('keydown', takeLeftOver)
      addEventListener('keydown', takeLeftOver)
    },
    true,
  )
}
