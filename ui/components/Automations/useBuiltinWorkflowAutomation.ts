import type { Automation } from '@shared/automations/records.ts'
import { type Ref, shallowRef, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'

/** The built-in workflow with this id. Null if it is another automation, undefined until the workflows are loaded. */
export function useBuiltinWorkflowAutomation(
  automationId: () => string | null | undefined,
): Readonly<Ref<Automation | null | undefined>> {
  const builtin = shallowRef<Automation | null>()
  watch(
    automationId,
    async id => {
      const isBuiltin = id?.startsWith('builtin:')
      builtin.value = isBuiltin ? undefined : null
      if (!id || !isBuiltin) return
      const found = await invokeBackend('get_task_workflow_automation', { automationId: id }).catch(
        () => null,
      )
      if (automationId() === id) builtin.value = found
    },
    { immediate: true },
  )
  return builtin
}
