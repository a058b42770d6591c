import type { OpenTrustQuestion } from '@shared/contract/git.ts'
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { setActivePlatformAdapter, useToastQueue } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { installToastQueue } from '@/platform/toast-queue.ts'
import { type ConfirmationAnswer, setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { installTrustQuestions } from './trust-questions.ts'

const questions = [
  { id: '1', fork: 'pull request #1 from alice/shop', name: 'shop', others: [], servers: [] },
  { id: '2', fork: null, name: 'shop', others: ['api'], servers: [] },
  { id: '3', fork: 'pull request #2 from mallory/shop', name: 'shop', others: [], servers: [] },
]

function openPage(isPhone: boolean) {
  installToastQueue(createApp({}))
  const invoke = vi.fn(async (name: string, _payload?: unknown) =>
    name.startsWith('list') ? questions : null,
  )
  let tell: (payload: { questions: OpenTrustQuestion[] }) => void
  setActivePlatformAdapter({
    app: { hasBackend: true, isRemoteControlClient: isPhone },
    backend: { invoke },
    connectivity: { onReady: (listener: () => void) => listener() },
    events: { subscribe: async (_: string, listener: typeof tell) => (tell = listener) },
  } as unknown as PlatformAdapter)
  installTrustQuestions()
  const answers = () =>
    invoke.mock.calls.filter(([name]) => name === 'answer_trust_question').map(([, sent]) => sent)
  return { answers, tell: (open: OpenTrustQuestion[]) => tell({ questions: open }) }
}

test('questions about files are asked one after the other, and only a pressed “Trust” is a yes', async () => {
  const asked: { title: string; answer: (given: ConfirmationAnswer) => void }[] = []
  setConfirmationPresenter(({ title }) => new Promise(answer => asked.push({ title, answer })))
  const { answers, tell } = openPage(false)
  await flushPromises()
  tell(questions)
  expect(asked.map(({ title }) => title)).toEqual(['Trust the files of pull request #1 from alice/shop?'])
  asked[0]!.answer(true)
  await flushPromises()
  expect(asked[1]!.title).toBe('Trust the files of shop?')
  asked[1]!.answer('secondary')
  await flushPromises()
  asked[2]!.answer(false)
  await flushPromises()
  expect(answers()).toEqual([
    { id: '1', isTrusted: true, withOthers: false },
    { id: '2', isTrusted: true, withOthers: true },
    { id: '3', isTrusted: false, withOthers: false },
  ])
})

test('a phone only tells that the computer waits for an answer', async () => {
  const { answers } = openPage(true)
  await flushPromises()
  expect(useToastQueue().toasts.value.map(({ title }) => title)).toEqual(
    questions.map(({ fork, name }) => `Trust the files of ${fork ?? name}?`),
  )
  expect(answers()).toEqual([])
})
