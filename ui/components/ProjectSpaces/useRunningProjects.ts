import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef } from 'vue'
import { useVelmora } from '@/store/useVelmora.ts'

/** The projects of which a script or terminal is running. */
export function useRunningProjects(): ComputedRef<ReadonlySet<string>> {
  const store = useVelmora()
  const isRunning = (key: string | null) => !!key && store.getScriptDisplayStatus(key) === 'running'
  return computed(() => {
    const running = new Set<string>()
    for (const { id, projectId } of store.allScripts.value.values()) if (isRunning(id)) running.add(projectId)
    for (const { root } of store.state.tabs)
      for (const { id, binding } of listLayoutPanes(root)) {
        const project = store.getProjectForBinding(binding)
        if (project && isRunning(getBindingRuntimeKey(binding, id))) running.add(project.id)
      }
    return running
  })
}
