import type { Task } from '@shared/contract/task-records.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { type Ref, shallowRef, watch } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

export type TaskSettingsSource = { task: Task } | { projectId: string }

const UNCHANGED = ''

/** Loads the settings that apply to a task or project, and again when something changes them. Null until they are loaded. */
export function useEffectiveTaskSettings(source: () => TaskSettingsSource | null): {
  resolution: Ref<EffectiveTaskSettings | null>
} {
  const store = useVelmora()
  const resolution = shallowRef<EffectiveTaskSettings | null>(null)
  let generation = 0
  const used = () => Object.entries(store.state.settings).filter(([key]) => /^(task|defaultAi)/.test(key))
  /** Describes what the settings depend on. When it changes, they are loaded again. */
  const asked = () => {
    const of = source()
    if (!of) return null
    // While the backend can't be reached, keep the last settings.
    if (store.state.backendHealth.status !== 'ready') return UNCHANGED
    if ('projectId' in of) return JSON.stringify([of, used(), store.state.backendHealth.generation])
    const { id, overrides, projectId, size } = of.task
    return JSON.stringify([id, overrides, projectId, size, used(), store.state.backendHealth.generation])
  }
  watch(
    asked,
    async key => {
      if (key === UNCHANGED) return
      const own = ++generation
      const of = source()
      if (!key || !of) {
        resolution.value = null
        return
      }
      const answer = await (
        'task' in of
          ? store.getEffectiveTaskSettings(of.task.id)
          : store.getEffectiveProjectTaskSettings(of.projectId)
      ).catch(() => null)
      if (own === generation) resolution.value = answer
    },
    { immediate: true },
  )
  return { resolution }
}
