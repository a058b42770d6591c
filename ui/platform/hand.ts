// Where the person's keyboard is. Nothing here hears, holds or changes a key or a press.

export const FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]'
/** What is written in the page of a pane only that page knows. */
export const PAGES = 'controlledframe, iframe'
/** Its field is only the way to hear the keys, which nearly all belong to what runs there. */
const TERMINAL = '.xterm-helper-textarea'

function findField(): HTMLElement | null {
  const field = globalThis.document?.activeElement?.closest<HTMLElement>(FIELDS) ?? null
  return field && 'readOnly' in field && field.readOnly ? null : field
}
const textOf = (field: HTMLElement) => ('value' in field ? String(field.value) : field.textContent)

/** Whether the keyboard is where somebody may write at any moment: what comes by itself leaves it there. */
export const isAtField = (): boolean => !!(findField() ?? globalThis.document?.activeElement?.matches(PAGES))

/** The pane in which a sentence or command is half written. What a plain terminal holds nobody knows. */
export function findPaneWrittenIn(): string | null {
  const field = findField()
  const isWritten = field && (field.matches(TERMINAL) || textOf(field))
  return (isWritten && field.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

/**
 * For what takes its time to open: it takes the keyboard only if that is still where it was when somebody asked for it.
 */
export function noteKeyboard(): () => boolean {
  const holder = document.activeElement
  return () => document.activeElement === holder || document.activeElement === document.body
}

/** What is done just now was asked for by nobody at the keyboard: it opens beside them and leaves the keyboard alone. */
let isByItself = false
export const isDoneByItself = (): boolean => isByItself
export function doByItself<Result>(act: () => Result): Result {
  isByItself = true
  try {
    return act()
  } finally {
    isByItself = false
  }
}
