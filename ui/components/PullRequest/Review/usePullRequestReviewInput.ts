import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewLineComment, ReviewSubmission, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import {
  computed,
  type ComputedRef,
  onScopeDispose,
  type Ref,
  ref,
  shallowRef,
  watch,
  type WritableComputedRef,
} from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { useKeyedPendingGate } from '@/components/Git/useKeyedPendingGate.ts'
import { gitDiffSelectionContext, diffSelectionLines } from '@/model/ai/transcript/selection-locators.ts'
import type { DiffSide } from '@/model/git/diff-types.ts'
import { forgeRequestErrorText } from '@/model/pull-requests/formatters.ts'
import {
  anchorAtLines,
  extendReviewAnchor,
  type ReviewAnchor,
} from '@/model/pull-requests/review/review-anchors.ts'
import { withoutUploadPlaceholders } from '@/model/pull-requests/upload-placeholders.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { draftLocation, type ReviewDraftComment } from '@/model/pull-requests/review/review-drafts.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { followSent } from '@/store/app/sent-text.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import type { TextUpdate } from '../Threads/upload-targets.ts'
import { type AnchoredDraft, type FollowLines, useFollowedAnchor } from './useFollowedAnchor.ts'

interface ComposerDraft extends AnchoredDraft {
  body: string
  corrects?: ReviewDraftComment
}
const EMPTY_COMPOSER: ComposerDraft = { anchor: null, body: '' }
/** Whether the field contains something that could be lost. Editing a draft counts even if all its text was deleted. */
const isWritten = ({ body, corrects }: ComposerDraft): boolean => !!body.trim() || !!corrects
/** Unsent replies by thread. They are stored as JSON, which has no maps, so this is an array. */
type Replies = readonly (readonly [threadId: ForgeItemId, text: string])[]
const NO_REPLIES: Replies = []
const NO_OPEN_REPLIES: readonly ForgeItemId[] = []
const NO_IDS: ReadonlySet<ForgeItemId> = new Set()
const NO_ERRORS: ReadonlyMap<ForgeItemId, string> = new Map()

export type Caret = readonly [start: number, end: number]

export interface ReviewInputSource {
  projectId: () => string | null
  pullId: () => PullRequestId | null
  headSha: () => string | null
  diffRoot: () => HTMLElement | null
  forgeName: () => string
  captureAdd: () => (comment: ReviewLineComment, corrected?: ReviewDraftComment | null) => void
  captureDrop: (draft: ReviewDraftComment) => () => void
  /** Moves a pending comment to these lines, if the person is choosing a place for one. Returns false otherwise. */
  moveHere: (anchor: ReviewAnchor) => boolean
}
/**
 * Comments, replies and reviews written in a pull request's diff. Functions that send something resolve to whether it was sent.
 */
export interface PullRequestReviewInput {
  anchor: ComputedRef<ReviewAnchor | null>
  corrected: ComputedRef<ReviewDraftComment | null>
  followLines: FollowLines
  anchorError: Ref<string | null>
  composerBody: WritableComputedRef<string>
  composerError: Ref<string | null>
  submitError: Ref<string | null>
  /** Error messages by thread, because several replies may be sent at the same time. */
  replyErrors: Ref<ReadonlyMap<ForgeItemId, string>>
  replyDrafts: ComputedRef<ReadonlyMap<ForgeItemId, string>>
  openReplyThreadIds: ComputedRef<ReadonlySet<ForgeItemId>>
  replyingThreadIds: ComputedRef<ReadonlySet<ForgeItemId>>
  resolvingThreadIds: Ref<ReadonlySet<ForgeItemId>>
  submitting: ComputedRef<boolean>
  posting: ComputedRef<boolean>
  anchorFromSelection: () => void
  /** With `isLost`, the line of the unfinished comment is gone, so its text goes along to this one. */
  anchorAtLine: (
    click: { path: string; side: DiffSide; line: number; extend: boolean },
    isLost?: boolean,
  ) => void
  writeOn: (comment: ReviewDraftComment) => void
  clearAnchor: () => void
  cancelComment: () => void
  /** Whether a new comment field may take the focus. If the same field was only mounted again, returns its earlier selection. */
  claimComposerFocus: () => boolean | Caret
  /** Keeps the selection for a field that is mounted again. Returns false if the comment is done, so that no field follows. */
  leaveComposerFocus: (caret: Caret) => boolean
  addSingleComment: (comment: ReviewLineComment) => Promise<boolean>
  /**
   * Asks what to do with an unfinished comment before the person goes on. Resolves to false if they cancel; null if there is
   * none.
   */
  settleComment: () => Promise<boolean> | null
  submitReview: (event: ReviewVerdict, body: string, comments: ReviewLineComment[]) => Promise<boolean>
  reportSubmitError: (text: string) => void
  replyToThread: (threadId: ForgeItemId, body: string) => Promise<boolean>
  setReplyDraft: (threadId: ForgeItemId, text: string) => void
  setReplyOpen: (threadId: ForgeItemId, open: boolean) => void
  /** Discards a reply. A toast offers to undo this. */
  discardReply: (threadId: ForgeItemId) => void
  setThreadResolved: (threadId: ForgeItemId, threadNodeId: string, resolved: boolean) => Promise<boolean>
  captureComposerUpdate: () => TextUpdate
  captureReplyUpdate: (threadId: ForgeItemId) => TextUpdate
}

const replyIn = (replies: Replies, threadId: ForgeItemId) => new Map(replies).get(threadId) ?? ''
function withEntry(replies: Replies, threadId: ForgeItemId, text: string): Replies {
  if (replyIn(replies, threadId) === text) return replies
  const next = new Map(replies)
  if (text) next.set(threadId, text)
  else next.delete(threadId)
  return [...next]
}
function withMember(ids: ReadonlySet<ForgeItemId>, id: ForgeItemId, isIn: boolean) {
  if (ids.has(id) === isIn) return ids
  const next = new Set(ids)
  if (isIn) next.add(id)
  else next.delete(id)
  return next
}

export function usePullRequestReviewInput(source: ReviewInputSource): PullRequestReviewInput {
  const { projectId, pullId, headSha, diffRoot, forgeName } = source
  const store = usePullRequests()
  const showUndoToast = createUndoToastManager(useVelmora().state, useToastQueue)
  const path =
    (...parts: (string | null)[]) =>
    (): DraftPath => ['pull-request', projectId(), pullId(), ...parts]

  const composer = useWorkspaceDraft(path('review-input', 'composer'), () => EMPTY_COMPOSER)
  const replies = useWorkspaceDraft(path('review-input', 'replies'), () => NO_REPLIES)
  const openReplies = useWorkspaceDraft(path('review-input', 'open-replies'), () => NO_OPEN_REPLIES)
  const replying = useWorkspaceDraft(path('replying'), () => NO_IDS)
  const submitGate = useKeyedPendingGate(path('review-input', 'submitting'))
  /** Prevents posting the same comment twice. Each line has its own state, so that another comment can be written meanwhile. */
  const postGate = useKeyedPendingGate(() => {
    const { anchor } = composer.value.value
    return path('comment-posting', anchor && draftLocation(anchor), anchor && anchor.side)()
  })
  const posted = new WeakMap<ReviewAnchor, string>()
  const followLines: FollowLines = async (at, from, to) => {
    const { line, path, side, startLine = line } = at
    // All lines are looked for, because one in the middle may have been changed.
    const lines = Array.from({ length: line - startLine + 1 }, (_, above) => line - above)
    const wanted = { path, side, from, to, lines }
    const [project, pull] = place() ?? []
    const found = project && pull ? await store.findPullRequestLines(project, pull, wanted) : null
    const [last, first] = [found?.[0], found?.at(-1)]
    if (!found || !last || !first) return null
    const isTorn = last.line - first.line !== line - startLine
    const start = at.startLine === undefined ? {} : { startLine: Math.min(first.line, last.line) }
    return {
      now: { ...at, ...start, path: last.path, line: last.line },
      isChanged: isTorn || found.some(({ isChanged }) => isChanged),
    }
  }
  useFollowedAnchor({
    draft: composer,
    headSha,
    isPosting: () => postGate.pending.value,
    followLines,
  })

  const anchorError = ref<string | null>(null)
  const composerError = ref<string | null>(null)
  const submitError = ref<string | null>(null)
  const replyErrors = shallowRef(NO_ERRORS)
  function tellAt(threadId: ForgeItemId, message = ''): void {
    const others = [...replyErrors.value].filter(([id]) => id !== threadId)
    replyErrors.value = new Map(message ? [...others, [threadId, message]] : others)
  }
  const resolvingThreadIds = shallowRef(NO_IDS)

  /** Increases when the pane shows another pull request, so that late answers for the former one change nothing here. */
  let generation = 0
  watch(
    () => [projectId(), pullId()].join('#'),
    () => {
      generation++
      anchorError.value = composerError.value = submitError.value = null
      replyErrors.value = NO_ERRORS
      resolvingThreadIds.value = NO_IDS
    },
    { flush: 'sync' },
  )
  const flow = createPullRequestActionFlow(useToastQueue())
  const isVisible = usePaneDataVisibility()
  onScopeDispose(() => (generation = NaN))
  /** Sends a request and reports a failure: in the field, or in a toast if the pane no longer shows this pull request. */
  function send(
    action: string,
    [projectId, pullId]: [projectId: string, pullId: PullRequestId],
    request: () => Promise<unknown>,
    /** Shows an error in the field. Returns false if the person wouldn't see it there. */
    tell: (message: string) => unknown,
  ): Promise<boolean> {
    const begun = generation
    return flow.run(action, projectId, pullId, request, error => {
      if (begun !== generation) return false
      return tell(forgeRequestErrorText(error, forgeName())) !== false && isVisible.value
    })
  }
  function place(): [projectId: string, pullId: PullRequestId] | null {
    const [project, pull] = [projectId(), pullId()]
    return project && pull !== null ? [project, pull] : null
  }

  let anchored = 0
  let focused = 0
  let left: Caret | null = null
  function setComposer(draft: ComposerDraft, writtenAt = headSha()): void {
    anchorError.value = composerError.value = null
    composer.value.value = { ...draft, headSha: writtenAt }
    anchored++
  }
  /** Discards a comment. A toast offers to undo this, because a click outside of the field is enough for it. */
  function throwAway(draft: ComposerDraft, restore = composer.captureRestore()): void {
    const { anchor, body, corrects } = draft
    if (!anchor || !body.trim() || body === corrects?.body) return
    showUndoToast({
      title: corrects ? 'Correction discarded' : 'Comment discarded',
      description: draftLocation(anchor),
      undo: () =>
        restore(now => {
          anchored++
          throwAway(now, restore)
          return draft
        }),
    })
  }
  async function askAboutComment(anchor: ReviewAnchor, before: ComposerDraft): Promise<boolean> {
    const place = draftLocation(anchor)
    const answer = await askConfirmation(
      before.corrects && !before.body.trim()
        ? {
            title: 'Take your comment out of the review?',
            description: `You have emptied your comment at ${place}.`,
            confirmLabel: 'Take it out',
            secondaryLabel: 'Leave as it was',
          }
        : before.corrects
          ? {
              title: 'Take your correction into the review?',
              description: `You are still changing your comment at ${place}. It stays in the review either way.`,
              confirmLabel: 'Take it in',
              secondaryLabel: 'Leave as it was',
            }
          : {
              title: 'Add your comment to the review?',
              description: `You are still writing at ${place}.`,
              confirmLabel: 'Add to review',
              secondaryLabel: 'Discard',
            },
    )
    // Read the text again, because the end of an upload may have changed it while the question was open.
    const now = composer.value.value
    if (!answer || now.anchor !== before.anchor) return false
    const body = withoutUploadPlaceholders(now.body.trim())
    if (answer === true && body) source.captureAdd()({ ...anchor, body }, now.corrects)
    else if (answer === true && now.corrects) source.captureDrop(now.corrects)()
    setComposer(EMPTY_COMPOSER)
    if (answer !== true) throwAway(now)
    return true
  }
  /** Returns null if no comment is being written, or none that could be lost. */
  function settleComment(): Promise<boolean> | null {
    const before = composer.value.value
    if (!before.anchor || !isWritten(before)) return null
    const isPosting = postGate.pending.value && before.body === posted.get(before.anchor)
    if (!isPosting && before.body !== before.corrects?.body) return askAboutComment(before.anchor, before)
    // Nothing can be lost: the comment is already being posted, or is an unchanged draft.
    setComposer(EMPTY_COMPOSER)
    return null
  }
  async function setAnchor(anchor: ReviewAnchor, body: string): Promise<void> {
    if (source.moveHere(anchor)) return
    const draft = composer.value.value
    const before = draft.anchor
    const isSame = before && draftLocation(before) === draftLocation(anchor) && before.side === anchor.side
    const isWriting = !body && isWritten(draft)
    const asked = isWriting && !isSame && settleComment()
    if (asked && !(await asked)) return
    const goesOn = body || (isWriting && isSame)
    setComposer(goesOn ? { ...draft, anchor } : { anchor, body })
  }

  return {
    settleComment,
    anchor: computed(() => composer.value.value.anchor),
    corrected: computed(() => composer.value.value.corrects ?? null),
    followLines,
    anchorError,
    composerBody: computed({
      get: () => composer.value.value.body,
      set: body => (composer.value.value = { ...composer.value.value, body }),
    }),
    composerError,
    submitError,
    replyErrors,
    replyDrafts: computed(() => new Map(replies.value.value)),
    openReplyThreadIds: computed(() => new Set(openReplies.value.value)),
    replyingThreadIds: replying.value,
    resolvingThreadIds,
    submitting: computed(() => submitGate.pending.value),
    posting: computed(() => postGate.pending.value),

    // If the selection isn't valid, an unfinished comment stays as it is.
    anchorFromSelection() {
      const selection = document.getSelection()
      const range = selection?.rangeCount && !selection.isCollapsed ? selection.getRangeAt(0) : null
      const root = diffRoot()
      const lines =
        range && root?.contains(range.commonAncestorContainer) ? diffSelectionLines(range, root) : []
      const place = lines.length ? gitDiffSelectionContext(range!, {}, root) : null
      if (!place) anchorError.value = 'Select the lines to comment on in the diff first.'
      else if (place.side === 'mixed')
        anchorError.value = `Select lines on one side of the diff — ${forgeName()} anchors a comment to either the old or the new file.`
      else if (lines.some(({ commentable }) => !commentable))
        anchorError.value = `${forgeName()} only takes comments on lines inside the diff itself. This selection reaches into surrounding file context — pick lines closer to a change.`
      else
        void setAnchor(
          anchorAtLines(place.path, place.side === 'old' ? 'LEFT' : 'RIGHT', place.startLine, place.endLine),
          '',
        )
    },
    anchorAtLine(click, isLost = false) {
      const { anchor, body } = composer.value.value
      void setAnchor(extendReviewAnchor(isLost ? null : anchor, click), isLost || click.extend ? body : '')
    },
    writeOn(corrects) {
      const { path, side, line, startLine, startSide, body } = corrects
      const anchor = { path, side, line, ...(startLine && { startLine, startSide }) }
      setComposer({ anchor, body, corrects }, corrects.headSha)
    },
    clearAnchor() {
      anchorError.value = composerError.value = null
      composer.clear()
    },
    cancelComment() {
      const before = composer.value.value
      anchorError.value = composerError.value = null
      composer.clear()
      throwAway(before)
    },
    claimComposerFocus() {
      const claimed = focused !== anchored || (left ?? false)
      focused = anchored
      left = null
      return claimed
    },
    leaveComposerFocus(caret) {
      left = caret
      return composer.value.value.anchor !== null
    },
    async addSingleComment(comment) {
      const [at, commitId] = [place(), headSha()]
      if (!at || !commitId) {
        composerError.value = 'The diff has not finished loading yet.'
        return false
      }
      const release = postGate.start()
      if (!release) return false
      composerError.value = null
      const [clear, update] = [composer.captureClear(), composer.captureUpdate()]
      const readComposer = composer.captureRead()
      // Newer commits may be shown already, while the comment's line is still being searched in them.
      const { anchor, body: written, corrects, headSha: writtenAt } = readComposer()
      if (anchor) posted.set(anchor, written)
      const isLeft = () => readComposer().anchor !== anchor
      const keep = source.captureAdd()
      const drop = corrects && source.captureDrop(corrects)
      const settle = followSent(() => readComposer().body)
      const isSent = await send(
        'line comment',
        at,
        () => store.createPullRequestReviewComment(...at, writtenAt ?? commitId, comment),
        message => !isLeft() && (composerError.value = message),
      )
      const body = settle(isSent)
      // The person has begun another comment meanwhile. Add the failed one to the review, so that its text isn't lost.
      if (!isSent && isLeft()) keep(comment, corrects)
      if (isSent) drop?.()
      if (isSent && !clear()) update(draft => ({ ...draft, body }))
      release()
      return isSent
    },
    async submitReview(event, body, comments) {
      const [at, commitId] = [place(), headSha()]
      if (!at || !commitId) return false
      const release = submitGate.start()
      if (!release) return false
      submitError.value = null
      const submission: ReviewSubmission = { event, body: body.trim() || null, comments, commitId }
      const isSent = await send(
        'review',
        at,
        () => store.submitPullRequestReview(...at, submission),
        message => (submitError.value = message),
      )
      release()
      return isSent
    },
    reportSubmitError: text => (submitError.value = text),

    async replyToThread(threadId, body) {
      const at = place()
      if (!at || replying.value.value.has(threadId)) return false
      const updateReplying = replying.captureRestore()
      updateReplying(ids => withMember(ids, threadId, true))
      const readReplies = replies.captureRead()
      const settle = followSent(() => replyIn(readReplies(), threadId))
      const updateReplies = replies.captureUpdate()
      const updateOpen = openReplies.captureUpdate()
      tellAt(threadId)
      const isSent = await send(
        'reply',
        at,
        () => store.replyToPullRequestReviewThread(...at, threadId, body),
        message => tellAt(threadId, message),
      )
      // If the person has typed more during the request, this text stays in the field as the next reply.
      const next = settle(isSent)
      if (isSent) updateReplies(known => withEntry(known, threadId, next))
      if (isSent && !next) updateOpen(known => known.filter(id => id !== threadId))
      updateReplying(ids => withMember(ids, threadId, false))
      return isSent
    },
    setReplyDraft: (threadId, text) => (replies.value.value = withEntry(replies.value.value, threadId, text)),
    setReplyOpen: (threadId, open) =>
      (openReplies.value.value = [...withMember(new Set(openReplies.value.value), threadId, open)]),
    discardReply(threadId) {
      const text = replyIn(replies.value.value, threadId)
      const restore = replies.captureRestore()
      restore(known => withEntry(known, threadId, ''))
      showUndoToast({
        title: 'Reply discarded',
        description: text,
        undo: () => restore(known => withEntry(known, threadId, text)),
      })
    },

    async setThreadResolved(threadId, threadNodeId, resolved) {
      const at = place()
      if (!at || !threadNodeId || resolvingThreadIds.value.has(threadId)) return false
      const begun = generation
      resolvingThreadIds.value = withMember(resolvingThreadIds.value, threadId, true)
      tellAt(threadId)
      const [updateOpen, readReplies] = [openReplies.captureUpdate(), replies.captureRead()]
      const isDone = await send(
        'conversation',
        at,
        () => store.setPullRequestReviewThreadResolved(...at, threadNodeId, resolved),
        message => tellAt(threadId, message),
      )
      // When a thread is resolved, close its reply field if it is empty.
      if (isDone && resolved && !replyIn(readReplies(), threadId).trim())
        updateOpen(known => known.filter(id => id !== threadId))
      if (begun === generation)
        resolvingThreadIds.value = withMember(resolvingThreadIds.value, threadId, false)
      return isDone
    },

    captureComposerUpdate() {
      const update = composer.captureUpdate()
      return change =>
        update(draft => {
          const body = change(draft.body)
          return body === draft.body ? draft : { ...draft, body }
        })
    },
    captureReplyUpdate(threadId) {
      const update = replies.captureUpdate()
      return change => update(known => withEntry(known, threadId, change(replyIn(known, threadId))))
    },
  }
}
