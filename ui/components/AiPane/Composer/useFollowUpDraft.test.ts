import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useFollowUpDraft } from './useFollowUpDraft.ts'

afterEach(() => void vi.useRealTimers())

test.each([
  ['before the request', -50, true],
  ['before anybody can have read it', 100, true],
  ['as an answer to it', 1500, false],
  ['with something from another pane', 1500, true, true],
])('a draft begun %s', async (_, beganMs, expected, hasContext = false) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const hasContent = ref(false)
  const rewrites = ref(0)
  const quiet = { pendingPermissions: [], pendingQuestions: [] } as unknown as PageAiSession
  const session = shallowRef(quiet)
  const scope = effectScope()
  const isFollowUp = scope.run(() =>
    useFollowUpDraft({
      session: () => session.value,
      hasContent: () => hasContent.value,
      shown: () => undefined,
      rewrites: () => rewrites.value,
      hasContext: () => hasContext,
      whenRestored: Promise.resolve(),
    }),
  )!
  await nextTick()
  const begin = () => (hasContent.value = true)
  if (beganMs < 0) begin()
  await nextTick()
  session.value = { ...quiet, pendingPermissions: [{ requestId: 'one' }] } as unknown as PageAiSession
  await nextTick()
  vi.advanceTimersByTime(Math.max(0, beganMs))
  begin()
  await nextTick()
  expect(isFollowUp.value).toBe(expected)
  // Other words in place of those are an answer.
  vi.advanceTimersByTime(1000)
  rewrites.value++
  await nextTick()
  expect(isFollowUp.value).toBe(hasContext)
  hasContent.value = false
  await nextTick()
  expect(isFollowUp.value).toBe(false)
  scope.stop()
})

test.each([
  ['before the request', 1000, true],
  ['as an answer to it, elsewhere', 9000, false],
])('a draft that comes with its thread, begun %s', async (_, begunAtMs, expected) => {
  const session = shallowRef<PageAiSession>()
  const hasContent = ref(false)
  let settle = () => {}
  const options = {
    session: () => session.value,
    hasContent: () => hasContent.value,
    shown: () => undefined,
    rewrites: () => 0,
    hasContext: () => false,
    whenRestored: new Promise<void>(resolve => (settle = resolve)),
  }
  const scope = effectScope()
  const isFollowUp = scope.run(() => useFollowUpDraft(options))!
  session.value = {
    pendingPermissions: [{ requestId: 'one', createdAtMs: 5000 }],
    pendingQuestions: [],
    composer: { text: 'say with', begunAtMs },
  } as unknown as PageAiSession
  await nextTick()
  hasContent.value = true
  await nextTick()
  settle()
  await nextTick()
  expect(isFollowUp.value).toBe(expected)
  scope.stop()
})

test('an answer begun on another device is one here, too, though it comes together with the request', async () => {
  const hasContent = ref(false)
  const session = shallowRef({ pendingPermissions: [], pendingQuestions: [] } as unknown as PageAiSession)
  const scope = effectScope()
  const isFollowUp = scope.run(() =>
    useFollowUpDraft({
      session: () => session.value,
      hasContent: () => hasContent.value,
      shown: () => undefined,
      rewrites: () => 0,
      hasContext: () => false,
      whenRestored: Promise.resolve(),
    }),
  )!
  await nextTick()
  const createdAtMs = Date.now() - 9000
  session.value = {
    pendingPermissions: [{ requestId: 'plan', createdAtMs }],
    pendingQuestions: [],
    composer: { text: 'but smaller', begunAtMs: createdAtMs + 4000 },
  } as unknown as PageAiSession
  await nextTick()
  hasContent.value = true
  await nextTick()
  expect(isFollowUp.value).toBe(false)
  scope.stop()
})

test('a draft for a request that was answered elsewhere is none for the one behind it', async () => {
  const asks = (...ids: string[]) =>
    ({
      pendingPermissions: ids.map(requestId => ({ requestId })),
      pendingQuestions: [],
    }) as unknown as PageAiSession
  const session = shallowRef(asks('one', 'two', 'three'))
  const shown = ref('one')
  const scope = effectScope()
  const isFollowUp = scope.run(() =>
    useFollowUpDraft({
      session: () => session.value,
      hasContent: () => true,
      shown: () => shown.value,
      rewrites: () => 0,
      hasContext: () => false,
      whenRestored: new Promise(() => {}),
    }),
  )!
  shown.value = 'two'
  await nextTick()
  expect(isFollowUp.value).toBe(false)
  session.value = asks('one', 'three')
  shown.value = 'three'
  await nextTick()
  expect(isFollowUp.value).toBe(true)
  scope.stop()
})
