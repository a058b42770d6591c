import { mergeAutomationGraphs } from '@shared/automations/merge-graph.ts'
import { newAutomation } from '@shared/automations/new-automation.ts'
import type { AutomationGraph } from '@shared/automations/records.ts'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useAutomationGraphPersistence } from './useAutomationGraphPersistence.ts'

vi.mock('@/platform/backend-bridge.ts', () => ({
  getActivePlatformAdapter: () => ({ connectivity: { onReady: () => () => {} } }),
  hasBackend: () => true,
}))

test('a node that is removed by undo while it is being saved stays removed', async () => {
  const automation = newAutomation('shop')
  const before = automation.graph
  let stored = before
  const answers: (() => void)[] = []
  const persistence = effectScope().run(() =>
    useAutomationGraphPersistence({
      automation: () => automation,
      isLive: () => false,
      async save(_, graph, base) {
        await new Promise<void>(resolve => answers.push(resolve))
        stored = base ? mergeAutomationGraphs(base, graph, stored) : graph
      },
      reportError: error => expect.fail(String(error)),
    }),
  )!
  const save = (graph: AutomationGraph) => {
    persistence.persist(graph)
    return persistence.flush()
  }
  const added = { ...before.nodes[0]!, id: 'added' }
  void save({ ...before, nodes: [...before.nodes, added] })
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  const done = save(before)
  answers[0]!()
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!()
  await done
  expect(stored.nodes).toEqual(before.nodes)
})
