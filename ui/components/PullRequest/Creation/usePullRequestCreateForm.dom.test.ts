/*
 * Tests the form for a new pull request against a fake backend: drafting by an agent, unsent
 * texts, following new commits, and branches that already have a pull request. All tests share one
 * page, so the modal state, stored texts and backend answers of one test are still there in the
 * next, and some tests close the modal or restore an answer at their end. Each test mounts its own
 * form and opens it by writing to the createModal state. Results that depend on the backend are
 * polled.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const templates: (string | null)[] = []
let written = { title: 'Add taps', body: 'First draft.' }
// Vitest moves this call above the imports. That works because the two variables are read only
// when a description is generated, which also lets a test change written between drafts.
vi.mock('@/store/pull-requests/describe-pull-request.ts', () => ({
  generatePullRequestDescription: ({ template }: { template: string | null }) => {
    templates.push(template)
    return Promise.resolve(written)
  },
}))
const backend = new FakeBackend()
backend.addProject('/shop')
/**
 * Read at each preview request, so a test can assign a new list. The newest commit comes first.
 */
let commits: { sha: string; subject: string }[] = []
backend.answers.get_git_branch_merge_preview = () => ({ commits, files: [] })
backend.answers.watch_git_worktree = backend.answers.unwatch_git_worktree = () => null
backend.answers.get_git_branch_pr_status = () => null
const page = await backend.openPage()
await page.init()
/**
 * These modules are imported only now, because static imports would run before the fake page is
 * ready.
 */
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { handleGitWorktreeChanged } = await import('@/store/git/worktree-watch.ts')
const { unsentText } = await import('../Dialogs/unsent-texts.ts')
const { usePullRequestCreateForm } = await import('./usePullRequestCreateForm.ts')

/**
 * The form needs the setup of a component for its watchers and the injected toast queue. Mounting
 * runs setup synchronously, so form is assigned before it is returned.
 */
function openForm(): ReturnType<typeof usePullRequestCreateForm> {
  let form!: ReturnType<typeof usePullRequestCreateForm>
  const View = defineComponent(() => {
    form = usePullRequestCreateForm()
    return () => h('i')
  })
  mount(View, { global: { plugins: [{ install: installToastQueue }] } })
  return form
}

test("a generated draft replaces the previous one, but never the person's own text", async () => {
  const form = openForm()
  Object.assign(page.state.pullRequests.createModal, { open: true, projectId: 'id:/shop', cwd: '/shop' })
  await nextTick()
  const { edit, draftWithAi, fields } = form
  edit({ base: 'main', head: 'taps', body: 'My line ' })
  // There are no commits here, so the proposed title is the name of the head branch.
  await expect.poll(() => fields.title).toBe('taps')
  await draftWithAi()
  expect(fields).toMatchObject({ title: 'Add taps', body: 'First draft.\n\nMy line ' })
  const drafting = draftWithAi()
  // The person is about to type another title.
  edit({ title: '' })
  await drafting
  expect(fields.title).toBe('')
  written = { title: 'Add more taps', body: 'Second draft.' }
  // The title is empty from start to end this time, so it may be filled. The body starts with the
  // last draft, which is cut off before the new one is put above 'My line '.
  await draftWithAi()
  expect(fields).toMatchObject({ title: 'Add more taps', body: 'Second draft.\n\nMy line ' })
  edit({ title: 'Mine' })
  await draftWithAi()
  expect(fields.title).toBe('Mine')
})

test("the agent fills in the repository's template, unless the person has begun to", async () => {
  const { edit, draftWithAi, fields } = openForm()
  const defaults = { headBranch: 'figs', baseBranch: 'main', bodyTemplate: '## Why' }
  const opened = { open: true, projectId: 'id:/shop', cwd: '/shop', defaults }
  Object.assign(page.state.pullRequests.createModal, opened)
  await nextTick()
  expect(fields.body).toBe('## Why')
  // Drops the calls of the previous test, so that the list below holds only three.
  templates.length = 0
  written = { title: 'Sell figs', body: '## Why\nPeople ask.' }
  await draftWithAi()
  expect(fields.body).toBe('## Why\nPeople ask.')
  // The body still equals the last draft and thus holds no text by the person, so the template is
  // passed again. The edit below no longer starts with that draft and counts as the person's own,
  // which gives null.
  await draftWithAi()
  edit({ body: '## Why\nI want to.' })
  await draftWithAi()
  expect(templates).toEqual(['## Why', '## Why', null])
  Object.assign(page.state.pullRequests.createModal, { open: false, cwd: null, defaults: null })
  await nextTick()
})

test('a text that was begun on main is kept for the branch that is created next', async () => {
  const { edit, fields } = openForm()
  // Null closes the dialog. The tick lets the watchers store or restore the text before the test
  // goes on.
  const open = async (headBranch: string | null) => {
    const defaults = headBranch && { headBranch, baseBranch: 'main' }
    const cwd = headBranch && '/shop'
    Object.assign(page.state.pullRequests.createModal, { open: !!cwd, cwd, defaults })
    await nextTick()
  }
  await open(null)
  await open('main')
  edit({ body: 'People ask how to build it.' })
  await nextTick()
  // The text is stored at once, because the window may be closed while the dialog is open.
  expect(page.state.paneDrafts.at(-1)?.value).toEqual({ body: 'People ask how to build it.' })
  await open(null)
  // Nothing is stored for 'readme', so the text begun on its base branch 'main' moves over. It is
  // gone from 'main' afterwards, which is why 'other' starts empty.
  await open('readme')
  expect(fields).toMatchObject({ head: 'readme', body: 'People ask how to build it.' })
  await open(null)
  await open('other')
  expect(fields.body).toBe('')
})

test('commits that are added while the dialog is open are shown in it and published', async () => {
  const { edit, fields, preview, submit } = openForm()
  commits = [{ sha: 'a', subject: 'Add plums' }]
  Object.assign(page.state.pullRequests.createModal, { open: true, projectId: 'id:/shop', cwd: '/shop' })
  await nextTick()
  edit({ base: 'main', head: 'plums' })
  await expect.poll(() => fields.title).toBe('Add plums')
  commits = [{ sha: 'b', subject: 'Add pears' }, ...commits]
  handleGitWorktreeChanged({ cwd: '/shop' })
  await expect.poll(() => preview.value?.commits.length).toBe(2)
  // A fresh proposal for two commits would be 'plums'. The title stays because one was already
  // proposed for these two branches.
  expect(fields.title).toBe('Add plums')
  // The refusal ends submit early, as only the request matters here. Its headSha must be that of
  // the newest commit, 'b'.
  const sent = vi.fn(() => Promise.reject(new Error('Refused.')))
  backend.answers.create_pull_request = sent
  await submit()
  expect(JSON.stringify(sent.mock.calls)).toContain('"headSha":"b"')
})

test('nothing is created before the title of the chosen commits is known', async () => {
  const { edit, fields, canSubmit } = openForm()
  const defaults = { headBranch: 'nuts', baseBranch: 'main' }
  let answer = (_: unknown) => {}
  // Keeps the preview pending until the test calls answer, so that the state in between can be
  // checked.
  backend.answers.get_git_branch_merge_preview = () => new Promise(resolve => (answer = resolve))
  const opened = { open: true, projectId: 'id:/shop', cwd: '/shop', defaults }
  Object.assign(page.state.pullRequests.createModal, opened)
  await nextTick()
  for (const [head, subject] of [
    ['nuts', 'Add nuts'],
    ['seeds', 'Add seeds'],
  ]) {
    // The first round keeps the head from the defaults. The second changes it, and the title 'Add
    // nuts' must vanish at once, or it could be submitted for 'seeds'.
    edit({ head })
    await nextTick()
    expect(canSubmit.value).toBe(false)
    answer({ commits: [{ sha: 'a', subject }], files: [] })
    await expect.poll(() => fields.title).toBe(subject)
    expect(canSubmit.value).toBe(true)
  }
  // Later tests need previews that answer by themselves.
  backend.answers.get_git_branch_merge_preview = () => ({ commits, files: [] })
  Object.assign(page.state.pullRequests.createModal, { open: false, cwd: null, defaults: null })
  await nextTick()
})

test('if the branch already has a pull request, the new title and description become an unsaved edit of it', async () => {
  const { edit, fields, submit } = openForm()
  Object.assign(page.state.pullRequests.createModal, { open: true, projectId: 'id:/shop', cwd: '/shop' })
  await nextTick()
  edit({ base: 'main', head: 'figs', title: 'Sell figs', body: 'People ask for them.' })
  const summary = { number: 7, title: 'Figs', state: 'open', repoFullName: 'ann/shop', labels: [] }
  backend.answers.create_pull_request = () => ({
    pullRequest: { summary, body: 'Figs.' },
    alreadyExisted: true,
  })
  expect(await submit()).toBe(true)
  // The dialog stayed open during the request, so its fields are cleared. The text lives on only
  // as the unsaved edit.
  expect(fields.title).toBe('')
  expect(
    unsentText('edit', 'id:/shop', pullRequestId({ repoFullName: 'ann/shop', number: 7 })).read(),
  ).toEqual({
    title: 'Sell figs',
    // The new text is added to the existing description, so that saving doesn't replace what the person hasn't seen.
    body: 'People ask for them.\n\nFigs.',
    over: 'Figs.',
  })
})

test('an open pull request with the same branches is reported at once', async () => {
  const summary = { number: 7, title: 'Add figs', state: 'open', headRef: 'figs', baseRef: 'main' }
  backend.answers.get_git_branch_pr_status = () => ({ branch: 'figs', pullRequest: summary, fetchedAtMs: 1 })
  const { edit, existing } = openForm()
  Object.assign(page.state.pullRequests.createModal, { open: true, projectId: 'id:/shop', cwd: '/shop' })
  await nextTick()
  edit({ base: 'main', head: 'figs' })
  await expect.poll(() => existing.value?.number).toBe(7)
  // Another base needs no new request: the known pull request goes into 'main', so it no longer
  // matches.
  edit({ base: 'next' })
  expect(existing.value).toBeNull()
})
