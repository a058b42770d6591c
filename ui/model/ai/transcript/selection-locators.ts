import type { ContextLocator } from '@shared/ai/prompt-records.ts'
import type { Task } from '@shared/contract/task-records.ts'

type Boundary = 'start' | 'end'
type Root = Element | null | undefined

function selectionBoundaryElement(range: Range, which: Boundary): Element | null {
  const node = which === 'start' ? range.startContainer : range.endContainer
  if (node instanceof Text) return node.parentElement
  if (!(node instanceof Element)) return null
  const { children } = node
  if (!children.length) return node
  const offset = which === 'start' ? range.startOffset : Math.max(range.endOffset - 1, 0)
  return children[Math.min(offset, children.length - 1)]!
}
function closestAttributedWithin(element: Element | null, attribute: string, root: Root): Element | null {
  for (let one = element; one; one = one.parentElement) {
    if (one.hasAttribute(attribute)) return one
    if (one === root) return null
  }
  return null
}
/**
 * The element with `attribute` at one end of a selection. If that end lies between two such elements, the one inside the
 * selection.
 */
function findSelectionBoundaryElement(
  range: Range,
  which: Boundary,
  attribute: string,
  root?: Root,
): Element | null {
  const from = selectionBoundaryElement(range, which)
  const around = closestAttributedWithin(from, attribute, root)
  if (around) return around
  const next = which === 'start' ? 'nextElementSibling' : 'previousElementSibling'
  for (let one = from?.[next]; one; one = one[next]) {
    const found = one.hasAttribute(attribute) ? one : one.querySelector(`[${attribute}]`)
    if (found) return found
  }
  return null
}
function selectionBoundaryAttribute(
  range: Range,
  which: Boundary,
  attribute: string,
  root?: Root,
): string | null {
  return findSelectionBoundaryElement(range, which, attribute, root)?.getAttribute(attribute) ?? null
}
/** All elements with `attribute` that the selection touches, in document order. */
function selectionElementsWithAttribute(range: Range, attribute: string, root?: Root): Element[] {
  const start = findSelectionBoundaryElement(range, 'start', attribute, root)
  const end = findSelectionBoundaryElement(range, 'end', attribute, root)
  const [first, last] = [start ?? end, end ?? start]
  if (!first || !last) return []
  if (first === last) return [first]
  const all = [...(root ?? document).querySelectorAll(`[${attribute}]`)]
  const [a, b] = [all.indexOf(first), all.indexOf(last)]
  return a < 0 || b < 0 ? [first, last] : all.slice(Math.min(a, b), Math.max(a, b) + 1)
}
function selectionAttributeRange(
  range: Range,
  attribute: string,
  root?: Root,
): { start: string; end: string } | null {
  const start = selectionBoundaryAttribute(range, 'start', attribute, root)
  const end = selectionBoundaryAttribute(range, 'end', attribute, root)
  const [first, last] = [start ?? end, end ?? start]
  return first === null || last === null ? null : { start: first, end: last }
}

/** Line of a diff with its sign as in a patch ("+", "-" or a blank), its file and its line number. */
export interface MarkedDiffLine {
  path: string | null
  sign: string | null
  text: string
  line: number
  side: 'old' | 'new'
}
export interface SelectedDiffLine {
  line: number
  side: 'old' | 'new' | null
  commentable: boolean
}
const columnOf = (element: Element | undefined) => element?.getAttribute('data-diff-column') ?? null
const pathOf = (element: Element | undefined) => element?.getAttribute('data-context-path') ?? null
const codeOf = (line: Element) => line.querySelector('[data-diff-code]') ?? line
/** Whether a selection ends before a line's first character, as after a triple click on the line above. */
function endsBefore(range: Range, line: Element): boolean {
  const rest = range.cloneRange()
  rest.setStart(codeOf(line), 0)
  return !rest.toString()
}
/**
 * Returns the selected lines of a diff. In a split diff, a selection within one column also contains elements of the other column,
 * which are left out.
 */
function selectedDiffLines(range: Range, root?: Root): Element[] {
  const touched = selectionElementsWithAttribute(range, 'data-context-line', root)
  if (touched.length > 1 && endsBefore(range, touched.at(-1)!)) touched.pop()
  const [first, last] = [touched[0], touched.at(-1)]
  const column = columnOf(first) === columnOf(last) ? columnOf(first) : null
  return touched.filter(element => column === null || columnOf(element) === column)
}
/**
 * Returns the selected text of a diff. Whole lines get their signs as in a patch, because an agent couldn't tell removed lines from
 * added ones otherwise. A part of one line is returned unchanged.
 */
export function diffSelectionText(range: Range, selected: string, root?: Root): string {
  const lines = selectedDiffLines(range, root).map(line => ({
    path: pathOf(line),
    sign: line.getAttribute('data-context-sign'),
    text: (codeOf(line).textContent ?? '').replace(/^\u{a0}$/u, ''),
  }))
  return signDiffLines(lines, selected)
}
export function signDiffLines(
  lines: readonly Pick<MarkedDiffLine, 'path' | 'sign' | 'text'>[],
  selected: string,
): string {
  const isPart = lines.length === 1 && lines[0]!.text.trim() !== selected.trim()
  if (!lines.length || isPart || lines.some(({ sign }) => sign === null)) return selected
  return lines
    .map(({ path, sign, text }, index) => {
      const isNextFile = index > 0 && path !== lines[index - 1]!.path
      return `${isNextFile ? `\n${path}:\n` : ''}${sign}${text}`
    })
    .join('\n')
}
/** Returns the selected lines of the first selected file. */
export function diffSelectionLines(range: Range, root?: Root): SelectedDiffLine[] {
  const selected = selectedDiffLines(range, root)
  const elements = selected.filter(element => pathOf(element) === pathOf(selected[0]))
  return elements.flatMap(element => {
    const line = Number.parseInt(element.getAttribute('data-context-line') ?? '', 10)
    const side = element.getAttribute('data-context-line-side')
    if (!Number.isFinite(line)) return []
    return [
      {
        line,
        side: side === 'old' || side === 'new' ? side : null,
        commentable: element.getAttribute('data-context-commentable') !== 'false',
      },
    ]
  })
}

/** Locates a selection in a diff; null when it contains no diff line. */
export function gitDiffSelectionContext(
  range: Range,
  hints: { path?: string; previousPath?: string; commitSha?: string | null } = {},
  root?: Root,
): Extract<ContextLocator, { kind: 'gitDiff' }> | null {
  const path = hints.path ?? selectionBoundaryAttribute(range, 'start', 'data-context-path', root)
  return locateDiffLines(diffSelectionLines(range, root), { ...hints, path })
}
export function locateDiffLines(
  lines: readonly Pick<SelectedDiffLine, 'line' | 'side'>[],
  hints: { path?: string | null; previousPath?: string; commitSha?: string | null },
): Extract<ContextLocator, { kind: 'gitDiff' }> | null {
  const { path } = hints
  if (!lines.length || !path) return null
  const sides = new Set(lines.flatMap(({ side }) => (side ? [side] : [])))
  const [only] = sides
  const side = sides.size === 1 ? only! : 'mixed'
  const numbers = lines.filter(line => side === 'mixed' || line.side === side).map(({ line }) => line)
  return {
    kind: 'gitDiff',
    path,
    previousPath: hints.previousPath ?? null,
    side,
    startLine: Math.min(...numbers),
    endLine: Math.max(...numbers),
    commitSha: hints.commitSha ?? null,
  }
}

/** Locates a selection in a transcript, or in a diff shown inside it; null when it contains no turn. */
export function transcriptSelectionLocator(
  range: Range,
  { sessionKey, threadId = null }: { sessionKey: string; threadId?: string | null },
  root?: Root,
): Extract<ContextLocator, { kind: 'aiTranscript' | 'gitDiff' }> | null {
  const [diff, other] = (['start', 'end'] as const).map(which =>
    closestAttributedWithin(selectionBoundaryElement(range, which), 'data-context-path', root),
  )
  const inDiff = diff && diff === other ? gitDiffSelectionContext(range, {}, diff) : null
  if (inDiff) return inDiff
  const turns = selectionAttributeRange(range, 'data-turn-id', root)
  if (!turns) return null
  const [first, last] = (['start', 'end'] as const).map(which =>
    selectionBoundaryAttribute(range, which, 'data-context-role', root),
  )
  const role = first === last && (first === 'user' || first === 'assistant') ? first : 'mixed'
  return { kind: 'aiTranscript', sessionKey, threadId, startTurnId: turns.start, endTurnId: turns.end, role }
}

const TASK_PARTS = ['title', 'body', 'plan', 'comment'] as const
type TaskPart = (typeof TASK_PARTS)[number]
const COMMENT_AUTHORS = ['user', 'ai', 'system'] as const

/** Locates a selection in a task: the part that contains it, or the whole task when it spans several. */
export function taskContextLocatorFromSelection(
  range: Range,
  { id: taskId, number, projectId, title }: Pick<Task, 'id' | 'number' | 'projectId' | 'title'>,
  root?: Root,
): Extract<ContextLocator, { kind: 'task' }> | null {
  const [start, end] = (['start', 'end'] as const).map(which => {
    const element = findSelectionBoundaryElement(range, which, 'data-task-context-part', root)
    const part = TASK_PARTS.find(known => known === element?.getAttribute('data-task-context-part'))
    return part && { part, element: element! }
  })
  if (!start && !end) return null
  const locator = (part: TaskPart | 'whole') => ({
    kind: 'task' as const,
    projectId,
    taskId,
    number,
    title,
    part,
  })
  const commentOf = (at: typeof start) => at?.element.getAttribute('data-task-comment-id') ?? null
  if (!start || !end || start.part !== end.part || commentOf(start) !== commentOf(end))
    return locator('whole')
  if (start.part !== 'comment') return locator(start.part)
  const commentAuthor = COMMENT_AUTHORS.find(
    known => known === start.element.getAttribute('data-task-comment-author'),
  )
  const commentId = commentOf(start)
  return { ...locator('comment'), ...(commentId && { commentId }), ...(commentAuthor && { commentAuthor }) }
}
