import { shallowReactive } from 'vue'

/** Drafts whose task is being created. A new task doesn't reuse them. */
export const draftsBeingCreated: Set<string> = shallowReactive(new Set())
