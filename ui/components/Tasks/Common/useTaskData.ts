import type { Task, TaskStatus, TaskTimelineEntry } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, onScopeDispose, ref, type Ref, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { registerTaskInterest } from '@/store/tasks/task-interest.ts'
import { getTaskLeaseRegistry } from '@/store/tasks/task-leases.ts'
import { useVelmora } from '@/store/useVelmora.ts'

interface ShownTasks {
  projectId: string
  taskId?: string | null
}
export interface TaskData {
  task: ComputedRef<Task | null>
  /** History of the task; null until it is loaded. */
  timeline: ComputedRef<TaskTimelineEntry[] | null>
  statuses: ComputedRef<TaskStatus[]>
  /** Whether the last attempt to load has ended, with or without success. */
  loaded: Ref<boolean>
  /** Whether the task was deleted. A task that isn't loaded yet doesn't count. */
  deleted: ComputedRef<boolean>
}

/** Loads the tasks of a pane and keeps them up to date while the pane is visible. */
export function useTaskData({
  binding,
  enabled,
}: {
  binding: () => ShownTasks | null
  enabled?: () => boolean
}): TaskData {
  const store = useVelmora()
  const { state } = store
  const leases = getTaskLeaseRegistry(state)
  const visible = usePaneDataVisibility(enabled)
  const loaded = ref(false)
  const failed = ref(false)
  const projectId = computed(() => binding()?.projectId ?? null)
  const taskId = computed(() => binding()?.taskId ?? null)
  let generation = 0
  let release = () => {}

  function hold(project: string, task: string | null): () => void {
    const held = [registerTaskInterest(project), leases.acquire('project', project, true)]
    if (task) held.push(leases.acquire('timeline', task, true))
    return () => held.forEach(end => end())
  }
  async function load(project: string, task: string | null, isCurrent: () => boolean): Promise<void> {
    try {
      await store.ensureProjectTasks(project)
      if (isCurrent() && task) await store.ensureTaskTimeline(task)
    } catch (error) {
      if (!isCurrent()) return
      failed.value = true
      // If the backend can't be reached, show no error. The tasks are loaded again when it is back.
      if ((error as Error).name !== 'BackendUnavailableError') state.error = toErrorMessage(error)
    }
    if (isCurrent()) loaded.value = true
  }
  watch(
    [visible, projectId, taskId, () => state.backendHealth.generation],
    ([isVisible, project, task]) => {
      const own = ++generation
      const before = release
      // Request the new data before releasing the old. Tasks that nobody requests are dropped and would be loaded again.
      release = isVisible && project ? hold(project, task) : () => {}
      before()
      loaded.value = failed.value = false
      if (isVisible && project) void load(project, task, () => own === generation)
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    generation++
    release()
  })

  const task = computed(() => (taskId.value ? findTaskById(state.tasks, taskId.value) : null))
  return {
    task,
    timeline: computed(
      () => state.tasks.timelines[taskId.value ?? '']?.entries ?? (loaded.value ? [] : null),
    ),
    statuses: computed(() => state.tasks.statuses),
    loaded,
    deleted: computed(() => !!taskId.value && loaded.value && !failed.value && !task.value),
  }
}
