// Every function here runs inside pages: it is handed over as source text and can use nothing from outside itself
// but what it is given.

type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> & {
  getModifierState: (name: string) => boolean
}

/** Whether the browser may have a command of its own for these keys: close the window, open a tab, print, zoom. */
export function isBrowserCommand(event: Keys, mac = navigator.platform.startsWith('Mac')): boolean {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
  // AltGr types characters, though Windows reports it as Ctrl and Alt.
  if (event.getModifierState('AltGraph') || /^(Control|Shift|Alt|Meta|Dead|Process)$/.test(key)) return false
  // Shift+F10 opens the menu of what is focused.
  if (/^F\d+$/.test(key)) return !altKey && !(key === 'F10' && shiftKey && !ctrlKey && !metaKey)
  // The browser's list of its tasks, and the deletion of what it remembers.
  if (shiftKey && (key === 'Escape' || (mac ? metaKey && key === 'Backspace' : ctrlKey && key === 'Delete')))
    return true
  // On a keyboard of another script the place of the key counts, as it does for the browser.
  const letter = (/^[ -~]$/.test(key) ? key : code.replace(/^(Key|Digit)/, '')).toLowerCase()
  if (mac ? !metaKey : !ctrlKey && !metaKey)
    return altKey && !mac && (/^[a-z0-9]$/.test(letter) || /^(ArrowLeft|ArrowRight|Home)$/.test(key))
  if (/^(Arrow.*|Home|End|Backspace|Delete|Insert|Enter|Escape| )$/.test(key)) return false
  // Clipboard and undo; on a Mac also what belongs to the system.
  const harmless = shiftKey ? /^[vz]$/ : mac ? /^[acvxzhqm]$/ : /^[acvxzy]$/
  return altKey || !harmless.test(letter)
}

/** In our own page: whatever the page leaves alone ends here. */
export function swallowBrowserKeys(isCommand: (event: KeyboardEvent) => boolean): void {
  const swallow = (event: KeyboardEvent) => {
    if (isCommand(event)) event.preventDefault()
  }
  addEventListener(
    'keydown',
    event => {
      if (!isCommand(event)) return
      // Behind every listener that the page has added meanwhile.
      removeEventListener('keydown', swallow)
      addEventListener('keydown', swallow)
      // Where the page ends the event's way, it would never come to us.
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
 * In embedded pages and frames: they may use what a tab of a browser would give them, and never get what concerns the
 * window. What is left over is reported.
 */
export function guardFrameKeys(
  isCommand: (event: KeyboardEvent) => boolean,
  report: (text: string) => void,
): void {
  const take = (event: KeyboardEvent) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event
    event.preventDefault()
    report(JSON.stringify({ key, code, ctrlKey, metaKey, altKey, shiftKey, repeat }))
  }
  const takeLeftOver = (event: KeyboardEvent) => {
    // A page can make such events itself.
    if (event.isTrusted && !event.defaultPrevented && isCommand(event)) take(event)
  }
  addEventListener(
    'keydown',
    event => {
      if (!event.isTrusted || !isCommand(event)) return
      if (/^([ntw]|Tab|PageUp|PageDown)$/i.test(event.key) && !event.altKey) {
        event.stopImmediatePropagation()
        take(event)
      }
      removeEventListener('keydown', takeLeftOver)
      addEventListener('keydown', takeLeftOver)
    },
    true,
  )
}
