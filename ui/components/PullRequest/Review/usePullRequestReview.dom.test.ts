import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ReviewThread, WantedLines } from '@shared/pull-requests/reviews.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, h, nextTick, ref } from 'vue'
import type { PaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { listShownThreads } from '@/model/pull-requests/review/thread-actions.ts'
import { normalizePaneDrafts } from '@/model/workspace/pane-drafts.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

/** Each request to the forge is pending until the test answers it. */
const requests: { sent: unknown[]; answer: (error?: string, more?: object) => Promise<void> }[] = []
const request = (...sent: unknown[]) =>
  new Promise<void>((resolve, reject) =>
    requests.push({
      sent,
      async answer(error, more) {
        if (error) reject(Object.assign(new Error(error), more))
        else resolve()
        await new Promise(done => setTimeout(done))
      },
    }),
  )
const renamed = new Map<string, string>()
/** The line that is left where the commented ones were deleted, if they were. */
const nearest = { line: null as number | null }
vi.mock('@/store/pull-requests/pull-requests-area.ts', () => ({
  usePullRequests: () => ({
    getPullRequest: () => null,
    // Between any two commits, five lines were added at the top, and line 1 was changed.
    findPullRequestLines: async (_: string, _number: number, { lines, path }: WantedLines) =>
      lines.map(line => ({
        path: renamed.get(path) ?? path,
        line: nearest.line ?? line + 5,
        isChanged: line === 1 || nearest.line !== null,
      })),
    createPullRequestReviewComment: request,
    submitPullRequestReview: request,
    replyToPullRequestReviewThread: request,
    setPullRequestReviewThreadResolved: request,
  }),
}))
await new FakeBackend().openPage()
const { providePaneScope } = await import('@/components/Common/Panes/pane-scope.ts')
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { createWorkspaceTab, state } = await import('@/store/app/state.ts')
const { clearWorkspaceDraftsForResource } = await import('@/store/workspace/drafts/shared-drafts.ts')
const { usePullRequestReview } = await import('./usePullRequestReview.ts')

const pane = createBoundLeaf()
const number = ref(1)
const headSha = ref('a1')
const isLoaded = ref(true)
function open(paneId = pane.id) {
  let review: ReturnType<typeof usePullRequestReview>
  const View = defineComponent(() => {
    review = usePullRequestReview({
      pane: () => findPaneNode(state, paneId)?.leaf ?? pane,
      projectId: () => 'p',
      pullId: () => pullRequestId({ repoFullName: 'ann/shop', number: number.value }),
      headSha: () => headSha.value,
      diffRoot: () => null,
      forgeName: () => 'GitHub',
      isLoaded: () => isLoaded.value,
    })
    return () => h('i')
  })
  const page = mount(
    defineComponent(() => {
      providePaneScope({ paneId } as PaneScope)
      return () => h(View)
    }),
    { global: { plugins: [{ install: installToastQueue }] } },
  )
  return { ...review!, unmount: () => page.unmount() }
}
const comment = (line: number, body: string) => ({ path: 'a.ts', side: 'RIGHT', line, body }) as const
const click = { path: 'a.ts', side: 'new', line: 3, extend: false } as const

enableAutoUnmount(afterEach)
beforeEach(() => {
  requests.splice(0)
  for (const kind of ['pull-request', 'pull-request-review-comments', 'pull-request-review-summary'] as const)
    clearWorkspaceDraftsForResource([kind])
  number.value = 1
  headSha.value = 'a1'
  state.tabs = [{ ...createWorkspaceTab(), root: { ...pane } }]
})

test('text written while a review is being sent is kept for the next one', async () => {
  const { addToReview, drafts, reviewBody, submitReview, actions } = open()
  addToReview(comment(1, 'one'))
  reviewBody.value = 'Fine'
  const sending = submitReview('approve', 'Fine')
  expect(await submitReview('approve', 'Fine')).toBe(false)
  addToReview(comment(2, 'two'))
  reviewBody.value = 'Fine And one more'
  await requests[0]!.answer()
  expect(await sending).toBe(true)
  expect(drafts.value.map(({ body }) => body)).toEqual(['two'])
  expect(reviewBody.value).toBe('And one more')
  expect(requests[0]!.sent).toMatchObject([
    'p',
    'ann/shop#1',
    { event: 'approve', body: 'Fine', commitId: 'a1' },
  ])

  addToReview(comment(1, 'one'))
  void submitReview('comment', '')
  await requests[1]!.answer('GitHub is tired')
  expect(actions.submitError.value).toBe('GitHub is tired')
  expect(drafts.value).toHaveLength(2)
})

test('the first approval is refused if new commits came while the diff was open', async () => {
  isLoaded.value = false
  const { actions, submitReview } = open()
  // The first commit was only cached. When the forge reports another one, the person hasn't missed a new commit.
  headSha.value = 'b2'
  isLoaded.value = true
  const approve = () => submitReview('approve', '')
  void approve()
  await requests[0]!.answer('Tired')
  headSha.value = 'c3'
  expect(await approve()).toBe(false)
  expect(actions.submitError.value).toContain('New commits')
  void approve()
  expect(requests[1]!.sent).toMatchObject(['p', 'ann/shop#1', { commitId: 'c3' }])
})

test.each(['new', 'old'] as const)('an unfinished comment on the %s side moves with its line', async side => {
  const { actions, addToReview, drafts, editDraft } = open()
  addToReview({ ...comment(8, 'Before'), side: side === 'old' ? 'LEFT' : 'RIGHT' })
  actions.anchorAtLine({ ...click, side })
  actions.composerBody.value = 'Why'
  headSha.value = 'b2'
  // The line isn't found yet, so the comment still belongs to the former commit.
  void actions.addSingleComment(comment(3, 'Why'))
  expect(requests[0]!.sent).toMatchObject(['p', 'ann/shop#1', 'a1', { line: 3 }])
  await requests[0]!.answer('New commits')
  await expect.poll(() => actions.anchor.value?.line).toBe(8)
  expect(actions.composerBody.value).toBe('Why')
  actions.clearAnchor()
  // A draft that was moved by a new commit is opened at its new line.
  await editDraft(drafts.value[0]!)
  await expect.poll(() => actions.anchor.value?.line).toBe(13)
})

test('starting another comment asks what to do with the unfinished one', async () => {
  const { setConfirmationPresenter } = await import('@/store/app/confirmation.ts')
  const answers = [false, true, false] as const
  let asked = 0
  setConfirmationPresenter(() => Promise.resolve(answers[asked++]!))
  const { actions, addToReview, drafts, editDraft, submitReview } = open()
  actions.anchorAtLine(click)
  actions.composerBody.value = 'A long thought'
  actions.anchorAtLine(click)
  const begin = () => actions.anchorAtLine({ ...click, line: 2 })
  begin()
  await nextTick()
  expect([asked, actions.anchor.value?.line, actions.composerBody.value]).toEqual([1, 3, 'A long thought'])
  begin()
  await expect.poll(() => actions.anchor.value?.line).toBe(2)
  expect(drafts.value).toMatchObject([{ line: 3, body: 'A long thought' }])
  addToReview(comment(3, 'And more'))
  expect(drafts.value).toMatchObject([{ line: 3, body: 'A long thought\n\nAnd more' }])

  // Editing a draft opens its line.
  await editDraft(drafts.value[0]!)
  expect(actions.anchor.value?.line).toBe(3)
  addToReview(comment(3, actions.composerBody.value.replace('long', 'short')))
  expect(drafts.value).toMatchObject([{ line: 3, body: 'A short thought\n\nAnd more' }])

  // Submitting the review also asks what to do with an unfinished comment.
  actions.anchorAtLine(click)
  actions.composerBody.value = 'Wait'
  await submitReview('approve', '')
  expect([asked, actions.composerBody.value, drafts.value.length]).toEqual([3, 'Wait', 1])
})

test('a review that fails after its pane was closed is reported in a toast', async () => {
  const { useToastQueue } = await import('@/platform/toast-queue.ts')
  const toastTexts = () => useToastQueue().toasts.value.flatMap(({ description }) => description ?? [])
  const { submitReview, actions, unmount } = open()
  void submitReview('approve', '')
  await requests[0]!.answer('GitHub is tired')
  expect([toastTexts(), actions.submitError.value]).toEqual([[], 'GitHub is tired'])
  void submitReview('approve', '')
  unmount()
  await requests[1]!.answer('GitHub is tired')
  expect(toastTexts()).toEqual(['#1: GitHub is tired'])
})

test('a review isn’t sent until comments of an older commit are discarded or confirmed', async () => {
  const { addToReview, discardDraft, reanchorDraft, staleDrafts, submitReview, actions } = open()
  addToReview(comment(1, 'one'))
  addToReview(comment(2, 'two'))
  headSha.value = 'b2'
  expect(await submitReview('approve', '')).toBe(false)
  expect(actions.submitError.value).toContain('a.ts:1, a.ts:2')
  discardDraft(comment(2, 'two'))
  await nextTick()
  expect(actions.submitError.value).toContain('a.ts:1. Discard')
  reanchorDraft(staleDrafts.value[0]!)
  await nextTick()
  expect(actions.submitError.value).toBeNull()
  void submitReview('approve', '')
  await requests[0]!.answer()
  expect(requests[0]!.sent).toMatchObject(['p', 'ann/shop#1', { comments: [{ body: 'one' }] }])
})

test('pending comments move with their lines, and those whose lines were changed wait to be confirmed', async () => {
  const { addToReview, drafts, discardDraft, editDraft, actions, reanchorDraft, staleDrafts } = open()
  for (const line of [1, 2, 7]) addToReview(comment(line, `at ${line}`))
  await editDraft(comment(7, 'at 7'))
  headSha.value = 'b2'
  const places = () => drafts.value.map(({ line, body }) => `${line} ${body}`)
  // A comment that is being edited stays at its line. So does the one that would otherwise move to the same line.
  await expect.poll(() => actions.anchor.value?.line).toBe(12)
  expect(places()).toEqual(['6 at 1', '2 at 2', '7 at 7'])
  actions.cancelComment()
  await expect.poll(places).toEqual(['6 at 1', '7 at 2', '12 at 7'])
  expect(staleDrafts.value.map(({ body }) => body)).toEqual(['at 1'])
  reanchorDraft(staleDrafts.value[0]!)
  expect([places()[0], staleDrafts.value]).toEqual(['6 at 1', []])

  // Newer commits may move several comments to one line, where each is still its own.
  drafts.value.forEach(discardDraft)
  for (const line of [2, 3]) addToReview(comment(line, `at ${line}`))
  nearest.line = 4
  headSha.value = 'd4'
  await expect.poll(places).toEqual(['4 at 2', '4 at 3'])
  discardDraft(drafts.value[1]!)
  expect(places()).toEqual(['4 at 2'])
  nearest.line = null

  // Only the line in the middle of this comment was changed.
  drafts.value.forEach(discardDraft)
  addToReview({ ...comment(2, 'long'), startLine: 0, startSide: 'RIGHT' })
  headSha.value = 'c3'
  await expect.poll(() => drafts.value).toMatchObject([{ startLine: 5, line: 7, isOvertaken: true }])
})

test('a pending comment whose line was changed moves to a chosen line or into the summary', async () => {
  const { actions, addToReview, drafts, movedDraft, moveDraft, moveToSummary, reviewBody, submitReview } =
    open()
  addToReview(comment(1, 'one'))
  addToReview(comment(2, 'two'))
  headSha.value = 'b2'
  await expect.poll(() => drafts.value).toMatchObject([{ line: 6, isOvertaken: true }, { line: 7 }])
  actions.anchorAtLine(click)
  actions.composerBody.value = 'Another thought'
  moveDraft(drafts.value[0]!)
  actions.anchorAtLine({ ...click, line: 9 })
  expect(drafts.value.map(({ line, body }) => [line, body])).toEqual([
    [7, 'two'],
    [9, 'one'],
  ])
  // The next "+" starts a comment again, and the unfinished one has stayed.
  expect([movedDraft.value, actions.anchor.value?.line, actions.composerBody.value]).toEqual([
    null,
    3,
    'Another thought',
  ])
  actions.clearAnchor()

  reviewBody.value = 'Fine'
  moveToSummary(drafts.value[0]!)
  expect(reviewBody.value).toBe('Fine\n\n`a.ts`: two')
  void submitReview('comment', reviewBody.value)
  expect(requests[0]!.sent).toMatchObject(['p', 'ann/shop#1', { comments: [{ line: 9, body: 'one' }] }])
})

test('a pending comment follows its renamed file, so that the review can be sent', async () => {
  const { addToReview, drafts, submitReview } = open()
  addToReview(comment(2, 'two'))
  renamed.set('a.ts', 'b.ts')
  headSha.value = 'b2'
  await expect.poll(() => drafts.value).toMatchObject([{ path: 'b.ts', line: 7, headSha: 'b2' }])
  renamed.clear()
  void submitReview('comment', '')
  expect(requests).toHaveLength(1)
})

test('no pane moves comments while another one submits them, or they would stay and be submitted again', async () => {
  const other = createBoundLeaf()
  state.tabs = [...state.tabs, { ...createWorkspaceTab(), root: other }]
  const { addToReview, drafts, submitReview } = open()
  open(other.id)
  addToReview(comment(2, 'two'))
  const sending = submitReview('comment', '')
  headSha.value = 'b2'
  await new Promise(done => setTimeout(done))
  await requests[0]!.answer()
  await sending
  expect(drafts.value).toEqual([])
})

test('a pane that shows another pull request keeps the comments of both apart', async () => {
  const { addToReview, drafts, submitReview } = open()
  addToReview(comment(1, 'for the first'))
  number.value = 2
  expect(drafts.value).toEqual([])
  addToReview(comment(1, 'for the second'))
  void submitReview('comment', '')
  number.value = 1
  await requests[0]!.answer()
  expect(requests[0]!.sent).toMatchObject(['p', 'ann/shop#2', { comments: [{ body: 'for the second' }] }])
  expect(drafts.value.map(({ body }) => body)).toEqual(['for the first'])
  number.value = 2
  expect(drafts.value).toEqual([])
})

test('undoing a discard restores the text in its own pull request, whatever the pane shows', async () => {
  const { useToastQueue } = await import('@/platform/toast-queue.ts')
  const toasts = useToastQueue()
  const undo = () => {
    const [press] = [toasts.toasts.value.at(-1)!.actions![0]!.onClick!].flat()
    press!(new MouseEvent('click'))
  }
  const { actions, addToReview, discardReview, drafts, reviewBody, unmount } = open()
  actions.anchorAtLine(click)
  actions.composerBody.value = 'Half a thought'
  actions.cancelComment()
  number.value = 2
  undo()
  expect(actions.composerBody.value).toBe('')
  number.value = 1
  expect(actions.composerBody.value).toBe('Half a thought')

  addToReview(comment(1, 'one'))
  reviewBody.value = 'Fine'
  discardReview()
  unmount()
  undo()
  const next = open()
  expect([next.drafts.value.length, next.reviewBody.value]).toEqual([1, 'Fine'])
  expect(drafts.value).toHaveLength(1)
})

test('a review in progress is the same in every pane, and stays when one is closed', async () => {
  state.ready = true
  open().addToReview(comment(1, 'first'))
  const second = createBoundLeaf()
  state.tabs = [{ ...createWorkspaceTab(), root: { ...second } }]
  await nextTick()
  const { addToReview, drafts, submitReview } = open(second.id)
  addToReview(comment(2, 'second'))
  expect(drafts.value.map(({ body }) => body)).toEqual(['first', 'second'])
  await nextTick()
  expect(normalizePaneDrafts(state.paneDrafts)).toMatchObject([{ value: [{}, {}] }])
  void submitReview('comment', '')
  await requests[0]!.answer()
  expect(drafts.value).toEqual([])
})

test('a comment can be written while the last one is posted; if that fails, the last one is added to the review', async () => {
  const { actions, drafts } = open()
  for (const [line, error] of [
    [3, undefined],
    [4, 'offline'],
  ] as const) {
    actions.anchorAtLine({ ...click, line })
    actions.composerBody.value = 'Why?'
    void actions.addSingleComment(comment(line, 'Why?'))
    actions.anchorAtLine({ ...click, line: 9 })
    actions.composerBody.value = 'Next'
    await requests.at(-1)!.answer(error)
    expect([actions.anchor.value?.line, actions.composerBody.value]).toEqual([9, 'Next'])
    expect([actions.posting.value, actions.composerError.value]).toEqual([false, null])
    actions.clearAnchor()
  }
  expect(drafts.value).toMatchObject([{ line: 4, body: 'Why?' }])
})

test('an unsent reply is shown in every pane, and stays when the pane where it was written is closed', async () => {
  const first = open()
  const second = createBoundLeaf()
  state.tabs = [...state.tabs, { ...createWorkspaceTab(), root: { ...second } }]
  const { actions } = open(second.id)
  actions.setReplyOpen(8, true)
  actions.setReplyOpen(8, false)
  first.actions.setReplyOpen(7, true)
  first.actions.setReplyDraft(7, 'Because')
  const shown = () => [actions.replyDrafts.value.get(7), actions.openReplyThreadIds.value.has(7)]
  expect(shown()).toEqual(['Because', true])
  state.tabs = state.tabs.slice(1)
  await nextTick()
  expect(shown()).toEqual(['Because', true])
  actions.setReplyDraft(9, 'Another')
  expect(actions.replyDrafts.value.size).toBe(2)
})

test('a resolved thread stays visible while a reply is being written', async () => {
  const { actions } = open()
  const threads = ['one', 'two'].map(id => ({ id, isResolved: true }) as ReviewThread)
  const shown = () => listShownThreads(threads, false, actions.openReplyThreadIds.value).map(({ id }) => id)
  for (const { id } of threads) actions.setReplyOpen(id, true)
  actions.setReplyDraft('one', 'But why')
  for (const { id } of threads) void actions.setThreadResolved(id, `node-${id}`, true)
  for (const { answer } of requests) await answer()
  expect(shown()).toEqual(['one'])
  void actions.replyToThread('one', 'But why')
  await requests.at(-1)!.answer()
  expect(shown()).toEqual([])
})

test('a failed comment or reply keeps its text, and text typed during the request is kept', async () => {
  const { actions } = open()
  actions.anchorAtLine(click)
  actions.composerBody.value = 'Why?'
  void actions.addSingleComment(comment(3, 'Why?'))
  await requests[0]!.answer('offline')
  expect([actions.composerBody.value, actions.composerError.value]).toEqual(['Why?', 'offline'])
  void actions.addSingleComment(comment(3, 'Why?'))
  await requests[1]!.answer()
  expect(actions.anchor.value).toBeNull()

  actions.setReplyOpen(7, true)
  actions.setReplyDraft(7, 'Yes')
  void actions.replyToThread(7, 'Yes')
  expect([...actions.replyingThreadIds.value]).toEqual([7])
  actions.setReplyDraft(7, 'Yes And more')
  await requests[2]!.answer()
  expect([actions.replyDrafts.value.get(7), actions.openReplyThreadIds.value.has(7)]).toEqual([
    'And more',
    true,
  ])
  void actions.replyToThread(7, 'And more')
  void actions.replyToThread(8, 'Here, too')
  await requests[4]!.answer('offline')
  await requests[3]!.answer()
  expect([...actions.replyErrors.value]).toEqual([[8, 'offline']])
  expect([actions.replyDrafts.value.size, actions.openReplyThreadIds.value.size]).toEqual([0, 0])
})

test('a pending comment keeps its former text until an edit of it is added or posted', async () => {
  const { actions, addToReview, drafts, editDraft, submitReview } = open()
  const texts = () => drafts.value.map(({ body }) => body)
  addToReview(comment(1, 'one'))
  addToReview(comment(2, 'two'))
  await editDraft(drafts.value[0]!)
  actions.composerBody.value = 'ONE'
  actions.cancelComment()
  expect([texts(), actions.anchor.value]).toEqual([['one', 'two'], null])
  // If the comment wasn't changed, closing it doesn't ask anything.
  await editDraft(drafts.value[0]!)
  await editDraft(drafts.value[1]!)
  expect(actions.composerBody.value).toBe('two')
  void actions.addSingleComment(comment(2, 'TWO'))
  await requests[0]!.answer()
  expect(texts()).toEqual(['one'])
  await editDraft(drafts.value[0]!)
  void submitReview('comment', '')
  expect([requests[1]!.sent[2], actions.anchor.value]).toMatchObject([{ comments: [{ body: 'one' }] }, null])
  await requests[1]!.answer('GitHub is tired')
  // If the person submits the review and discards the edit (`secondary`), the earlier text is sent.
  const { setConfirmationPresenter } = await import('@/store/app/confirmation.ts')
  setConfirmationPresenter(() => Promise.resolve('secondary'))
  await editDraft(drafts.value[0]!)
  actions.composerBody.value = 'ONE'
  void submitReview('approve', '')
  await expect.poll(() => requests[2]?.sent[2]).toMatchObject({ comments: [{ body: 'one' }] })
  await requests[2]!.answer()
  // The end of an image upload may change the text while the question is open. The person's answer still applies.
  setConfirmationPresenter(() => {
    actions.composerBody.value = 'See ![picture](p.png)'
    return Promise.resolve(true)
  })
  actions.anchorAtLine(click)
  actions.composerBody.value = 'See'
  void submitReview('comment', '')
  await expect.poll(() => requests[3]?.sent[2]).toMatchObject({ comments: [{ line: 3 }] })
  await requests[3]!.answer('GitHub is tired')
  // If the person has deleted a comment's whole text, the comment is removed only after a confirmation.
  for (const [answer, comments] of [
    ['secondary', [{ line: 3 }]],
    [true, []],
  ] as const) {
    setConfirmationPresenter(() => Promise.resolve(answer))
    await editDraft(drafts.value[0]!)
    actions.composerBody.value = ''
    void submitReview('approve', '')
    await expect.poll(() => requests.at(-1)!.sent[2]).toMatchObject({ event: 'approve', comments })
    await requests.at(-1)!.answer('GitHub is tired')
  }
})
