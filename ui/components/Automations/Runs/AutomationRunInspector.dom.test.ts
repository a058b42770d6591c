import type { AutomationDebugRun } from '@shared/automations/records.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

// Replace the terminal, as it needs a real browser.
vi.mock('./AutomationDebugTerminalLogBlock.vue', () => ({ default: {} }))

test('the chosen tab stays during a run, and also in the next run while a field is in use', async () => {
  await new FakeBackend().openPage()
  const { default: AutomationRunInspector } = await import('./AutomationRunInspector.vue')
  const run = (executionId: string): AutomationDebugRun => ({
    executionId,
    automationId: 'a',
    triggerNodeId: 'start',
    startedAtMs: 1,
    status: 'running',
    steps: [],
  })
  const inspector = mount(AutomationRunInspector, {
    props: { run: run('one'), runLabel: 'Run 9:00', nodeId: null, editMode: false, visible: true },
    slots: { default: () => h('input') },
    attachTo: document.body,
  })
  const details = () => inspector.find('[aria-label="Run details"]').exists()
  expect(details()).toBe(true)
  await inspector.findAll('[role=radio]')[0]!.trigger('click')
  expect(details()).toBe(false)
  // An update of the same run.
  await inspector.setProps({ run: run('one') })
  expect(details()).toBe(false)
  inspector.find('input').element.focus()
  await inspector.setProps({ run: run('two') })
  expect(details()).toBe(false)
  inspector.find('input').element.blur()
  await inspector.setProps({ run: run('three') })
  expect(details()).toBe(true)
})
