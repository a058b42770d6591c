/**
 * The automations and agents that set each other off until something was started. Whatever an automation's run or an agent
 * starts carries the chain on. What a person starts has no chain.
 */
export interface AutomationChain {
  id: string
  /** Name of the first automation or thread; empty before that works. */
  startedBy: string
  /** Number of automations and agents in the chain. A called agent that has reported back counts as an eighth. */
  depth: number
}
