import type { FieldValue, PageWithFields } from '../../runtime/index.ts'

// All functions here run in the page, so they can't use anything from outside.

/** A form field with the value that the person has entered. */
export interface WrittenField {
  kind: string
  index: number
  value: FieldValue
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

/** Reads what was entered, at the next pause in typing, as keys that are pressed during a reload are lost. */
export async function readWritten(pauseMs: number): Promise<WrittenField[]> {
  const isWriting = document.activeElement?.matches('input, textarea, [contenteditable]')
  if (document.hasFocus() && isWriting)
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
  const { entered, isUntouched, list, read } = (globalThis as PageWithFields).orvoFields!
  return list().flatMap(({ field, ...place }) => {
    const isActive = field === document.activeElement
    const isEntered = entered.has(field) && (field.isContentEditable || !isUntouched(field))
    if (!isActive && !isEntered) return []
    let caret: WrittenField['caret'] = null
    if (isActive && document.hasFocus()) {
      const { selectionEnd: end = null, selectionStart: start = null } = field as Partial<HTMLInputElement>
      caret = { start, end }
      const selection = getSelection()
      if (field.isContentEditable && selection?.rangeCount) {
        const before = selection.getRangeAt(0).cloneRange()
        before.setStart(field, 0)
        caret = { start: before.toString().length, end: null }
      }
    }
    return { ...place, value: read(field), caret }
  })
}

/** Whether a text field holds what the person has entered. Searches are left out, as nobody misses their words. */
export function holdsEntry(): boolean {
  const { entered, isUntouched, list, read } = (globalThis as PageWithFields).orvoFields!
  return list().some(({ field }) => {
    const isText =
      field.isContentEditable || field.matches('textarea, input:not([type=search], [role=searchbox])')
    const value = isText && entered.has(field) && read(field)
    return (
      typeof value === 'string' && value.trim() !== '' && (field.isContentEditable || !isUntouched(field))
    )
  })
}

/**
 * Restores what was entered in fields that still exist and are otherwise unchanged. Waits a moment, as some fields are rendered
 * after loading.
 */
export async function writeAgain(written: readonly WrittenField[], patienceMs: number): Promise<void> {
  const { entered, isUntouched, list, read, write } = (globalThis as PageWithFields).orvoFields!
  function putCaret(field: HTMLElement, { start, end }: NonNullable<WrittenField['caret']>): void {
    field.focus()
    if (start === null) return
    if (!field.isContentEditable) return (field as HTMLInputElement).setSelectionRange(start, end)
    const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT)
    for (let left = start, text = texts.nextNode(); text; text = texts.nextNode()) {
      const { length } = text as Text
      if (left <= length) return getSelection()?.collapse(text, left)
      left -= length
    }
  }
  let rest = written
  for (const until = Date.now() + patienceMs; rest.length && Date.now() < until;) {
    const fields = list()
    rest = rest.filter(({ caret, index, kind, value }) => {
      const field = fields.find(known => known.kind === kind && known.index === index)?.field
      if (!field) return true
      if (isUntouched(field) && String(read(field)) !== String(value)) write(field, value)
      entered.add(field)
      if (caret) putCaret(field, caret)
      return false
    })
    if (rest.length) await new Promise(resolve => setTimeout(resolve, 50))
  }
}
