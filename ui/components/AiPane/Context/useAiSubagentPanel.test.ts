/*
 * Checks which subagent the panel selects as the running one changes. Two entries swap between
 * running and idle, and a switch tells the panel whether its selection is in use.
 */
import { expect, test, vi } from 'vitest'
import { computed, ref } from 'vue'
import type { AiRunTreeEntry } from '@/model/ai/runs/run-tree.ts'
import type { AiBackgroundTasks } from './useAiBackgroundTasks.ts'
import type { AiRunTree } from './useAiRunTree.ts'
import { useAiSubagentPanel } from './useAiSubagentPanel.ts'

vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({}) }))

test('the subagent in use stays selected when it ends while others are running', () => {
  const running = ref('a')
  const isTaken = ref(true)
  const entries = computed(() =>
    ['a', 'b'].map(sessionId => ({
      sessionId,
      state: { kind: sessionId === running.value ? 'running' : 'idle' },
    })),
  )
  const { selected } = useAiSubagentPanel({
    sessionKey: () => 'ai:1',
    paneId: () => null,
    runs: { entries, needsYou: () => false } as unknown as AiRunTree,
    backgroundTasks: { entries: ref([]) } as unknown as AiBackgroundTasks,
    isTaken: () => isTaken.value,
  })
  const shownWhile = (id: AiRunTreeEntry['sessionId']) => {
    running.value = id
    return selected.value
  }
  // The calls build on each other: the first selects "a", and the second must keep it although
  // only "b" runs by then.
  expect([shownWhile('a'), shownWhile('b')]).toEqual(['a', 'a'])
  isTaken.value = false
  // With "b" still running, the release alone has to move the selection.
  expect(shownWhile('b')).toBe('b')
})
