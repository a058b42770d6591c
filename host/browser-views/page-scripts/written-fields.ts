// All functions here run in the page, so they can't use anything from outside.

/** Text that the person typed in a field. The field is identified by its type, id and name, and its index among equal ones. */
export interface WrittenField {
  kind: string
  index: number
  text: string
  /** Cursor position if the field has the focus. */
  caret: { start: number | null; end: number | null } | null
}

/** Waits for a pause in typing; false if there is none in time. */
export async function pauseInWriting(pauseMs: number, patienceMs: number): Promise<boolean> {
  const page = globalThis as typeof globalThis & { writtenAt?: number }
  if (page.writtenAt === undefined) {
    const isField = document.activeElement?.matches('input, textarea, [contenteditable]')
    page.writtenAt = document.hasFocus() && isField ? performance.now() : -Infinity
    const note = ({ isTrusted }: Event) => isTrusted && (page.writtenAt = performance.now())
    addEventListener('keydown', note, { capture: true })
  }
  const until = performance.now() + patienceMs
  while (performance.now() - page.writtenAt < pauseMs) {
    if (performance.now() > until) return false
    await new Promise(resolve => setTimeout(resolve, 100))
  }
  return true
}

/** Reads typed texts at the next pause in typing, as keys that are pressed during a reload are lost. */
export async function readWritten(pauseMs: number): Promise<WrittenField[]> {
  if (document.hasFocus() && document.activeElement?.matches('input, textarea'))
    await new Promise<void>(resolve => {
      let timer = setTimeout(end, pauseMs)
      function wait() {
        clearTimeout(timer)
        timer = setTimeout(end, pauseMs)
      }
      function end() {
        removeEventListener('keydown', wait, true)
        resolve()
      }
      addEventListener('keydown', wait, true)
    })
  const counts = new Map<string, number>()
  const found: WrittenField[] = []
  for (const field of document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')) {
    if (!/^(?:text|textarea|search|email|url|tel|number)$/.test(field.type)) continue
    const kind = [field.type, field.id, field.name].join('\n')
    const index = counts.get(kind) ?? 0
    counts.set(kind, index + 1)
    const isActive = field === document.activeElement
    // Skips values that the page has filled in itself, because it does so again after loading.
    if (!isActive && (!field.value || !field.matches(':user-valid, :user-invalid'))) continue
    const { selectionEnd: end, selectionStart: start, value: text } = field
    const caret = isActive && document.hasFocus() ? { start, end } : null
    found.push({ kind, index, text, caret })
  }
  return found
}

/**
 * Restores texts in fields that still exist and are otherwise unchanged. Waits a moment, as some fields are rendered after
 * loading.
 */
export async function writeAgain(written: readonly WrittenField[], patienceMs: number): Promise<void> {
  let rest = written
  for (const until = Date.now() + patienceMs; rest.length && Date.now() < until;) {
    const fields = [...document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')]
    rest = rest.filter(({ caret, index, kind, text }) => {
      const field = fields.filter(({ id, name, type }) => [type, id, name].join('\n') === kind)[index]
      if (!field) return true
      if (field.value === field.defaultValue && text !== field.value) {
        field.value = text
        field.dispatchEvent(new InputEvent('input', { bubbles: true }))
      }
      if (caret) {
        field.focus()
        if (caret.start !== null) field.setSelectionRange(caret.start, caret.end)
      }
      return false
    })
    if (rest.length) await new Promise(resolve => setTimeout(resolve, 50))
  }
}
