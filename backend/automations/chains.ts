import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Automation } from '@shared/automations/records.ts'
import type { Start } from './start-line.ts'

/** Automations that work together need fewer. Those that start each other for ever cost the person money with each turn. */
const MAX_DEPTH = 3

export const newChain = (): AutomationChain => ({ id: randomUUID(), startedBy: '', depth: 0 })
export const isTooLong = (chain: AutomationChain | undefined): boolean => (chain?.depth ?? 0) >= MAX_DEPTH
/** The chain of a run that the given one has set off. */
export const lengthen = (chain = newChain(), { name }: Automation): AutomationChain => ({
  id: chain.id,
  startedBy: chain.startedBy || name,
  depth: chain.depth + 1,
})

/** Holds back what a long chain of automations would start, until the person lets it go on. */
export class LongChains {
  private readonly waiting = new Map<string, Start[]>()

  constructor(
    private readonly start: (start: Start) => void,
    /** Called once for each chain. */
    private readonly ask: (start: Start, chain: AutomationChain) => void,
  ) {}

  add(start: Start): void {
    const { chain } = start
    // While the person is asked nothing else begins, or a chain that branches would go on beside the question.
    const waiting = this.waiting.get(chain.id)
    if (waiting) waiting.push(start)
    else if (isTooLong(chain)) {
      this.waiting.set(chain.id, [start])
      this.ask(start, chain)
    } else this.start(start)
  }
  /** What has waited, as the beginning of a new chain. */
  take(chainId: string): Start[] {
    const waiting = this.waiting.get(chainId) ?? []
    this.waiting.delete(chainId)
    const chain = newChain()
    return waiting.map(start => ({ ...start, chain }))
  }
}
