// Where the focus is, for code that must leave it there.

export const FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]'
/** Frames of web pages. What is written in them isn't known here. */
export const PAGES = 'controlledframe, iframe'
/** The hidden input of a terminal is always empty, also in the middle of a command. */
const TERMINAL = '.xterm-helper-textarea'

function findField(): HTMLElement | null {
  const field = globalThis.document?.activeElement?.closest<HTMLElement>(FIELDS) ?? null
  return field && 'readOnly' in field && field.readOnly ? null : field
}
const textOf = (field: HTMLElement) => ('value' in field ? String(field.value) : field.textContent)

/** Whether the focus is in a text field or web page, where somebody may be writing. */
export const isAtField = (): boolean => !!(findField() ?? globalThis.document?.activeElement?.matches(PAGES))

/** The pane with the focus, if its field holds text. A terminal counts: a command may be half written there. */
export function findPaneWrittenIn(): string | null {
  const field = findField()
  const isWritten = field && (field.matches(TERMINAL) || textOf(field))
  return (isWritten && field.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

/**
 * Whether an automation or agent starts a command just now. Such a command runs behind an open dialog and asks no questions. Only
 * true until the command waits for something: read it first.
 */
export const isDoneByItself = (): boolean => isByItself
let isByItself = false
export function doByItself<Result>(act: () => Result): Result {
  isByItself = true
  try {
    return act()
  } finally {
    isByItself = false
  }
}
