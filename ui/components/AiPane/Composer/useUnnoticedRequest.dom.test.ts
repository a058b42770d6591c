/*
 * Checks when a request of an agent counts as unnoticed, depending on where the keyboard was as it
 * was asked and what the person did afterwards. A helper plays the whole sequence in a page with a
 * terminal and a thread, and the tests look at the result or go on from there.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { useUnnoticedRequest } from './useUnnoticedRequest.ts'

/**
 * The set of noticed requests and the place of the keyboard live in the module and outlast a test.
 * A fresh id for both request and thread keeps one case from deciding the next.
 */
let count = 0
/** A thread beside a terminal; its agent asks once the keyboard is where `from` says. */
async function askFrom(from: 'p' | 'textarea', { toldLate = false } = {}) {
  const requestId = `r${count++}`
  document.body.innerHTML = `<textarea></textarea><div data-ai-thread-surface="pane" data-thread-id="${requestId}">
    <section data-shortcut-scope="aiPendingInput" tabindex="0"></section><p tabindex="0"></p></div>`
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  vi.useFakeTimers({ toFake: ['Date'] })
  const focus = (selector: string) => document.querySelector<HTMLElement>(selector)!.focus()
  const session = shallowRef({ pendingPermissions: [] } as unknown as PageAiSession)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers().restoreAllMocks()
  })
  const request = scope.run(() =>
    useUnnoticedRequest(
      () => session.value,
      () => document.querySelector('div'),
    ),
  )!
  focus(from)
  // The keyboard arrives at 0 ms, the request is made at 1000 and the page learns of it at 2000.
  // With toldLate the keyboard enters the thread only at 2000, after the request was made, so
  // being there when the news comes doesn't count.
  vi.advanceTimersByTime(1000)
  const createdAtMs = Date.now()
  vi.advanceTimersByTime(1000)
  if (toldLate) focus('p')
  session.value = { pendingPermissions: [{ requestId, createdAtMs }] } as unknown as PageAiSession
  await nextTick()
  // Entering the thread's text after the news must not count as noticing either.
  focus('p')
  return { ...request, focus }
}

test.each([
  ['who wrote there as it was asked', 'p', {}, false],
  ['who came from elsewhere', 'textarea', {}, true],
  ['who came from elsewhere before the thread could tell', 'textarea', { toldLate: true }, true],
] as const)('%s', async (_, from, how, expected) => {
  expect((await askFrom(from, how)).isUnnoticed()).toBe(expected)
})

test('who presses on the request has noticed it, who only finds the keyboard there has not', async () => {
  const { focus, isUnnoticed } = await askFrom('textarea')
  // Focus set by code, with no key or press that led there, must leave the request unnoticed.
  focus('section')
  expect(isUnnoticed()).toBe(true)
  document.querySelector('section')!.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  expect(isUnnoticed()).toBe(false)
})
