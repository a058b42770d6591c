import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Automation } from '@shared/automations/records.ts'
import type { Start } from './start-line.ts'

/** How many automations may start each other in a row. Beyond that, they may do so for ever, and every run may cost money. */
const MAX_DEPTH = 3

export const newChain = (): AutomationChain => ({ id: randomUUID(), startedBy: '', depth: 0 })
export const isTooLong = (chain: AutomationChain | undefined): boolean => (chain?.depth ?? 0) >= MAX_DEPTH
/** Returns the chain for everything that an automation starts. It is one longer than the automation's own. */
export const lengthen = (chain = newChain(), { name }: Automation): AutomationChain => ({
  id: chain.id,
  startedBy: chain.startedBy || name,
  depth: chain.depth + 1,
})

/** Holds back automations at the end of a long chain until the person allows them to start. */
export class LongChains {
  private readonly waiting = new Map<string, Start[]>()

  constructor(
    private readonly start: (start: Start) => void,
    /** Asks the person whether the chain may continue. Called once for each chain. */
    private readonly ask: (start: Start, chain: AutomationChain) => void,
  ) {}

  add(start: Start): void {
    const { chain } = start
    // While the person is being asked, everything else that this chain would start has to wait, too.
    const waiting = this.waiting.get(chain.id)
    if (waiting) waiting.push(start)
    else if (isTooLong(chain)) {
      this.waiting.set(chain.id, [start])
      this.ask(start, chain)
    } else this.start(start)
  }
  /** Returns the automations that were held back, because the person has allowed them. They begin a new chain. */
  take(chainId: string): Start[] {
    const waiting = this.waiting.get(chainId) ?? []
    this.waiting.delete(chainId)
    const chain = newChain()
    return waiting.map(start => ({ ...start, chain }))
  }
}
