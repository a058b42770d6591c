/**
 * The automations that led to a run, one after the other. Tasks and prompts that a run creates pass the chain on to automations
 * that they start. Work that a person starts has no chain.
 */
export interface AutomationChain {
  id: string
  /** Name of the first automation; empty before that runs. */
  startedBy: string
  /** Number of automations that have run. */
  depth: number
}
