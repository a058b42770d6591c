import { computed, type ComputedRef, ref } from 'vue'

export function sameMembers(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && b.every(member => a.includes(member))
}

/** What is chosen in a list; it takes effect once, when the list closes. */
export function useMetadataPickerDraft(source: {
  current: () => readonly string[]
  onOpen: () => unknown
  onCommit: (values: string[]) => unknown
}): {
  model: ComputedRef<string[]>
  update: (values: string[] | null | undefined) => void
  toggle: (isOpen: boolean) => void
} {
  const { current, onCommit, onOpen } = source
  const draft = ref<string[] | null>(null)
  return {
    model: computed(() => draft.value ?? [...current()]),
    update: values => (draft.value = [...(values ?? [])]),
    toggle(isOpen) {
      if (isOpen) {
        onOpen()
        draft.value = [...current()]
        return
      }
      const chosen = draft.value
      draft.value = null
      if (chosen && !sameMembers(current(), chosen)) onCommit(chosen)
    },
  }
}
