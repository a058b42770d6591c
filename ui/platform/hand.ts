// These functions tell where the person is typing, for code that must not move the focus.

export const FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]'
/** Elements that show web pages. Whether somebody types in such a page isn't known here. */
export const PAGES = 'controlledframe, iframe'
/** The hidden field of a terminal. It is always empty, even if a command was typed. */
const TERMINAL = '.xterm-helper-textarea'

function findField(): HTMLElement | null {
  const field = globalThis.document?.activeElement?.closest<HTMLElement>(FIELDS) ?? null
  return field && 'readOnly' in field && field.readOnly ? null : field
}
const textOf = (field: HTMLElement) => ('value' in field ? String(field.value) : field.textContent)

/** Whether a text field or a web page has the focus, so that the person may be typing. */
export const isAtField = (): boolean => !!(findField() ?? globalThis.document?.activeElement?.matches(PAGES))

/**
 * Returns the pane in which the person is typing: its field has the focus and isn't empty. A terminal always counts, because it
 * may contain an unfinished command.
 */
export function findPaneWrittenIn(): string | null {
  const field = findField()
  const isWritten = field && (field.matches(TERMINAL) || textOf(field))
  return (isWritten && field.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

/**
 * Whether an automation or an agent is starting a command. The command then asks no questions, and runs even behind an open
 * dialog. This is only true until the command's first `await`, so read it before that.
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
