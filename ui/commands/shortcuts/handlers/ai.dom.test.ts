import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import type { Velmora } from '@/store/useVelmora.ts'
import { AI_RAIL_KEY, type AiPaneController, useAiPaneRegistry } from '../ai-pane-handles.ts'
import type { ShortcutTarget } from '../shortcut-target.ts'
import { ignoreAnswersOnTheWay, isTooSoonToAnswer } from '../answer-too-soon.ts'
import { beginRound, noteWayBack, returnOnceAnswered, stayThere, takeWayBack } from '../way-to-request.ts'
import { createAiPaneShortcutHandlers } from './ai.ts'

const toasts = vi.hoisted(() => ({ value: [] as { id: string; open: boolean }[] }))
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({
    add: (toast: { id: string }) => void toasts.value.push({ ...toast, open: true }),
    remove: (id: string) => void (toasts.value = toasts.value.filter(toast => toast.id !== id)),
    toasts,
  }),
}))
afterEach(() => {
  document.body.replaceChildren()
  toasts.value = []
})

const workspaceOf = (id: string, paneId = 'p1') => ({
  tabs: [{ id, root: { kind: 'terminal', id: paneId } }],
  glances: [],
  paneOverlays: [],
})

it('acts on the thread that has the keyboard, not on that of the pane beside it', () => {
  document.body.innerHTML = '<div data-ai-thread-surface="rail"><textarea></textarea></div>'
  const cleared: string[] = []
  const controller = (name: string) =>
    ({ clearAiConversation: () => cleared.push(name) > 0 }) as AiPaneController
  const scope = effectScope()
  scope.run(() => {
    useAiPaneRegistry().register('p1', controller('pane'))
    useAiPaneRegistry().register(AI_RAIL_KEY, controller('rail'))
  })
  const target = { getVisiblePane: () => ({ paneId: 'p1' }) } as ShortcutTarget
  const { clearAiConversation } = createAiPaneShortcutHandlers({} as Velmora, target)
  clearAiConversation!()
  document.querySelector('textarea')!.focus()
  clearAiConversation!()
  expect(cleared).toEqual(['pane', 'rail'])
  scope.stop()
})

it('leads to the prompt beside the panes where none of them has one, and says so where there is none at all', () => {
  document.body.innerHTML = '<div data-ai-thread-surface="rail"><textarea></textarea></div>'
  const field = document.querySelector('textarea')!
  const store = { state: { ...workspaceOf('tab'), activeTabId: 'tab' } } as unknown as Velmora
  const target = { getVisiblePane: () => null } as unknown as ShortcutTarget
  const { focusAiPrompt } = createAiPaneShortcutHandlers(store, target)
  const scope = effectScope()
  const focus = () => (field.focus(), true)
  scope.run(() => useAiPaneRegistry().register(AI_RAIL_KEY, { focusAiPrompt: focus } as AiPaneController))
  expect([focusAiPrompt!(), document.activeElement, toasts.value]).toEqual([true, field, []])
  scope.stop()
  field.remove()
  focusAiPrompt!()
  expect(toasts.value).toMatchObject([{ title: 'No agent is open' }])
})

it('leads back from a request that was left open, and tells who else waits', async () => {
  document.body.innerHTML = `<div data-pane-id="p1"><input></div>
    <div data-ai-thread-surface="pane" data-thread-id="t1"><section data-shortcut-scope="aiPendingInput" tabindex="0"></section></div>`
  const [origin, request] = [document.querySelector('input')!, document.querySelector('section')!]
  const asking = (createdAtMs: number) => ({ pending: [{ kind: 'permission', createdAtMs }] })
  const summaries = {
    t1: { ...asking(Date.now() - 5000), threadId: 't1' },
    hidden: { ...asking(Date.now() - 4000), threadId: 'hidden', turnCount: 0 },
  }
  const store = {
    state: { aiThreadSummaries: summaries, ...workspaceOf('tab') },
    focusPane: () => {},
  } as unknown as Velmora
  origin.focus()
  noteWayBack(store, { tabId: 'tab', paneId: 'p1' })
  request.focus()
  const target = { getVisiblePane: () => null } as unknown as ShortcutTarget
  const { focusAiPendingInput } = createAiPaneShortcutHandlers(store, target)
  expect([focusAiPendingInput!(), document.activeElement]).toEqual([true, origin])
  expect(toasts.value).toMatchObject([{ title: 'An agent waits elsewhere' }])
  // Who has come to it by other means, means this one.
  request.focus()
  expect([focusAiPendingInput!(), document.activeElement]).toEqual([true, request])
  // The key is pressed twice to go out of sight: the second press may come after the way.
  origin.focus()
  noteWayBack(store, { tabId: 'tab', paneId: 'p1' })
  beginRound()
  request.focus()
  expect([takeWayBack(store), document.activeElement]).toEqual([true, request])
  vi.useFakeTimers({ now: Date.now() + 1000, toFake: ['Date'] })
  expect([takeWayBack(store), document.activeElement]).toEqual([true, origin])
  vi.useRealTimers()
})

const PLACE = { tab: 'hidden', from: 'textarea', words: '', talks: false, isGone: false, surface: '' }
it.each([
  ['who was beside the agent is back', { ...PLACE, tab: 'shown', from: 'button' }, true],
  [
    'who came from the empty prompt of another agent stays',
    { ...PLACE, tab: 'shown', surface: 'data-ai-thread-surface' },
    false,
  ],
  ['who talks with that agent by now stays', { ...PLACE, tab: 'shown', talks: true }, false],
  ['who has left half a sentence in another tab is back in it', { ...PLACE, words: 'git sta' }, true],
  ['who has left nothing in another tab stays', PLACE, false],
  ['who has left a tab that was closed since stays', { ...PLACE, words: 'git sta', isGone: true }, false],
])('once they have answered, %s', (_, { from, isGone, surface, tab, talks, words }, isBack) => {
  document.body.innerHTML = `<div data-pane-id="p1" ${surface}><${from}>${words}</${from}></div>
    <div data-ai-thread-surface="pane"><section data-shortcut-scope="aiPendingInput" tabindex="0"></section></div>`
  const [origin, request] = [document.querySelector<HTMLElement>(from)!, document.querySelector('section')!]
  const state = { activeTabId: 'shown', ...workspaceOf(isGone ? 'new' : tab, isGone ? 'new' : 'p1') }
  const store = { state, focusPane: () => {} } as unknown as Velmora
  origin.focus()
  noteWayBack(store, { tabId: tab, paneId: 'p1' })
  request.focus()
  if (talks) stayThere()
  expect([returnOnceAnswered(store), document.activeElement]).toEqual([isBack, isBack ? origin : request])
  takeWayBack(store)
})

it('takes an answer pressed on the way to a request for no text, and for no answer until that was read', async () => {
  document.body.innerHTML = `<input><section data-shortcut-scope="aiPendingInput" tabindex="0"></section>`
  const [field, request] = [document.querySelector('input')!, document.querySelector('section')!]
  const isKept = (key: string) => isTooSoonToAnswer(new KeyboardEvent('keydown', { key }))
  let arrive = () => {}
  field.focus()
  const way = ignoreAnswersOnTheWay(() => new Promise(done => (arrive = done)))
  expect([isKept('1'), isKept('Enter')]).toEqual([true, true])
  arrive()
  await way
  expect(isKept('1')).toBe(false)
  request.focus()
  expect(isKept('1')).toBe(true)
})

let now = 1e7
/** Requests side by side, with how long each has been asked. */
function showRequests(asked: Record<string, number>) {
  vi.useFakeTimers({ toFake: ['Date'] })
  document.body.innerHTML = `<input>${Object.keys(asked)
    .map(
      id =>
        `<div data-ai-thread-surface="pane" data-thread-id="${id}"><b data-shortcut-scope="aiPendingInput" tabindex="0"></b></div>`,
    )
    .join('')}`
  const requests = [...document.querySelectorAll<HTMLElement>('b')]
  for (const [index, request] of requests.entries())
    request.getBoundingClientRect = () => ({ left: index, width: 0, top: 0, bottom: 0 }) as DOMRect
  document.elementFromPoint = x => requests[x] ?? null
  const summaries = Object.entries(asked).map(([threadId, ms]) => [
    threadId,
    { threadId, turnCount: 0, pending: [{ kind: 'permission', createdAtMs: Date.now() - ms }] },
  ])
  const store = { state: { aiThreadSummaries: Object.fromEntries(summaries) } } as unknown as Velmora
  const target = { getVisiblePane: () => null } as unknown as ShortcutTarget
  const { focusAiPendingInput } = createAiPaneShortcutHandlers(store, target)
  now += 1e6
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => void vi.restoreAllMocks().useRealTimers())
  const holder = () => document.activeElement!.closest<HTMLElement>('[data-thread-id]')?.dataset.threadId
  document.querySelector('input')!.focus()
  return {
    wait: (ms: number) => void (now += ms),
    lead: () => (focusAiPendingInput!(), holder()),
    /** The thread that has its answer then. */
    answer: () => {
      const answered = holder()
      if (isTooSoonToAnswer(new KeyboardEvent('keydown', { key: '1' }))) return null
      document.activeElement!.remove()
      document.querySelector('input')!.focus()
      return answered
    },
  }
}

it('answers at once only the request that was read before, and the next one in a row when it has been read or is answered again', () => {
  const { answer, lead, wait } = showRequests({ a: 9000, b: 8000, c: 7000, d: 6000, e: 5000 })
  const pair = () => (lead(), wait(250), answer())
  expect(pair()).toBe('a')
  wait(1500)
  expect(pair()).toBe(null)
  wait(500)
  // Both keys again mean the same one.
  expect(pair()).toBe('b')
  wait(1500)
  expect(pair()).toBe(null)
  wait(500)
  // Who gives only the answer again has seen that it is another one, and goes on at their own pace.
  expect(answer()).toBe('c')
  wait(300)
  expect(pair()).toBe('d')
  wait(5000)
  expect(pair()).toBe('e')
})

it('leads to the request that has waited longest, and answers none that has only just come', () => {
  const { answer, lead, wait } = showRequests({ new: 100, old: 5000 })
  expect([lead(), answer()]).toEqual(['old', 'old'])
  wait(5000)
  expect([lead(), answer()]).toEqual(['new', null])
  wait(700)
  expect(answer()).toBe('new')
})

it('answers where one is, once one has gone to the request oneself that was told of', () => {
  const summary = { threadId: 'two', turnCount: 0, pending: [{ kind: 'permission', createdAtMs: 0 }] }
  const store = { state: { aiThreadSummaries: { two: summary } } } as unknown as Velmora
  const target = { getVisiblePane: () => null } as unknown as ShortcutTarget
  const { focusAiPendingInput } = createAiPaneShortcutHandlers(store, target)
  focusAiPendingInput!()
  expect(toasts.value).toMatchObject([{ title: 'An agent waits elsewhere' }])
  document.body.innerHTML = `<div data-thread-id="two"><section data-shortcut-scope="aiPendingInput" tabindex="0"></section></div>`
  const request = document.querySelector('section')!
  document.elementFromPoint = () => request
  focusAiPendingInput!()
  expect([document.activeElement, toasts.value]).toEqual([request, []])
})
