import { isValidVariableName } from '@shared/automation-templates.ts'
import type { GlobalVariable } from '@shared/settings/agent-settings.ts'
import { computed, ref, watch } from 'vue'
import { listWords } from '@/model/app/texts/formats.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { jsonSafeClone } from '@/settings/values/global-variables.ts'
import { readsVariable } from '@/model/automations/variable-references.ts'
import { state } from '@/store/app/state.ts'
import { createUndoToastManager } from '@/store/app/undo-toasts.ts'
import { variableLabel } from './useAssistantVariableChanges.ts'

const NAME_RULE = 'Use letters, digits and _, not starting with a digit.'
export const valueText = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value))
const editedText = (value: unknown) => JSON.stringify(value, null, 2) ?? 'null'
/** Whether the text stands for this value. If so, it is kept: `1.0` means 1, but the person may be typing `1.05`. */
function isTextOf(text: string | undefined, value: unknown): boolean {
  try {
    return text !== undefined && JSON.stringify(JSON.parse(text)) === JSON.stringify(value)
  } catch {
    return false
  }
}

/** Names the automations that use a variable. If it is deleted, they insert an empty value. */
function describeReaders({ name }: GlobalVariable): string {
  const readers = state.data.automations.filter(({ graph }) => readsVariable(graph.nodes, name))
  const names = readers.map(automation => `"${automation.name}"`)
  return names.length ? `${listWords(names)} still ${names.length > 1 ? 'read' : 'reads'} it.` : ''
}

/** Texts that aren't valid JSON yet. They aren't lost when another page is shown. */
const jsonDrafts = ref<Record<string, string>>({})
const jsonErrors = ref<Record<string, string>>({})

export function useGlobalVariablesEditor() {
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  const list = computed({
    get: () => state.settingsDraft.globalVariables,
    set: variables => (state.settingsDraft.globalVariables = variables),
  })
  const query = ref('')
  const expandedId = ref<string | null>(null)
  watch(
    list,
    variables => {
      jsonDrafts.value = Object.fromEntries(
        variables.map(({ id, value }) => {
          const typed = jsonDrafts.value[id]
          const isKept = id in jsonErrors.value || isTextOf(typed, value)
          return [id, isKept ? (typed ?? '') : editedText(value)]
        }),
      )
      if (!variables.some(({ id }) => id === expandedId.value)) expandedId.value = null
    },
    { immediate: true, deep: true },
  )

  function insert(variable: GlobalVariable, at: number): void {
    const others = list.value.filter(({ id }) => id !== variable.id)
    list.value = others.toSpliced(Math.min(at, others.length), 0, variable)
  }
  const isTaken = (name: string) => list.value.some(known => known.name === name)
  const newId = () => `global-variable-${crypto.randomUUID()}`
  function forgetText(id: string): void {
    delete jsonDrafts.value[id]
    delete jsonErrors.value[id]
  }

  return {
    query,
    expandedId,
    jsonDrafts,
    jsonErrors,
    filteredVariables: computed(() => {
      const wanted = query.value.trim().toLowerCase()
      return list.value.filter(({ description, name, value }) =>
        [name, description, valueText(value)].some(text => text.toLowerCase().includes(wanted)),
      )
    }),
    isEmpty: computed(() => !list.value.length),
    addVariable(): void {
      let number = list.value.length + 1
      while (isTaken(`global_${number}`)) number++
      const variable = { id: newId(), name: `global_${number}`, description: '', value: null }
      insert(variable, Infinity)
      query.value = ''
      expandedId.value = variable.id
    },
    /** Adds a variable. Returns an error message if the name is invalid. */
    createVariable(typed: string, text: string): string | null {
      const name = typed.trim()
      if (!isValidVariableName(name)) return NAME_RULE
      if (isTaken(name)) return `"${name}" already exists.`
      let value: unknown = text
      try {
        value = JSON.parse(text)
      } catch {
        // The text isn't JSON, so it is the value itself.
      }
      insert({ id: newId(), name, description: '', value }, Infinity)
      query.value = ''
      return null
    },
    duplicateVariable(source: GlobalVariable): void {
      const first = `${source.name}_copy`
      let name = first
      for (let number = 2; isTaken(name); number++) name = `${first}_${number}`
      const copy = { ...source, id: newId(), name, value: jsonSafeClone(source.value) }
      insert(copy, list.value.indexOf(source) + 1)
      expandedId.value = copy.id
    },
    deleteVariable(variable: GlobalVariable): void {
      const { id } = variable
      const at = list.value.findIndex(known => known.id === id)
      const [text, error] = [jsonDrafts.value[id], jsonErrors.value[id]]
      const copy = { ...variable, value: jsonSafeClone(variable.value) }
      forgetText(id)
      list.value = list.value.filter(known => known.id !== id)
      showUndoToast({
        title: 'Global variable deleted',
        description: `"${variableLabel(variable)}" was deleted. ${describeReaders(variable)}`.trim(),
        icon: 'lucide:trash-2',
        undo() {
          if (error !== undefined) {
            jsonErrors.value[id] = error
            jsonDrafts.value[id] = text ?? ''
          }
          insert(copy, at)
          expandedId.value = id
        },
      })
    },
    toggleVariable: (id: string) => void (expandedId.value = expandedId.value === id ? null : id),
    updateVariable(id: string, patch: Partial<GlobalVariable>): void {
      list.value = list.value.map(known => (known.id === id ? { ...known, ...patch } : known))
    },
    /** Changes a variable's JSON. A text that isn't valid is kept as a draft, and the variable keeps its last value. */
    updateVariableJson({ id }: GlobalVariable, text: string): void {
      jsonDrafts.value[id] = text
      try {
        const value: unknown = JSON.parse(text)
        delete jsonErrors.value[id]
        list.value = list.value.map(known => (known.id === id ? { ...known, value } : known))
        jsonDrafts.value[id] = text
      } catch (error) {
        jsonErrors.value[id] = error instanceof Error ? error.message : 'Invalid JSON'
      }
    },
  }
}
