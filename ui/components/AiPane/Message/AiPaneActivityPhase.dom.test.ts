import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import type { ActivityGroup } from '@/model/ai/transcript/activity-groups.ts'
import { type AiPaneInteractions, provideAiPaneInteractions } from '../Context/ai-pane-interactions.ts'
import AiPaneActivityPhase from './AiPaneActivityPhase.vue'

test('a server that runs on after the turn is shown as running, and as interrupted only without it', async () => {
  const part = { toolCallId: 'call-1', state: 'input-available' }
  const step = { type: 'tool', id: 'call-1', part, presentation: { icon: 'i-lucide-terminal' } }
  const phase = {
    id: 'call-1',
    kind: 'run',
    steps: [step],
    title: 'Ran',
    liveTitle: 'Running',
    summary: 'npm run dev',
    status: 'running',
    durationMs: null,
  } as unknown as ActivityGroup
  // A ref, so that emptying it later renders the phase again without a new mount.
  const left = ref(['call-1'])
  const backgroundTasks = { outlastsTurn: (id: string) => left.value.includes(id) }
  const thread = defineComponent({
    setup() {
      provideAiPaneInteractions({
        backgroundTasks,
        awaitsPermission: () => false,
      } as unknown as AiPaneInteractions)
      // With streaming false, the turn counts as over, so only outlastsTurn can still keep the
      // phase running.
      return () => h(AiPaneActivityPhase, { phase, streaming: false, roots: [] })
    },
  })
  const shown = mount(thread)
  expect(shown.text()).toContain('Running')
  expect(shown.text()).not.toContain('interrupted')
  left.value = []
  // Vue renders the change on the next tick.
  await shown.vm.$nextTick()
  expect(shown.text()).toContain('interrupted')
})
