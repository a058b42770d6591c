import type { Task } from '@shared/contract/task-records.ts'
import { computed, type ComputedRef } from 'vue'
import { useTaskData } from './useTaskData.ts'
import { findTaskReferences } from '@/model/ai/transcript/task-references.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The tasks mentioned in a text, without duplicates. Empty if tasks aren't used. */
export function useNamedTasks(source: () => { projectId: string; text: string }): ComputedRef<Task[]> {
  const store = useVelmora()
  const { canRead } = useTaskAccess(store)
  const numbers = computed(() => [...new Set(findTaskReferences(source().text).map(({ number }) => number))])
  const isShown = computed(() => canRead.value && numbers.value.length > 0)
  useTaskData({ binding: () => (isShown.value ? { projectId: source().projectId } : null) })
  return computed(() => {
    if (!isShown.value) return []
    const known = Object.values(store.state.tasks.byProject[source().projectId]?.byId ?? {})
    return numbers.value.flatMap(number => known.find(task => task.number === number) ?? [])
  })
}
