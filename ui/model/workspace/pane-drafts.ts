import { mayBeKept } from '@shared/terminals/kept-commands.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { REVIEW_COMMENTS, sanitizeReviewDrafts } from '../pull-requests/review/review-drafts.ts'
import { withoutUploadPlaceholders } from '../pull-requests/upload-placeholders.ts'

export type DraftPart = string | number | null
/** Identifies a draft: the kind of its subject, then ids, then the field. */
export type DraftPath = readonly [kind: DraftKind, ...parts: DraftPart[]]

export interface StoredPaneDraft {
  paneId: string
  path: DraftPath
  value: unknown
}

const isText = (value: unknown): boolean => typeof value === 'string' && value.trim() !== ''
const isId = (value: unknown): boolean => typeof value === 'number' || isText(value)
/** Whether a value is a draft of a reply: the id of a thread, and the text. */
const isReply = (value: unknown): boolean =>
  Array.isArray(value) && isId(value[0]) && typeof value[1] === 'string'
const isLineComment = (value: unknown): boolean =>
  isPlainRecord(value) &&
  isText(value.body) &&
  isPlainRecord(value.anchor) &&
  isText(value.anchor.path) &&
  typeof value.anchor.line === 'number'

const isFixPick = (value: unknown): boolean =>
  isPlainRecord(value) &&
  typeof value.selected === 'boolean' &&
  typeof value.note === 'string' &&
  (value.choice === null || typeof value.choice === 'string')
const isSliceEdit = (value: unknown): boolean =>
  isPlainRecord(value) &&
  [value.key, value.title, value.size, value.plan].every(text => typeof text === 'string')

/** Fields of a form, such as those of a dialog, which are sent together. */
const isForm = (value: unknown): boolean =>
  isPlainRecord(value) &&
  Object.values(value).some(isText) &&
  Object.values(value).every(part =>
    Array.isArray(part) ? part.every(isText) : part === null || ['string', 'boolean'].includes(typeof part),
  )
/** Texts, and the boolean drafts that belong to them: a text was being edited, or a worktree is to be kept. */
function isWritten(value: unknown, path: readonly DraftPart[]): boolean {
  if (typeof value === 'boolean') return value && ['editing', 'keep'].includes(path.at(-1) as string)
  return Array.isArray(value) ? value.length > 0 && value.every(isText) : isText(value)
}
function isOfReview(value: unknown, path: readonly DraftPart[]): boolean {
  if (!path.includes('review-input')) return isWritten(value, path)
  if (!Array.isArray(value)) return isLineComment(value)
  return value.length > 0 && value.every(path.at(-1) === 'replies' ? isReply : isId)
}
function isOfTask(value: unknown, path: readonly DraftPart[]): boolean {
  if (!isPlainRecord(value)) return isWritten(value, path)
  const parts = Object.values(value)
  const isKnown = path.includes('fix-picks') ? isFixPick : path.at(-1) === 'edits' ? isSliceEdit : null
  return !!isKnown && parts.length > 0 && parts.every(isKnown)
}
const isEditedGraph = (value: unknown): boolean =>
  isPlainRecord(value) &&
  [value.graph, value.base].every(graph => isPlainRecord(graph) && Array.isArray(graph.nodes))
const isEditedDocument = (value: unknown): boolean =>
  isPlainRecord(value) &&
  typeof value.draft === 'string' &&
  typeof value.baseline === 'string' &&
  value.draft !== value.baseline
const isView = (): boolean => false

/**
 * Every kind of draft, with a function that tells whether a value is restored after a restart. What a person wrote is, and the
 * choices that belong to it, but no command that may contain a secret. `isView` stands for what only describes the view.
 */
const KINDS = {
  'agent-call': isWritten,
  'agent-run': isWritten,
  'artifact-data': isEditedDocument,
  'artifact-data-selection': (value, path) => path.at(-1) !== 'search' && isText(value),
  'artifact-inspector': value => value === true,
  automation: isEditedGraph,
  'automation-custom-script': isForm,
  browser: isView,
  'commit-split': value => isPlainRecord(value) && isText(value.id) && isText(value.text),
  dialog: isForm,
  'diff-place': isView,
  'git-amend': isWritten,
  'git-worktree-merge': isWritten,
  'open-changes': isView,
  'open-steps': isView,
  'pull-request': isOfReview,
  'pull-request-conversation': isWritten,
  'pull-request-dialog': isForm,
  [REVIEW_COMMENTS]: value => sanitizeReviewDrafts(value).length > 0,
  'pull-request-review-summary': isWritten,
  'pull-request-view': isView,
  task: isOfTask,
  'terminal-prompt': value => typeof value === 'string' && mayBeKept(value),
  'transcript-place': isView,
} satisfies Record<string, (value: unknown, path: readonly DraftPart[]) => boolean>
export type DraftKind = keyof typeof KINDS

export const outlivesWindow = ({ path, value }: StoredPaneDraft): boolean =>
  Object.hasOwn(KINDS, path[0]) && KINDS[path[0]](value, path)
/**
 * Drafts that only tell which part of an artifact a pane shows. They are forgotten with their pane: the number of kept drafts is
 * limited, so they would push out texts that a person wrote.
 */
const ENDS_WITH_PANE: readonly DraftKind[] = ['artifact-data-selection', 'artifact-inspector']
/** Whether a draft is kept after its pane closes, for the next pane that shows the same subject. */
export const outlivesPane = (draft: StoredPaneDraft): boolean =>
  !ENDS_WITH_PANE.includes(draft.path[0]) &&
  (outlivesWindow(draft) ||
    // Commands that may contain a secret are kept too, but only while the page is open.
    (draft.path[0] === 'terminal-prompt' && isText(draft.value)) ||
    // If worktrees are kept by default, the choice not to keep one counts as well.
    draft.path.at(-1) === 'keep')

/** Whether all panes that show the subject share the draft: comments on pull requests and tasks. */
export const isSharedByPanes = (path: DraftPath): boolean =>
  path.includes('review-input') ||
  path.includes('new-comment') ||
  path[0] === 'pull-request-review-summary' ||
  (path[0] === 'pull-request-conversation' && path.at(-1) === 'body')

/** Removes the placeholders of uploads. An upload that was unfinished when the window closed never completes. */
function withoutUploads(value: unknown): unknown {
  if (typeof value === 'string') return withoutUploadPlaceholders(value)
  if (Array.isArray(value)) return value.map(withoutUploads)
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, withoutUploads(part)]))
}

export function normalizePaneDrafts(raw: unknown): StoredPaneDraft[] {
  return (Array.isArray(raw) ? raw : []).flatMap((draft: unknown) => {
    const { paneId, path, value } = isPlainRecord(draft) ? draft : {}
    if (typeof paneId !== 'string' || !Array.isArray(path)) return []
    const known = { paneId, path: path as unknown as DraftPath, value: withoutUploads(value) }
    return outlivesWindow(known) ? [known] : []
  })
}
