import { expect, test, vi } from 'vitest'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { type OpenIntent, pickDefaultSink } from '@/model/workspace/panes/open-intents.ts'
import { createOpenHandlerRegistry, type OpenHandler } from './open-handler-registry.ts'

const intent: OpenIntent = { kind: 'context', contexts: [] }
const handler = (paneId: string, tabId = 'tab', more: Partial<OpenHandler> = {}): OpenHandler => ({
  handlerId: 'aiPrompt',
  paneId,
  tabId,
  label: paneId,
  detail: '',
  kinds: ['context'],
  canHandle: () => true,
  handle: () => true,
  ...more,
})

test("intents for a pane that isn't mounted yet are delivered in order, unless they expire", async () => {
  let now = 0
  const registry = createOpenHandlerRegistry(() => now)
  const target = { paneId: 'a', handlerId: 'aiPrompt' }
  const onDeclined = vi.fn()
  const second: OpenIntent = { ...intent, promptText: 'second' }
  expect(await registry.deliver(target, intent)).toBe(true)
  now = 4999
  await registry.deliver(target, second, { onDeclined })
  const handle = vi.fn((given: OpenIntent) => given !== second)
  const remove = registry.register('a', handler('a', 'tab', { handle }))
  expect(handle).not.toHaveBeenCalled()
  await expect.poll(() => onDeclined).toHaveBeenCalled()
  expect(handle.mock.calls).toEqual([[intent], [second]])

  // The pane is mounted again before its previous instance is unmounted. Removing the old handler must not remove the new one.
  registry.register('a', handler('a'))
  remove()
  expect(registry.get('a', 'aiPrompt')).not.toBeNull()

  await registry.deliver({ ...target, paneId: 'b' }, intent)
  now = 10_000
  const late = vi.fn()
  registry.register('b', handler('b', 'tab', { handle: late }))
  await Promise.resolve()
  expect(late).not.toHaveBeenCalled()
})

test("a declared handler stands in for panes that aren't mounted, but not for mounted ones", () => {
  const registry = createOpenHandlerRegistry()
  const leaf = (id: string) => ({ ...createBoundLeaf(createAiBinding('a', '/p', id)), id })
  const layoutPanes = () => ['a', 'b'].map(id => ({ tabId: 'tab', node: leaf(id) }))
  registry.declare({
    bindingKind: 'ai',
    handlerId: 'aiPrompt',
    kinds: ['context'],
    label: ({ node }) => `declared ${node.id}`,
    detail: () => '',
    canHandle: () => true,
  })
  registry.register('a', handler('a', 'tab', { canHandle: () => false }))
  const labels = registry.candidates(intent, { layoutPanes }).map(({ label }) => label)
  expect(labels).toEqual(['declared b'])
})

const at = (envId: string) => ({ projectId: 'p', envId, rootPath: '/' })
test.each<[string, OpenHandler[], string | null, string]>([
  ['no pane', [], null, 'none'],
  ['the focused pane', [handler('a'), handler('b')], 'b', 'b'],
  ['the only pane in the tab', [handler('a', 'other'), handler('b')], null, 'b'],
  [
    'the only pane in the same environment',
    [handler('a'), handler('b', 'tab', { env: () => at('x') })],
    null,
    'b',
  ],
  [
    'the pane used last, in any environment',
    [handler('a', 'tab', { env: () => at('x') }), handler('b'), handler('used')],
    null,
    'used',
  ],
  ['no pane in another tab', [handler('a', 'other')], null, 'ambiguous'],
  ['no pane that must be chosen explicitly', [handler('a', 'tab', { routing: 'explicit' })], null, 'none'],
])('by default an intent goes to %s', (_, handlers, focusedPaneId, expected) => {
  const registry = createOpenHandlerRegistry()
  for (const each of handlers) registry.register(each.paneId, each)
  const task: OpenIntent = { kind: 'openTask', projectId: 'p', taskId: 't', source: null }
  const from = { ...task, source: { tabId: 'tab', paneId: 'source', env: at('x') } }
  for (const each of handlers) Object.assign(each, { kinds: ['openTask'] })
  const found = pickDefaultSink(registry.candidates(from, { activeTabId: 'tab', focusedPaneId }), [
    'gone',
    'used',
  ])
  expect(found.kind === 'target' ? found.target.paneId : found.kind).toBe(expected)
})
