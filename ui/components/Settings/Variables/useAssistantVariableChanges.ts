import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { computed, type ComputedRef, onScopeDispose, ref } from 'vue'
import { settingValuesEqual } from '@/settings/schema-engine.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const NAMED = 3
export const variableLabel = ({ name }: GlobalVariable): string => name || 'Unnamed variable'

/** Summary such as "Added FOO, BAR; removed BAZ"; empty without changes. */
export function describeVariableChanges(
  before: readonly GlobalVariable[],
  after: readonly GlobalVariable[],
): string {
  const known = new Map(before.map(variable => [variable.id, variable]))
  const left = new Set(after.map(({ id }) => id))
  const parts: [string, GlobalVariable[]][] = [
    ['added', after.filter(({ id }) => !known.has(id))],
    ['changed', after.filter(one => known.has(one.id) && !settingValuesEqual(known.get(one.id), one))],
    ['removed', before.filter(({ id }) => !left.has(id))],
  ]
  const text = parts
    .filter(([, variables]) => variables.length)
    .map(([verb, variables]) => {
      const names = variables.slice(0, NAMED).map(variableLabel).join(', ')
      return `${verb} ${names}${variables.length > NAMED ? ` +${variables.length - NAMED} more` : ''}`
    })
    .join('; ')
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/** ID of the latest change that the person has dismissed. */
const seen = ref(0)

/** Changes that the assistant has made since the person last edited the variables or dismissed the summary. */
export function useAssistantVariableChanges(): {
  summary: ComputedRef<string>
  undo: () => Promise<void>
  dismiss: () => void
} {
  const { flushSettingsAutosave, settingsLog, state } = useVelmora()
  const changes = computed(() => {
    const all = settingsLog.value.filter(({ keys }) => keys.includes('globalVariables'))
    const end = all.findIndex(({ id, source }) => id <= seen.value || source !== 'appAi')
    return end < 0 ? all : all.slice(0, end)
  })
  const before = () => changes.value.at(-1)?.before.globalVariables ?? []
  const dismiss = () => void (seen.value = settingsLog.value[0]?.id ?? 0)
  onScopeDispose(dismiss)
  return {
    summary: computed(() => describeVariableChanges(before(), changes.value[0]?.after.globalVariables ?? [])),
    async undo() {
      // Save the person's pending edits first. After such edits, the assistant's changes can't be undone here.
      await flushSettingsAutosave()
      if (!changes.value.length) return
      state.settingsDraft.globalVariables = before()
      await flushSettingsAutosave({ source: 'undo' })
    },
    dismiss,
  }
}
