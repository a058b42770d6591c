import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'
import type { AiSubagentPaneState } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef, ref, watch } from 'vue'
import { groupByAnchorTurn } from '@/model/ai/runs/run-labels.ts'
import { buildRunList } from '@/model/ai/runs/run-list.ts'
import type { AiRunTreeEntry } from '@/model/ai/runs/run-tree.ts'
import { normalizeAiSubagentPane } from '@/model/workspace/panes/ai-subagent-pane.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { AiBackgroundTasks } from './useAiBackgroundTasks.ts'
import type { AiRunTree } from './useAiRunTree.ts'

export interface AiSubagentPanel {
  /** Id of the shown subagent; null while a background task is shown. */
  selected: ComputedRef<string | null>
  selectedTask: ComputedRef<string | null>
  /** Id of the subagent that was selected last, even if it no longer exists. */
  preferred: ComputedRef<string | null>
  turnId: ComputedRef<string | null>
  turnTotal: ComputedRef<number>
  scope: ComputedRef<AiSubagentPaneState['scope']>
  /** Whether the panel lists only the subagents and background tasks of one turn. */
  inTurn: ComputedRef<boolean>
  scoped: ComputedRef<readonly AiRunTreeEntry[]>
  tasks: ComputedRef<readonly AiBackgroundTask[]>
  navigation: ComputedRef<readonly { id: string; task: boolean }[]>
  sidePaneOpen: ComputedRef<boolean>
  hasPanelContent: ComputedRef<boolean>
  size: ComputedRef<number | null>
  setSize: (size: number) => void
  select: (sessionId: string) => void
  selectTask: (taskId: string) => void
  setScope: (scope: AiSubagentPaneState['scope']) => void
  setSidePaneOpen: (open: boolean) => void
  openForTurn: (turnId: string) => void
  toggleThreadPanel: () => void
}

const withoutPrefix = (text: string | null, prefix: string) =>
  text?.startsWith(prefix) ? text.slice(prefix.length) : null

/** State of the side panel. Panes store it with their layout; other views lose it when they close. */
export function useAiSubagentPanel(options: {
  sessionKey: () => string | null | undefined
  paneId: () => string | null | undefined
  runs: AiRunTree
  backgroundTasks: AiBackgroundTasks
  /** Whether the person is using the shown entry, so that another one must not replace it. */
  isTaken?: () => boolean
}): AiSubagentPanel {
  const { backgroundTasks, isTaken, paneId, runs, sessionKey } = options
  const store = useVelmora()
  const local = ref(normalizeAiSubagentPane(null))
  watch(sessionKey, () => (local.value = normalizeAiSubagentPane(null)), { flush: 'sync' })

  const panel = computed(() => {
    const pane = paneId()
    return pane ? normalizeAiSubagentPane(findPaneNode(store.state, pane)?.leaf.aiSubagentPane) : local.value
  })
  function change(patch: Partial<AiSubagentPaneState>): void {
    const pane = paneId()
    if (pane) store.setAiSubagentPane(pane, patch)
    else local.value = normalizeAiSubagentPane({ ...local.value, ...patch })
  }

  const turnId = computed(() => panel.value.turnId)
  const ofTurn = computed(() => ({
    entries: turnId.value ? (groupByAnchorTurn(runs.entries.value).get(turnId.value) ?? []) : [],
    tasks: turnId.value ? backgroundTasks.forTurn(turnId.value) : [],
  }))
  const turnTotal = computed(() => ofTurn.value.entries.length + ofTurn.value.tasks.length)
  const inTurn = computed(() => panel.value.scope === 'turn' && turnTotal.value > 0)
  const scoped = computed(() => (inTurn.value ? ofTurn.value.entries : runs.entries.value))
  const tasks = computed(() => (inTurn.value ? ofTurn.value.tasks : backgroundTasks.entries.value))
  const isRunning = (task: AiBackgroundTask) => task.state === 'running'

  const selectedTask = computed(() => {
    const wanted = withoutPrefix(panel.value.selected, 'task:')
    const found = tasks.value.find(({ id }) => id === wanted)
    if (found) return found.id
    return scoped.value.length ? null : ((tasks.value.find(isRunning) ?? tasks.value[0])?.id ?? null)
  })
  const preferred = computed(() => withoutPrefix(panel.value.selected, 'subagent:') ?? panel.value.selected)
  const selected = computed((before?: string | null): string | null => {
    if (selectedTask.value !== null) return null
    const entry =
      scoped.value.find(({ sessionId }) => sessionId === preferred.value) ??
      scoped.value.find(({ sessionId }) => sessionId === before && isTaken?.()) ??
      scoped.value.find(({ sessionId }) => runs.needsYou(sessionId)) ??
      scoped.value.find(({ state }) => state?.kind === 'running') ??
      scoped.value[0]
    return entry?.sessionId ?? null
  })
  const selectTask = (taskId: string) => change({ selected: `task:${taskId}` })

  return {
    selected,
    selectedTask,
    preferred,
    turnId,
    turnTotal,
    scope: computed(() => panel.value.scope),
    inTurn,
    scoped,
    tasks,
    navigation: computed(() => {
      const branches = new Set(scoped.value.map(({ sessionId }) => sessionId))
      const { done, running } = buildRunList({
        tasks: tasks.value,
        children: scoped.value,
        needsYou: runs.needsYou,
        branches,
      })
      return [...running.items, ...done.items].map(({ id, kind }) => ({ id, task: kind === 'task' }))
    }),
    sidePaneOpen: computed(() => panel.value.open),
    hasPanelContent: computed(() => runs.listed.value || backgroundTasks.entries.value.length > 0),
    size: computed(() => panel.value.size),
    setSize: size => change({ size }),
    select: sessionId => change({ selected: `subagent:${sessionId}` }),
    selectTask,
    setScope: scope => change({ scope }),
    setSidePaneOpen: open => change({ open }),
    openForTurn: id => change({ open: true, turnId: id, scope: 'turn' }),
    toggleThreadPanel() {
      if (panel.value.open) return change({ open: false })
      change({ open: true, scope: 'all' })
      const isBusy = runs.counts.value.running + runs.counts.value.needsYou > 0
      const task = backgroundTasks.entries.value.find(isRunning)
      if (!isBusy && task) selectTask(task.id)
    },
  }
}
