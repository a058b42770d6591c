import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, reactive, ref, shallowRef } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useFollowUpDraft } from './useFollowUpDraft.ts'

vi.mock(import('@vueuse/core'), async original => ({
  ...(await original()),
  useWindowFocus: () => ref(true),
}))
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] }))
afterEach(() => void vi.useRealTimers())

const threadWith = (ids: readonly string[], more: object = {}): PageAiSession =>
  ({
    threadId: expect.getState().currentTestName,
    pendingPermissions: ids.map(requestId => ({ requestId, createdAtMs: Date.now() })),
    pendingQuestions: [],
    queuedPrompts: [],
    turns: [],
    ...more,
  }) as unknown as PageAiSession

/** A prompt of an agent at work that asks nothing yet, shown for a while. */
function openPrompt({
  hasContext = false,
  shown = undefined as string | undefined,
  shownForMs = 10_000,
  thread = threadWith([]),
} = {}) {
  const session = shallowRef<PageAiSession | undefined>(thread)
  const now = reactive({
    hasContent: false,
    isAnswered: false,
    isCovered: false,
    isVisible: true,
    shown,
  })
  const scope = effectScope()
  onTestFinished(async () => {
    now.hasContent = false
    await nextTick()
    scope.stop()
  })
  const draft = scope.run(() =>
    useFollowUpDraft({
      session: () => session.value,
      hasContent: () => now.hasContent,
      shown: () => now.shown,
      isAnswered: () => now.isAnswered,
      isVisible: () => now.isVisible,
      isCovered: () => now.isCovered,
      hasContext: () => hasContext,
      isAtWork: () => !now.shown,
    }),
  )!
  vi.advanceTimersByTime(shownForMs)
  return {
    now,
    ...draft,
    pass: async (ms: number) => {
      await nextTick()
      vi.advanceTimersByTime(ms)
    },
    ask: async (...ids: string[]) => {
      session.value = threadWith(ids)
      now.shown = ids[0]
      await nextTick()
    },
    come: async (thread: PageAiSession, shown?: string) => {
      session.value = thread
      now.shown = shown
      await nextTick()
    },
    write: async () => {
      now.hasContent = true
      await nextTick()
    },
    send: async (isNumber = false) => {
      const taken = draft.take(isNumber)
      now.hasContent = false
      await nextTick()
      return taken
    },
  }
}

test.each([
  ['before the request', -50, 'other'],
  // By now they have, so that a number is an answer.
  ['before anybody can have read it', 1000, 'next'],
  ['as an answer to it', 2000, 'answer'],
  ['with something from another pane', 3000, 'other', true],
])('a draft begun %s', async (_, beganMs, expected, hasContext = false) => {
  const { ask, meaning, pass, write } = openPrompt({ hasContext })
  if (beganMs < 0) await write()
  await ask('one')
  await pass(Math.max(0, beganMs))
  await write()
  await pass(60_000)
  expect(meaning.value).toBe(expected)
})

test('words that were to wait can be taken back for others, which wait as well, until the empty prompt was read', async () => {
  const { ask, meaning, now, pass, write } = openPrompt()
  await write()
  await ask('one')
  await pass(3000)
  now.hasContent = false
  await pass(300)
  await write()
  expect(meaning.value).toBe('other')
  now.hasContent = false
  await pass(3000)
  await write()
  expect(meaning.value).toBe('answer')
})

test('whoever answers by a number as soon as they have read can redirect what is asked next', async () => {
  const { ask, meaning, pass, send, write } = openPrompt()
  await ask('one')
  await pass(900)
  await write()
  await pass(900)
  expect(await send(true)).toBe('next')
  await ask('two')
  await pass(3000)
  expect(meaning.value).toBe('answer')
})

const waiting = (more: object = {}) => ({ queuedPrompts: [{ id: 'qp', text: 'then', ...more }] })

test('what answers a request may follow a message that waits, until that has gone out', async () => {
  const { ask, come, followsOthers, meaning, now, pass, send, write } = openPrompt()
  await write()
  await ask('one')
  await pass(1500)
  expect([followsOthers(), await send()]).toEqual([false, 'other'])
  // The backend hasn't answered yet.
  await pass(5000)
  expect([followsOthers(), meaning.value]).toEqual([true, 'answer'])
  await come(threadWith(['one'], waiting()), 'one')
  await write()
  expect([followsOthers(), await send()]).toEqual([true, 'answer'])
  now.hasContent = false
  await come(threadWith(['one'], { turns: [{}, {}] }), 'one')
  expect(followsOthers()).toBe(false)
})

test.each([
  ['the person said', {}, true],
  ['was held back', { dispatchError: 'The turn before it failed.' }, false],
  ['another agent said', { author: { kind: 'agent' } }, false],
])('in a pane that comes to a thread, behind what %s and waits', async (_, more, expected) => {
  const { come, followsOthers } = openPrompt()
  await come(threadWith(['one'], waiting(more)), 'one')
  expect(followsOthers()).toBe(expected)
})

test.each([
  ['once it asks again', false],
  ['at once', true],
])(
  'what is written after a request was allowed waits, begun %s, until its news was read',
  async (_, isAtOnce) => {
    const { ask, come, meaning, now, pass, write } = openPrompt()
    await ask('one')
    await pass(5000)
    if (isAtOnce) await write()
    expect(meaning.value).toBe('answer')
    const { pendingPermissions } = threadWith(['one'])
    await come(
      threadWith([], { pendingPermissions: [{ ...pendingPermissions[0], news: 'a.js was changed since.' }] }),
      'one',
    )
    await write()
    expect(meaning.value).toBe('other')
    now.hasContent = false
    await pass(3000)
    await write()
    expect(meaning.value).toBe('answer')
  },
)

test('what is written while an answer is on its way is none to the same request, also if that fails', async () => {
  const { ask, meaning, now, pass, write } = openPrompt()
  await ask('one')
  await pass(5000)
  now.isAnswered = true
  await write()
  expect(meaning.value).toBe('next')
  now.isAnswered = false
  expect(meaning.value).toBe('next')
})

test('a request has been read once it was seen for a while in all, wherever that was', async () => {
  const asking = threadWith(['one'])
  const { come, isPassing, now, pass } = openPrompt()
  await come(asking, 'one')
  await pass(1000)
  now.isVisible = false
  await pass(20_000)
  now.isVisible = true
  now.isCovered = true
  await pass(20_000)
  now.isCovered = false
  await pass(300)
  expect(isPassing()).toBe(true)
  await pass(300)
  const elsewhere = openPrompt({ shown: 'one', shownForMs: 0, thread: asking })
  await elsewhere.write()
  expect(elsewhere.meaning.value).toBe('answer')
})

test('a half-written answer is one, too, when its thread is shown again, and none to another request', async () => {
  const first = openPrompt()
  await first.ask('half', 'two')
  await first.pass(3000)
  await first.write()
  const thread = threadWith(['half', 'two'])
  const { ask, expectKept, meaning, write } = openPrompt({ shown: 'half', shownForMs: 0, thread })
  expectKept(first.answers())
  await write()
  expect(meaning.value).toBe('answer')
  await ask('two')
  expect(meaning.value).toBe('other')
  await ask('half')
  expect(meaning.value).toBe('answer')
})

test('a draft that was to wait does so when its thread is shown again, however late it comes', async () => {
  const { expectKept, meaning, write } = openPrompt({ shown: 'one', thread: threadWith(['one']) })
  expectKept(undefined)
  await write()
  expect(meaning.value).toBe('other')
})
