import type { DraftEdits, ExtensionSettingsDraft } from '@shared/extensions/settings.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'

interface LocalEdit {
  kind: string
  fields: Record<string, unknown>
}

function withEdit<D extends ExtensionSettingsDraft>(draft: D, { fields, kind }: LocalEdit): D {
  const { config } = draft
  if (kind === 'stageValues') {
    const { scope, values } = fields as DraftEdits['stageValues']
    const own = { ...config.values[scope], ...values }
    return { ...draft, config: { ...config, values: { ...config.values, [scope]: own } } }
  }
  if (kind !== 'renameAccount') return draft
  const { accountId, label } = fields as DraftEdits['renameAccount']
  const accounts = config.accounts.map(one => (one.id === accountId ? { ...one, label } : one))
  return { ...draft, config: { ...config, accounts } }
}

interface LocalEdits<D> {
  draft: Readonly<Ref<D | null>>
  /** Something in it is neither saved nor given up. */
  isEdited: ComputedRef<boolean>
  /** Until the answer to it is there. */
  keep: <T>(kind: string, fields: Record<string, unknown>, work: () => Promise<T>) => Promise<T>
}

/** A draft as the person left it, whose hand is faster than the backend: an answer to the letter before takes away none that came after. */
export function withLocalEdits<D extends ExtensionSettingsDraft>(
  told: Readonly<Ref<D | null>>,
): LocalEdits<D> {
  const waiting = shallowRef<readonly LocalEdit[]>([])
  /** The draft that was edited last: with the next one nothing is left of it. */
  const editedId = ref<string>()
  return {
    draft: computed(() => told.value && waiting.value.reduce<D>(withEdit, told.value)),
    isEdited: computed(() => !!told.value && told.value.draftId === editedId.value),
    async keep(kind, fields, work) {
      editedId.value = told.value?.draftId
      const edit = { kind, fields }
      waiting.value = [...waiting.value, edit]
      try {
        return await work()
      } finally {
        waiting.value = waiting.value.filter(one => one !== edit)
      }
    },
  }
}
