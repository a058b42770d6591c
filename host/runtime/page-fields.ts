/** The isolated world of a web page in which our own scripts run. */
export const OWN_WORLD = 'orvo-agent'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | HTMLElement
/** The text, the HTML of an editable element, whether a box is ticked, or which options of a list are chosen. */
export type FieldValue = string | boolean | number[]

/** The fields of a page that can be restored after a reload. */
export interface PageFields {
  /** Fields in which the person has entered something. What a page fills in itself isn't noted, as it does so again. */
  entered: Set<EventTarget>
  /**
   * Lists the fields. A field is identified by its type, id, name and, for a checkbox or radio button, its label. `index` counts
   * fields that are the same in all of these.
   */
  list: () => { field: Field; kind: string; index: number }[]
  read: (field: Field) => FieldValue
  write: (field: Field, value: FieldValue) => void
  /** Whether the page has left the field as its HTML describes it. */
  isUntouched: (field: Field) => boolean
}
export type PageWithFields = typeof globalThis & { orvoFields?: PageFields }

/** Runs in our own world of the page when that is loaded. Passed as source text, so it can't use anything from outside. */
export function followFields(): void {
  const isBox = (field: Field): field is HTMLInputElement =>
    field instanceof HTMLInputElement && ['checkbox', 'radio'].includes(field.type)
  const hasValue = (field: Field): field is HTMLInputElement =>
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  function read(field: Field): FieldValue {
    if (isBox(field)) return field.checked
    if (hasValue(field)) return field.value
    if (field instanceof HTMLSelectElement) return [...field.selectedOptions].map(({ index }) => index)
    return field.innerHTML
  }
  /**
   * Label of a checkbox or radio button without an id. If only the position identified it, a tick would move to another line when
   * lines are added above.
   */
  function labelOf(field: Field): string {
    if (!isBox(field) || field.id) return ''
    const label = field.ariaLabel || field.labels?.[0]?.textContent || field.nextSibling?.textContent?.trim()
    return (label || field.closest('li, tr')?.textContent || '').trim().replace(/\s+/g, ' ')
  }
  const entered = new Set<EventTarget>()
  addEventListener('input', ({ isTrusted, target }) => isTrusted && target && entered.add(target), true)
  ;(globalThis as PageWithFields).orvoFields = {
    entered,
    read,
    list() {
      const counts = new Map<string, number>()
      const fields = document.querySelectorAll<Field>('input, textarea, select, [contenteditable]')
      return [...fields].flatMap(field => {
        const { type = field.tagName, name = '' } = field as Partial<HTMLInputElement>
        if (/^(?:button|file|hidden|image|password|reset|submit)$/.test(type)) return []
        const kind = [type, field.id, name, labelOf(field)].join('\n')
        const index = counts.get(kind) ?? 0
        counts.set(kind, index + 1)
        return { field, kind, index }
      })
    },
    write(field, value) {
      if (isBox(field)) field.checked = value as boolean
      else if (hasValue(field)) field.value = value as string
      else if (field instanceof HTMLSelectElement)
        for (const option of field.options) option.selected = (value as number[]).includes(option.index)
      else field.innerHTML = value as string
      field.dispatchEvent(new InputEvent('input', { bubbles: true }))
      if (isBox(field) || field instanceof HTMLSelectElement)
        field.dispatchEvent(new Event('change', { bubbles: true }))
    },
    isUntouched(field) {
      if (field.isContentEditable) return true
      const form = document.createElement('form')
      const copy = field.cloneNode(true) as Field
      form.append(copy)
      form.reset()
      return String(read(copy)) === String(read(field))
    },
  }
}
