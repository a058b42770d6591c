import type { Ref } from 'vue'

/** For a message that an agent writes: what the person types meanwhile stays, below it. */
export const keepTypedText = (draft: Ref<string>) => () => {
  const before = draft.value
  return (message: string): void => {
    draft.value = draft.value === before ? message : `${message}\n\n${draft.value}`
  }
}
