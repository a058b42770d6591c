/**
 * Automations that have run, each because of the one before. Tasks and prompts that come of a run carry its chain, and
 * hand it to the next automation that they start. What a person begins carries none.
 */
export interface AutomationChain {
  id: string
  /** The name of the first automation; empty before it runs. */
  startedBy: string
  /** How many have run. */
  depth: number
}
