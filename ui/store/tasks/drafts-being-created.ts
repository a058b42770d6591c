import { shallowReactive } from 'vue'

/** Ids of drafts from which a task is being created right now. Another new task must not use them. */
export const draftsBeingCreated: Set<string> = shallowReactive(new Set())
