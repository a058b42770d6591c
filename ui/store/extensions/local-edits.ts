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
  isEdited: ComputedRef<boolean>
  /** Shows an edit in the draft until the backend has replied to it. */
  keep: <T>(kind: string, fields: Record<string, unknown>, work: () => Promise<T>) => Promise<T>
}

/**
 * Returns the backend's draft with all edits that it hasn't confirmed yet. Otherwise, the reply to one typed letter would remove
 * the letters after it.
 */
export function withLocalEdits<D extends ExtensionSettingsDraft>(
  backendDraft: Readonly<Ref<D | null>>,
): LocalEdits<D> {
  const waiting = shallowRef<readonly LocalEdit[]>([])
  /** Id of the draft that was edited last. After saving or discarding, there is a draft with another id, which has no edits. */
  const editedId = ref<string>()
  return {
    draft: computed(() => backendDraft.value && waiting.value.reduce<D>(withEdit, backendDraft.value)),
    isEdited: computed(() => !!backendDraft.value && backendDraft.value.draftId === editedId.value),
    async keep(kind, fields, work) {
      editedId.value = backendDraft.value?.draftId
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
