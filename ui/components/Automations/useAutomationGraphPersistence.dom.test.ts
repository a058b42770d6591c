import { mergeAutomationGraphs } from '@shared/automations/merge-graph.ts'
import { newAutomation } from '@shared/automations/new-automation.ts'
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, effectScope, h, nextTick, shallowRef } from 'vue'
import { type PaneScope, providePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { outlivesWindow } from '@/model/workspace/pane-drafts.ts'
import { createWorkspaceTab, state } from '@/store/app/state.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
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
  await expect.poll(() => answers).toHaveLength(1)
  const done = save(before)
  answers[0]!()
  await expect.poll(() => answers).toHaveLength(2)
  answers[1]!()
  await done
  expect(stored.nodes).toEqual(before.nodes)
})

test('the text of an automation that starts by itself is saved only when its field is left or Enter pressed', async () => {
  vi.useFakeTimers()
  const automation = newAutomation('shop')
  const save = vi.fn(() => Promise.resolve())
  const field = document.body.appendChild(document.createElement('textarea'))
  const pane = effectScope()
  const shown = shallowRef<Automation | null>(automation)
  const persistence = pane.run(() =>
    useAutomationGraphPersistence({
      automation: () => shown.value,
      isLive: () => true,
      save,
      reportError: error => expect.fail(String(error)),
    }),
  )!
  field.focus()
  persistence.persist({ ...automation.graph })
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  // The person looks something up in another window.
  field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  window.dispatchEvent(new Event('pagehide'))
  expect(save).not.toHaveBeenCalled()
  expect(persistence.isUnfinished.value).toBe(true)
  field.blur()
  await vi.advanceTimersByTimeAsync(0)
  expect(save).toHaveBeenCalledTimes(1)
  expect(persistence.isUnfinished.value).toBe(false)
  field.focus()
  persistence.persist({ ...automation.graph })
  const line = document.body.appendChild(document.createElement('input'))
  for (const element of [field, line]) {
    expect(save).toHaveBeenCalledTimes(1)
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  }
  await vi.advanceTimersByTimeAsync(0)
  expect(save).toHaveBeenCalledTimes(2)
  persistence.persist({ ...automation.graph })
  // The pane is closed in the middle of a text.
  shown.value = null
  pane.stop()
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  expect(save).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})

test('a text that was left unfinished is kept, and saved only on request, with the changes that others made since', async () => {
  const automation = newAutomation('shop')
  const before = automation.graph
  const pane = createBoundLeaf()
  state.tabs = [{ ...createWorkspaceTab(), root: pane }]
  const saved: unknown[] = []
  function open() {
    let persistence: ReturnType<typeof useAutomationGraphPersistence>
    const Editor = defineComponent(() => {
      persistence = useAutomationGraphPersistence({
        automation: () => automation,
        isLive: () => true,
        save: (...given) => Promise.resolve(void saved.push(given)),
        reportError: error => expect.fail(String(error)),
      })
      return () => null
    })
    const view = mount(
      defineComponent(() => (providePaneScope({ paneId: pane.id } as PaneScope), () => h(Editor))),
    )
    return { ...persistence!, close: () => view.unmount() }
  }
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  const written = { ...before, nodes: [{ ...before.nodes[0]!, id: 'added' }] }
  const first = open()
  first.persist(written)
  expect(first.isLeft.value).toBe(false)
  first.close()
  await nextTick()
  expect(outlivesWindow(useSharedDrafts().get(pane.id, ['automation', automation.id, 'graph'])!)).toBe(true)

  automation.graph = { ...before, nodes: [] }
  const next = open()
  expect([next.graph(), next.isLeft.value, saved]).toEqual([written, true, []])
  await next.flush()
  expect(saved).toEqual([[automation.id, written, before]])
  expect([next.isLeft.value, next.graph()]).toEqual([false, automation.graph])
})
