import { createBoundLeaf, createSplitNode } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createPaneContext } from '@/model/ai/prompt/pane-contexts.ts'
import type { Toast } from '@/platform/toast-queue.ts'

const toasts: Partial<Toast>[] = []
vi.mock('@/platform/backend-bridge.ts', async original => ({
  ...(await original<object>()),
  useToastQueue: () => ({ add: (toast: Partial<Toast>) => toasts.push(toast) }),
}))
const { createContextRouting } = await import('./context-routing.ts')
const { createContextSinks } = await import('./context-sinks.ts')
const { createOpenHandlerRegistry } = await import('./open-handler-registry.ts')

const leaf = (id: string) => ({ ...createBoundLeaf(createAiBinding('a', '/p', id)), id })
const context = () =>
  createPaneContext(
    'text',
    { kind: 'file', path: 'a.ts', startLine: null, endLine: null },
    { tabId: 'one', paneId: 'source' },
  )
function open(panesByTab: Record<string, string[]>) {
  const registry = createOpenHandlerRegistry()
  const sinks = createContextSinks(registry)
  const tabs = Object.entries(panesByTab).map(([id, panes]) => ({
    id,
    root:
      panes.length > 1
        ? { type: 'stack', id: 's', panes: panes.map(leaf), activePaneId: panes[0] }
        : leaf(panes[0]!),
  }))
  const store = {
    state: { activeTabId: 'one', tabs, focusedPaneByTab: {}, aiSessions: {}, aiThreadSummaries: {} },
    getPaneEnvLocation: () => null,
    activateTab: vi.fn(),
    activateAiThreadTab: vi.fn(),
    focusPane: vi.fn(),
    newAiPaneForPane: vi.fn(async () => ({ tabId: 'one', paneId: 'new' })),
  }
  const routing = createContextRouting(registry, sinks, store as never)
  const sink = (paneId: string, accept: () => boolean) =>
    sinks.register(paneId, {
      sinkId: 'aiPrompt',
      paneId,
      tabId: 'one',
      label: paneId,
      detail: '',
      accepts: '*',
      accept,
    })
  return { routing, sink, store }
}
beforeEach(() => void toasts.splice(0))

test('the only visible thread gets the selection and the focus', async () => {
  const { routing, sink, store } = open({ one: ['a'], two: ['b'] })
  const accept = vi.fn(() => true)
  sink('a', accept)
  expect(await routing.routeContext(context())).toBe('sent')
  expect(accept).toHaveBeenCalledOnce()
  expect(store.focusPane).toHaveBeenCalledWith('one', 'a')
})

test("text sent to a background thread doesn't go to the thread that its pane showed before", async () => {
  const { routing, sink, store } = open({ one: ['a'] })
  const [front, behind] = [vi.fn(() => true), vi.fn(() => true)]
  const leave = sink('a', front)
  store.activateAiThreadTab.mockImplementation(() => void nextTick(() => (leave(), sink('a', behind))))
  await routing.routeToSink(context(), 'a', { threadId: 't' })
  expect(store.activateAiThreadTab).toHaveBeenCalledWith('one', 'a', 't')
  expect([front, behind].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
})

test('for a thread in another tab, the picker asks first', async () => {
  const { routing } = open({ two: ['b'] })
  const wanted = context()
  expect(await routing.routeContext(wanted)).toBe('ambiguous')
  expect(routing.picker.context).toBe(wanted)
})

test('without any thread a new one opens, and gets the selection once its composer is ready', async () => {
  const { routing, sink, store } = open({})
  expect(await routing.routeContext(context())).toBe('opening')
  expect(store.newAiPaneForPane).toHaveBeenCalledOnce()
  const accept = vi.fn(() => true)
  sink('new', accept)
  await expect.poll(() => accept).toHaveBeenCalledOnce()
})

test('a pane that refuses the selection, or is closed, causes an error message', async () => {
  const { routing, sink } = open({ one: ['a'] })
  sink('a', () => false)
  expect(await routing.routeContext(context())).toBe('none')
  expect(await routing.routeToSink(context(), 'gone')).toBe(false)
  expect(toasts.map(({ title }) => title)).toEqual([
    'a could not take the selection.',
    'That pane is no longer open.',
  ])
})

test('threads with the same name are distinguished by their draft or position', () => {
  const { routing, store } = open({ one: ['a'], two: ['b'] })
  const writing = leaf('c')
  const split = (first: LayoutNode, second: LayoutNode) => createSplitNode('horizontal', first, second)
  const root = split(leaf('a'), split(writing, leaf('d')))
  Object.assign(store.state.tabs[0]!, { root })
  const key = getBindingRuntimeKey(writing.binding, 'c')!
  Object.assign(store.state.aiSessions, { [key]: { composer: { text: 'Pay by card' } } })
  const names = routing.resolveCandidates(context()).map(({ label, paneId }) => `${paneId}: ${label}`)
  expect(names).toEqual([
    'a: AI thread · left',
    'c: AI thread · “Pay by card”',
    'd: AI thread · right',
    'b: AI thread',
  ])
})

test('each thread is offered once, including background threads', () => {
  const { routing, store } = open({ one: ['a'], two: ['b'] })
  const both = (id: string) => ({
    ...leaf(id),
    binding: { ...createAiBinding('a', '/p', '', 'left'), threadTabs: ['left', 'right'] },
  })
  Object.assign(store.state.tabs[0]!, { root: both('a') })
  Object.assign(store.state.tabs[1]!, { root: both('b') })
  const summary = (title: string) => ({ threadId: title, title, turnCount: 1 })
  Object.assign(store.state, { aiThreadSummaries: { left: summary('Left'), right: summary('Right') } })
  const choices = routing.resolveChoices(context()).map(({ paneId, threadId }) => [paneId, threadId])
  expect(choices).toEqual([
    ['a', undefined],
    ['a', 'right'],
  ])
})
