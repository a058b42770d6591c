import { expect, onTestFinished, test } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useFollowUpDraft } from './useFollowUpDraft.ts'

function openPrompt(state: { hasContext?: boolean; shown?: string } = {}) {
  const now = reactive({
    hasContent: false,
    hasContext: false,
    isAnswered: false,
    news: undefined as string | undefined,
    shown: undefined as string | undefined,
    ...state,
  })
  const session = () =>
    ({
      pendingPermissions: now.shown ? [{ requestId: now.shown, news: now.news }] : [],
    }) as unknown as PageAiSession
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const draft = scope.run(() =>
    useFollowUpDraft({
      session,
      hasContent: () => now.hasContent,
      shown: () => now.shown,
      isAnswered: () => now.isAnswered,
      hasContext: () => now.hasContext,
    }),
  )!
  const change = async (next: Partial<typeof now>) => {
    Object.assign(now, next)
    await nextTick()
  }
  return { ...draft, change }
}

test('a text answers the request that was shown when it was begun', async () => {
  const { change, isAnswer } = openPrompt()
  await change({ hasContent: true })
  await change({ shown: 'one' })
  expect(isAnswer.value).toBe(false)
  await change({ hasContent: false })
  await change({ hasContent: true })
  expect(isAnswer.value).toBe(true)
  // When a file changes, the agent repeats its request. The text was written for the first one.
  await change({ news: 'a.js was changed since.' })
  expect(isAnswer.value).toBe(false)
  await change({ shown: 'two', news: undefined })
  expect(isAnswer.value).toBe(false)
})

test('a quote from another pane does not reject a permission request', async () => {
  const { change, isAnswer } = openPrompt({ shown: 'one', hasContext: true })
  await change({ hasContent: true })
  expect(isAnswer.value).toBe(false)
})

test('a text begun while an answer is being sent answers nothing, even if sending fails', async () => {
  const { change, isAnswer } = openPrompt({ shown: 'one' })
  await change({ isAnswered: true, hasContent: true })
  await change({ isAnswered: false })
  expect(isAnswer.value).toBe(false)
})

test('a saved draft answers only the request for which it was written', async () => {
  const first = openPrompt({ shown: 'half' })
  await first.change({ hasContent: true })
  const { change, expectKept, isAnswer } = openPrompt({ shown: 'half' })
  expectKept(first.answers())
  await change({ hasContent: true })
  expect(isAnswer.value).toBe(true)
  await change({ shown: 'two' })
  expect(isAnswer.value).toBe(false)
  await change({ shown: 'half' })
  expect(isAnswer.value).toBe(true)

  const late = openPrompt({ shown: 'half' })
  late.expectKept(undefined)
  await late.change({ hasContent: true })
  expect(late.isAnswer.value).toBe(false)
})
