import { computed, type ComputedRef, ref } from 'vue'

function sameMembers(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && b.every(member => a.includes(member))
}

/** Selection in a list where several items can be chosen. It is sent once, when the list closes. */
export function useMetadataPickerDraft(source: {
  current: () => readonly string[]
  onOpen: () => unknown
  onCommit: (values: string[]) => unknown
}): {
  model: ComputedRef<string[]>
  update: (values: string[] | null | undefined) => void
  toggle: (isOpen: boolean) => void
  isChanged: ComputedRef<boolean>
  /** Discards the selection, so that closing the list sends nothing. */
  cancel: () => void
} {
  const { current, onCommit, onOpen } = source
  const draft = ref<string[] | null>(null)
  let opened: readonly string[] = []

  /** Applies the person's changes to the current values, which others may have changed while the list was open. */
  function applyTo(now: readonly string[], chosen: readonly string[]): string[] {
    const kept = now.filter(value => chosen.includes(value) || !opened.includes(value))
    return [...kept, ...chosen.filter(value => !opened.includes(value) && !now.includes(value))]
  }
  return {
    isChanged: computed(() => draft.value !== null && !sameMembers(opened, draft.value)),
    cancel: () => (draft.value = null),
    model: computed(() => draft.value ?? [...current()]),
    update: values => (draft.value = [...(values ?? [])]),
    toggle(isOpen) {
      if (isOpen) {
        onOpen()
        opened = [...current()]
        draft.value = [...opened]
        return
      }
      const next = draft.value && applyTo(current(), draft.value)
      draft.value = null
      if (next && !sameMembers(current(), next)) onCommit(next)
    },
  }
}
