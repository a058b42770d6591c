import { shallowReactive } from 'vue'

export const draftsBeingCreated: Set<string> = shallowReactive(new Set())
