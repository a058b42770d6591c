/*
 * Mounts the message list with a recorded thread and a fake backend, and checks what a person sees
 * and which events the list emits. The setup builds a fresh backend and list before each test and
 * keeps both in shared variables, so a test can change the props or the backend's answers without
 * affecting the next one. Most results arrive asynchronously, which is why several checks poll
 * instead of looking once.
 */
import type { AiTurn } from '@shared/ai/session-records.ts'
import { KnownError, toNotStartedError, UNTRUSTED } from '@shared/errors.ts'
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { threadToChatMessages } from '@/model/ai/transcript/chat-messages.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
// A recorded thread: the scripted agent's answers to "run", "edit notes.md hello there" and "say <b>bold</b> **words** in
// `notes.md`".
import recorded from './recorded-turns.json'

/**
 * TypeScript infers plain `string` for texts in a JSON import, which doesn't fit literal types
 * such as the role of a turn. Hence the cast by way of `unknown`, which also means that the shape
 * of the recording isn't checked.
 */
const turns = recorded as unknown as AiTurn[]
const messagesOf = (shown: AiTurn[]) =>
  threadToChatMessages({
    turns: shown,
    queuedPrompts: [],
    status: 'ready',
    mode: 'agent',
    threadId: 't1',
  })
let list: VueWrapper
let backend: FakeBackend
beforeEach(async () => {
  backend = new FakeBackend()
  backend.addProject('/code/shop')
  Object.assign(backend.answers, {
    list_task_statuses: () => [],
    // Task 1 is the one existing task. The test of task references depends on this: `task#1` has a
    // match here and `task#77` has none.
    list_tasks: () => [{ id: 'a', number: 1, projectId: 'id:/code/shop', title: 'Fix the cart' }],
    list_task_summaries: () => ({ epoch: 1, revision: 1, tasks: [] }),
    set_task_project_interest: () => null,
  })
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  const { default: AiPaneMessageList } = await import('./AiPaneMessageList.vue')
  list = mount(AiPaneMessageList, {
    props: { messages: messagesOf(turns), status: 'ready', cwd: '/code/shop' },
    global: { plugins: [{ install: installToastQueue }] },
    attachTo: document.body,
  })
  await flushPromises()
})
afterEach(() => list.unmount())

test('a thread shows prompts, steps and answers in order', async () => {
  const text = list.text()
  const order = [
    'run',
    'failed',
    'The check found 2 problems.',
    'hello there',
    'I looked after notes.md',
    'Undo',
  ]
  // Each text must begin after the one before it. The first is compared with -1, so a missing
  // text, for which `indexOf` also gives -1, fails at any position, even the first.
  expect(order.map(part => text.indexOf(part)).every((at, i, all) => at > (all[i - 1] ?? -1))).toBe(true)

  const ran = list.findAll('button[aria-expanded=false]').find(button => button.text().includes('Ran'))!
  await ran.trigger('click')
  expect(list.text()).toContain('2 problems')
  expect(list.find('[data-context-tool-step]').exists()).toBe(true)
})

test('HTML in an answer is shown as text', () => {
  // The last element with a turn ID is the answer to the "say" prompt, which holds both HTML and
  // Markdown. The tags must stay readable as text, while the asterisks must turn into a `strong`
  // element.
  const answer = list.findAll('[data-turn-id]').at(-1)!
  expect(answer.find('b').exists()).toBe(false)
  expect(answer.text()).toContain('<b>bold</b> words')
  expect(answer.find('strong').text()).toBe('words')
})

test('the undo button names the turn whose files are restored', async () => {
  await list
    .findAll('button')
    .find(button => button.text() === 'Undo')!
    .trigger('click')
  // `emitted` gives one array of arguments per event. The nested array therefore also proves that
  // the event was emitted exactly once.
  expect(list.emitted('revertTurnFiles')).toEqual([[turns[3]!.id]])
})

test("a thread that failed for lack of the person's trust asks for it, and then goes on", async () => {
  Object.assign(backend.answers, {
    get_git_repo_snapshot: () => Promise.reject(new KnownError(UNTRUSTED, 'untrusted')),
    trust_git_repository: () => null,
    watch_git_worktree: () => null,
  })
  await list.setProps({ error: UNTRUSTED })
  // A function, so that each poll searches the page again. The button appears some time after the
  // error is set.
  const trust = () => list.find('[aria-label="Trust /code/shop"]')
  await expect.poll(() => trust().exists()).toBe(true)
  await trust().trigger('click')
  // `emitted` gives undefined until the first event, which fails the length check, so the poll
  // goes on until the list has asked for the retry.
  await expect.poll(() => list.emitted('retry')).toHaveLength(1)
})

test('a prompt for which no agent was started, as the person refused to trust the files, can be sent again', async () => {
  const findRetry = () => list.findAll('button').find(button => button.text() === 'Retry')
  await list.setProps({ error: 'Codex could not finish.' })
  expect(findRetry()).toBeUndefined()
  // The same prop with a plain message offers no retry. What makes the button appear is the form
  // that `toNotStartedError` gives to the message.
  await list.setProps({ error: toNotStartedError("Nothing was started, because you don't trust shop.") })
  expect(findRetry()).toBeDefined()
})

test('a failed answer says why, also after the next prompt', async () => {
  const error = 'Codex could not finish: 429 Too Many Requests. Try again.'
  // The turn has no items, so its error is the one thing it can show.
  const failed: AiTurn = { id: 'f', role: 'assistant', streaming: false, items: [], failed: true, error }
  const [prompt, answer] = turns.slice(-2) as [AiTurn, AiTurn]
  // Splitting at the phrase gives one piece more than there are occurrences: two pieces mean that
  // the reason is shown once.
  const countReasons = () => list.text().split('429 Too Many Requests').length - 1
  // The reason now comes in twice, with the failed turn and as the `error` prop, but must be shown
  // once.
  await list.setProps({ messages: messagesOf([prompt, failed]), status: 'error', error })
  expect(countReasons()).toBe(1)
  // The copied prompt needs its own ID, as the list would otherwise contain two messages with the
  // same one.
  const next = { ...prompt, id: 'next' }
  // The `error` prop is empty again, so the reason can now come only from the failed turn itself.
  await list.setProps({ messages: messagesOf([prompt, failed, next, answer]), status: 'ready', error: null })
  expect(countReasons()).toBe(1)
})

test('opening a thread from its notification expands the changed files', async () => {
  const { state } = await import('@/store/app/state.ts')
  const { requestPaneReveal } = await import('@/store/workspace/panes/pane-reveal.ts')
  list.element.parentElement!.setAttribute('data-ai-transcript', '')
  // Cuts the thread after the turn that changed files, so that this is the last turn, which the
  // request below asks for.
  await list.setProps({ messages: messagesOf(turns.slice(0, 4)), paneId: 'pane' })
  let isShown = false
  requestPaneReveal(state, 'pane', 'lastTurn', false, () => (isShown = true))
  await expect.poll(() => isShown).toBe(true)
  expect(list.find('[data-test=file-change-toggle]').attributes('aria-expanded')).toBe('true')
})

test('only references to existing tasks become links', async () => {
  const said: AiTurn = {
    id: 'said',
    role: 'assistant',
    streaming: false,
    items: [{ kind: 'text', segment: { id: 's', text: 'See task#1 and task#77.', streaming: false } }],
  }
  await list.setProps({ messages: messagesOf([said]) })
  await expect.poll(() => list.findAll('[data-task-ref]').map(link => link.text())).toEqual(['task#1'])
})
