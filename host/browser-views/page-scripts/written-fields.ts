// Every function here runs in the page: nothing from outside can be used in it.

/** What a person has written in a field, which is known by its kind and its place among those of that kind. */
export interface WrittenField {
  kind: string
  index: number
  text: string
  /** Where the caret is, if the person writes there now. */
  caret: { start: number | null; end: number | null } | null
}

/** False when the person who writes in the page makes no pause. */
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

/** As soon as they pause: letters that come while a page loads are lost. */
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
    // What the page itself has filled in, it fills in again.
    if (!isActive && (!field.value || !field.matches(':user-valid, :user-invalid'))) continue
    const { selectionEnd: end, selectionStart: start, value: text } = field
    const caret = isActive && document.hasFocus() ? { start, end } : null
    found.push({ kind, index, text, caret })
  }
  return found
}

/** Where the page still has such a field, and nothing else in it. Some are drawn a little after it has loaded. */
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
