import type { InjectionKey } from 'vue'

/** Shows a word under the row in which a field stands; an empty one takes it away. */
export const tellBesideField: InjectionKey<(word: string) => void> = Symbol('tellBesideField')
