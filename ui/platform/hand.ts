// Functions that tell where the focus is, for code that must not move it.

export const FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]'
/** Frames of web pages. Text typed in them isn't known here. */
export const PAGES = 'controlledframe, iframe'
/** A terminal's hidden input is always empty, even if a command was typed. */
const TERMINAL = '.xterm-helper-textarea'

function findField(): HTMLElement | null {
  const field = globalThis.document?.activeElement?.closest<HTMLElement>(FIELDS) ?? null
  return field && 'readOnly' in field && field.readOnly ? null : field
}
const textOf = (field: HTMLElement) => ('value' in field ? String(field.value) : field.textContent)

/** Whether the focus is in a text field or web page, where the person may be typing. */
export const isAtField = (): boolean => !!(findField() ?? globalThis.document?.activeElement?.matches(PAGES))

/** The pane with the focus, if its field contains text. A terminal always counts, as it may contain an unfinished command. */
export function findPaneWrittenIn(): string | null {
  const field = findField()
  const isWritten = field && (field.matches(TERMINAL) || textOf(field))
  return (isWritten && field.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

/**
 * Whether an automation or agent is starting a command. Such a command runs behind an open dialog and asks no questions. True
 * only until the command's first `await`, so read it before.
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
