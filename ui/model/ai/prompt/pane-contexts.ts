/*
 * Turns a piece of text and a locator, which says where the text came from, into a context record
 * that can be attached to a prompt. Label and detail are derived from the locator by two separate
 * switches over its kind, so a new kind needs a case in both. Threads and terminal output get
 * their locators here and then take the same path through `createPaneContext`. The parser at the
 * end works in the other direction and decides whether an unknown value may be used as such a
 * record. The only state is a counter for ids.
 */
import type { ContextLocator, ContextOrigin, PaneContext } from '@shared/ai/prompt-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { ELISION_THRESHOLD, elideLongText } from '../../workspace/tabs/text-elision.ts'

/** Maximum length of all contexts of one prompt together. */
export const PROMPT_CONTEXT_CHAR_LIMIT = 24_000

/**
 * A path that ends in a slash has an empty last segment, so the whole path is returned instead:
 * `src/` stays `src/`.
 */
const lastSegment = (path: string) => path.split('/').at(-1) || path
const lineRange = (start: number, end: number) => (start === end ? `${start}` : `${start}-${end}`)
const lines = (start: number, end: number) => (start === end ? `line ${start}` : `lines ${start}-${end}`)

export function paneContextLabel(locator: ContextLocator): string {
  switch (locator.kind) {
    case 'gitDiff':
      return `${lastSegment(locator.path)}:${lineRange(locator.startLine, locator.endLine)}`
    case 'file': {
      const { path, startLine, endLine } = locator
      // A null `startLine` stands for the whole file, and a null `endLine` for a single line:
      // `src/a.ts` with 12 and null becomes `a.ts:12`.
      return lastSegment(path) + (startLine === null ? '' : `:${lineRange(startLine, endLine ?? startLine)}`)
    }
    case 'terminal':
      return locator.sourceLabel || 'Terminal'
    case 'aiTranscript':
      return locator.role === 'user' ? 'Your message' : 'AI reply'
    case 'pullRequest': {
      const { number, path, scope, threadId } = locator
      // The most specific part wins: a thread hides the path, and a path hides the scope. The
      // label of a thread therefore doesn't name its file, but the detail does.
      const part = threadId ? ' thread' : path ? ` · ${lastSegment(path)}` : scope === 'diff' ? ' diff' : ''
      return `PR #${number}${part}`
    }
    case 'task': {
      const { number, part } = locator
      return part === 'whole' || part === 'body' ? `#${number}` : `#${number} ${part}`
    }
  }
}

const AUTHORS = { user: 'user', ai: 'AI', system: 'system' }
/**
 * `comment` has no entry because `paneContextDetail` handles it before the lookup, where it can
 * also add the author.
 */
const TASK_PARTS = { whole: '', title: ' · title', body: ' · description', plan: ' · plan' }

/**
 * Builds the longer description that goes with the label. It keeps what the label drops, such as
 * the full path, the side of a diff, the repository or the title of a task.
 */
function paneContextDetail(locator: ContextLocator): string {
  switch (locator.kind) {
    case 'gitDiff': {
      const { commitSha, endLine, path, previousPath, side, startLine } = locator
      const renamed = previousPath ? ` (renamed from ${previousPath})` : ''
      const commit = commitSha ? ` @ ${commitSha.slice(0, 7)}` : ''
      return `${path} ${lines(startLine, endLine)} (${side})${renamed}${commit}`
    }
    case 'file': {
      const { path, startLine, endLine } = locator
      return startLine === null ? path : `${path} ${lines(startLine, endLine ?? startLine)}`
    }
    case 'terminal': {
      const { sourceLabel, startRow, endRow } = locator
      return `${sourceLabel || 'Terminal'}, ${startRow === endRow ? `row ${startRow}` : `rows ${startRow}-${endRow}`}`
    }
    case 'aiTranscript': {
      const { role, startTurnId, endTurnId } = locator
      const what = role === 'mixed' ? 'conversation' : `${role} message`
      // The turn ids are only compared with each other and never shown.
      return `AI thread ${what}${startTurnId === endTurnId ? '' : ' (multiple turns)'}`
    }
    case 'pullRequest': {
      const { repoFullName, number, path, scope, threadId } = locator
      const base = `${repoFullName}#${number}`
      if (threadId) return `${base} review thread${path ? ` on ${path}` : ''}`
      return base + (path ? ` · ${path}` : scope === 'diff' ? ' · changed files' : '')
    }
    case 'task': {
      const { number, title, part, commentAuthor } = locator
      const by = commentAuthor ? ` by ${AUTHORS[commentAuthor]}` : ''
      return `Task #${number} · ${title}${part === 'comment' ? ` · comment${by}` : TASK_PARTS[part]}`
    }
  }
}

/**
 * Keeps ids apart when several contexts are created in the same millisecond. It is never reset
 * while the module is loaded.
 */
let made = 0

/**
 * `now` goes into both the id and `capturedAtMs`, so the two agree. The origin and locator are
 * stored by reference, so a caller must not change them afterwards.
 */
export function createPaneContext(
  text: string,
  locator: ContextLocator,
  origin: ContextOrigin,
  now = Date.now(),
): PaneContext {
  return {
    id: `pctx-${now.toString(36)}-${(++made).toString(36)}`,
    label: paneContextLabel(locator),
    detail: paneContextDetail(locator),
    ...elideLongText(text),
    capturedAtMs: now,
    origin,
    locator,
  }
}
/**
 * Creates a context for text from a whole AI thread instead of a selection in it. The role `mixed`
 * makes the detail speak of a conversation rather than of one side's message.
 */
export function threadContext(threadId: string, text: string): PaneContext {
  return createPaneContext(
    text,
    {
      kind: 'aiTranscript',
      sessionKey: `ai:${threadId}`,
      threadId,
      startTurnId: '',
      endTurnId: '',
      role: 'mixed',
    },
    { tabId: '', paneId: '' },
  )
}
/** Creates a context from the end of a terminal's output, because errors are usually there. */
export function outputContext(
  output: string,
  { runtimeKey, sourceLabel }: { runtimeKey: string | null; sourceLabel: string },
  origin: ContextOrigin,
): PaneContext {
  // The cut is made before `createPaneContext` elides long text, so `elideLongText` gets no more
  // than the threshold and the end of the output is what it sees. The cut may fall in the middle
  // of a line.
  const text = output.slice(-ELISION_THRESHOLD)
  // Hides the helper `lines` of this module inside the function.
  const lines = text.split('\n')
  // Rows are counted from the start of the kept text, not from the start of the terminal: `a\nbc`
  // gives `endRow` 1 and `endCol` 2. `split` returns at least one element, so the assertion also
  // holds for empty output.
  const rows = { startRow: 0, startCol: 0, endRow: lines.length - 1, endCol: lines.at(-1)!.length }
  const locator = { kind: 'terminal', runtimeKey, sourceLabel, ...rows, endOffset: null } as const
  const context = createPaneContext(text, locator, origin)
  // Replaces the row range in the detail, because these rows count within the excerpt and would
  // mislead a reader.
  return { ...context, detail: `${context.label}, the end of its output` }
}

/**
 * `satisfies` rejects a misspelled kind but doesn't notice one that is absent. A new kind must be
 * added here by hand, or the parser returns null for its contexts. The element type `unknown` lets
 * `includes` take an unchecked value.
 */
const LOCATOR_KINDS: readonly unknown[] = [
  'aiTranscript',
  'gitDiff',
  'terminal',
  'file',
  'pullRequest',
  'task',
] satisfies ContextLocator['kind'][]

/**
 * Returns the same object, not a copy, if it has the shape of a context, and null otherwise. Empty
 * text is accepted, but an empty id is not, because the id is what a context is looked up by.
 */
export function parsePaneContextPayload(value: unknown): PaneContext | null {
  if (!isPlainRecord(value)) return null
  const { id, locator, origin, text } = value
  const isContext =
    typeof id === 'string' &&
    id !== '' &&
    typeof text === 'string' &&
    isPlainRecord(locator) &&
    LOCATOR_KINDS.includes(locator.kind) &&
    isPlainRecord(origin) &&
    typeof origin.tabId === 'string' &&
    typeof origin.paneId === 'string'
  return isContext ? (value as unknown as PaneContext) : null
}
