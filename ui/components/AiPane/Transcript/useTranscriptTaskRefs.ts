/*
 * Finds the project that the thread's folders belong to, has its tasks loaded once a message's
 * text mentions one, and provides a lookup by task number to the components below. Access,
 * folders, messages and the store all feed computed values, so the lookup follows each of them.
 */
import { computed, type ComputedRef, provide } from 'vue'
import { useTaskData } from '@/components/Tasks/Common/useTaskData.ts'
import { findTaskReferences } from '@/model/ai/transcript/task-references.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type TaskRefs, taskRefsKey } from '../Context/transcript-keys.ts'

const namesTask = ({ parts }: UiMessage) =>
  parts.some(part => part.type === 'text' && findTaskReferences(part.text).length > 0)

/** Lets the transcript link mentions of tasks, such as "task#12". The tasks are loaded when a message first contains one. */
export function provideTranscriptTaskRefs(
  messages: () => readonly UiMessage[],
  folders: () => readonly string[],
): ComputedRef<TaskRefs> {
  const store = useVelmora()
  const { canRead } = useTaskAccess(store)
  const projectId = computed(() => {
    // The first folder that has a project decides. Without read access the list is empty, so
    // `projectId` is null, nothing is loaded and `enabled` is false.
    const projects = canRead.value ? folders().map(folder => store.getProjectForCwd(folder)) : []
    return projects.find(project => project)?.id ?? null
  })
  const isNeeded = computed(() => messages().some(namesTask))
  useTaskData({
    binding: () => (projectId.value && isNeeded.value ? { projectId: projectId.value } : null),
  })
  const refs = computed((): TaskRefs => {
    const project = projectId.value
    // Until the tasks are in the store this is an empty object, so `resolve` returns null although
    // `enabled` may be true already.
    const tasks = (project && isNeeded.value && store.state.tasks.byProject[project]?.byId) || {}
    const byNumber = new Map(Object.values(tasks).map(task => [task.number, task]))
    return {
      projectId: project,
      enabled: project !== null,
      resolve: number => byNumber.get(number) ?? null,
    }
  })
  provide(taskRefsKey, refs)
  return refs
}
