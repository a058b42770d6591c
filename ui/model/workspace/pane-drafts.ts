import { mayBeKept } from '@shared/terminals/kept-commands.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { REVIEW_COMMENTS, sanitizeReviewDrafts } from '../pull-requests/review/review-drafts.ts'
import { withoutUploadPlaceholders } from '../pull-requests/upload-placeholders.ts'

/** Identifies a draft: the kind of its subject, then ids, then the field. */
export type DraftPath = readonly (string | number | null)[]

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

/** Drafts with several fields, such as those of a dialog, whose fields are sent together. */
const FORMS: readonly unknown[] = ['automation-custom-script', 'dialog', 'pull-request-dialog']
const isForm = (value: unknown): boolean =>
  isPlainRecord(value) &&
  Object.values(value).some(isText) &&
  Object.values(value).every(part =>
    Array.isArray(part) ? part.every(isText) : part === null || ['string', 'boolean'].includes(typeof part),
  )

const TEXTS: readonly unknown[] = [
  'agent-call',
  'agent-run',
  'git-amend',
  'git-worktree-merge',
  'task',
  'pull-request',
  'pull-request-conversation',
  'pull-request-review-summary',
]

/** Boolean drafts: a text was being edited, or a worktree is to be kept. */
const CHOICES: readonly unknown[] = ['editing', 'keep']

/**
 * Whether a draft is restored after a restart. Texts and the choices that belong to them are, but no command that may contain a
 * secret.
 */
export function outlivesWindow({ path, value }: StoredPaneDraft): boolean {
  const [kind] = path
  if (kind === 'terminal-prompt') return typeof value === 'string' && mayBeKept(value)
  if (kind === REVIEW_COMMENTS) return sanitizeReviewDrafts(value).length > 0
  if (FORMS.includes(kind)) return isForm(value)
  if (!TEXTS.includes(kind)) return false
  if (typeof value === 'boolean') return value && CHOICES.includes(path.at(-1))
  if (kind === 'pull-request' && path.includes('review-input')) {
    if (!Array.isArray(value)) return isLineComment(value)
    return value.length > 0 && value.every(path.at(-1) === 'replies' ? isReply : isId)
  }
  if (kind === 'task' && isPlainRecord(value)) {
    const parts = Object.values(value)
    const isKnown = path.includes('fix-picks') ? isFixPick : path.at(-1) === 'edits' ? isSliceEdit : null
    return !!isKnown && parts.length > 0 && parts.every(isKnown)
  }
  if (Array.isArray(value)) return value.length > 0 && value.every(isText)
  return isText(value)
}
/** Whether a draft is kept after its pane closes, for the next pane that shows the same subject. */
export const outlivesPane = (draft: StoredPaneDraft): boolean =>
  // Commands that may contain a secret are kept too, but only while the page is open.
  draft.path[0] === 'terminal-prompt'
    ? isText(draft.value)
    : // If worktrees are kept by default, the choice not to keep one counts as well.
      outlivesWindow(draft) || draft.path.at(-1) === 'keep'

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
    const known = { paneId, path: path as DraftPath, value: withoutUploads(value) }
    return outlivesWindow(known) ? [known] : []
  })
}
