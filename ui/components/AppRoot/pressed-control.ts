import { interactiveElementSelector } from '@/components/Common/card-click.ts'

/** Whole panes and lists take the keyboard, but a press on them does nothing. */
const PLACES = [
  'section',
  'dialog',
  ...['dialog', 'grid', 'group', 'listbox', 'log', 'region', 'tabpanel', 'tree'].map(
    role => `[role="${role}"]`,
  ),
  '[data-shortcut-scope]',
].join(', ')
/** A card is a group for who hears it, and opens its task all the same. */
const CONTROLS = `${interactiveElementSelector}, [tabindex]:not(${PLACES}), [data-task-card]`
export const ROWS =
  'li, tr, [role="row"], [role="option"], [role="treeitem"], [role="listitem"], [data-task-card], [data-queued-prompt]'
/** What only opens, closes, or is on or off does no harm. */
const TOGGLES = '[aria-expanded], [aria-pressed]'

/** What is pressed for a control: it, or its words. */
export const findPlace = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target.closest(CONTROLS) : null
export function findControl(target: EventTarget | null): Element | null {
  const found = findPlace(target)
  return found instanceof HTMLLabelElement ? (found.control ?? found) : found
}

/** Counts and times change all the while. What a name counts comes after a comma: “Inbox, 2 unread updates”. */
const plain = (text: string | null) => (text ?? '').replace(/(?:just )?now|\d+\s?\w*(?: ago)?/g, '').trim()
const plainName = (name: string | null) => plain(name?.split(',')[0] ?? null)

/** The words on a control, without what only goes with them: “1 Allow” would be a count, and have no name. */
function wordsOf(control: Element): Node[] {
  const texts = document.createTreeWalker(control, NodeFilter.SHOW_TEXT)
  const words: Node[] = []
  while (texts.nextNode())
    if (!texts.currentNode.parentElement?.closest('[aria-hidden="true"]')) words.push(texts.currentNode)
  return words
}

/** What the person read on a button. */
export function nameOf(control: Element | null): string | null {
  if (!(control instanceof HTMLButtonElement)) return null
  const name = control.getAttribute('aria-label')
  if (name !== null) return plainName(name)
  return plain(
    wordsOf(control)
      .map(node => node.textContent)
      .join(''),
  )
}
/** And of what: all rows have the same buttons. */
export const meaningOf = (control: Element): string =>
  `${nameOf(control)} ${plain((control.closest(ROWS) ?? control).textContent)} ${subjectOf(control)}`

/** The same button may be used on for the next thing, or have a twin for that in its place. */
export const subjectOf = (control: Element | null): string | undefined =>
  control?.closest<HTMLElement>('[data-subject]')?.dataset.subject

export const isToggle = (control: Element): boolean => control.matches(TOGGLES)

/** What a button is called comes first: after it a row tells how things stand. */
const firstWordsOf = (control: Element): Node | undefined =>
  wordsOf(control).find(node => node.textContent?.trim())

/** Whether a button says something else by now. */
export function hasNewWords(control: Element, records: readonly MutationRecord[]): boolean {
  if (nameOf(control) === null || isToggle(control)) return false
  const label = control.getAttribute('aria-label')
  const subject = control.closest('[data-subject]')
  const words = label === null ? firstWordsOf(control) : undefined
  const textOf = (nodes: NodeList) => plain([...nodes].map(node => node.textContent).join(''))
  return records.some(({ addedNodes, attributeName, oldValue, removedNodes, target, type }) => {
    if (attributeName === 'data-subject')
      return target === subject && oldValue !== null && oldValue !== subjectOf(control)
    if (attributeName === 'aria-label') return target === control && plainName(oldValue) !== plainName(label)
    if (!words || !control.contains(target)) return false
    if (type === 'characterData') return target === words && plain(oldValue) !== plain(words.textContent)
    return [...addedNodes].some(node => node.contains(words)) && textOf(addedNodes) !== textOf(removedNodes)
  })
}

const buttonsIn = (node: Node): Element[] =>
  node instanceof Element
    ? [...(node.matches('button') ? [node] : []), ...node.querySelectorAll('button')]
    : []

/** What has more buttons is a whole pane or page, which somebody has opened. */
const MOST_IN_PLACE = 4

/** What stood for a control before it was drawn: a button that has gone from there, or the control itself, drawn anew. */
export function comeInPlaceOf(
  control: Element,
  records: readonly MutationRecord[],
): 'itself' | 'another' | 'nothing' | null {
  const drawn = records.flatMap(({ addedNodes, target }) =>
    [...addedNodes].filter(node => node.contains(control)).map(node => ({ node, target })),
  )
  if (!drawn.length) return null
  const places = drawn
    .filter(({ node }) => buttonsIn(node).length <= MOST_IN_PLACE)
    .map(({ target }) => target)
  const gone = records
    .filter(({ target }) => places.includes(target))
    .flatMap(({ removedNodes }) => [...removedNodes].flatMap(buttonsIn))
  const meaning = meaningOf(control)
  if (gone.some(button => button !== control && meaningOf(button) === meaning)) return 'itself'
  return gone.length ? 'another' : 'nothing'
}
