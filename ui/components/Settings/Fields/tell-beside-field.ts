import type { InjectionKey } from 'vue'

/** Shows a message below the row of a field; an empty one removes it. */
export const tellBesideField: InjectionKey<(word: string) => void> = Symbol('tellBesideField')
