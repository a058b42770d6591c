import { shallowReactive } from 'vue'

/** Drafts whose task is being made. Nobody writes on in them: who begins a task meanwhile means the next one. */
export const draftsBeingCreated: Set<string> = shallowReactive(new Set())
