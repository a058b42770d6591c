import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Start } from './start-line.ts'

/**
 * How often automations and agents may set each other off in a row. Beyond that, they may do so for ever, and every run may cost
 * money.
 */
const MAX_IN_A_ROW = 5

export const newChain = (): AutomationChain => ({ id: randomUUID(), startedBy: '', depth: 0 })
/** The ids of chains that have become too long. */
const overlong = new Set<string>()
/**
 * Tells if the person has to decide whether a chain goes on. Once that is so, everything else that belongs to the chain waits for
 * them, too. A few agents that each set off two others would otherwise start dozens.
 */
export function isTooLong(chain: AutomationChain | undefined): boolean {
  if (!chain) return false
  if (chain.depth > MAX_IN_A_ROW) overlong.add(chain.id)
  return overlong.has(chain.id)
}
/** Returns the chain for everything that an automation or an agent starts, given the one that led to its own work. */
export const lengthen = (chain = newChain(), { name }: { name: string }): AutomationChain => ({
  id: chain.id,
  startedBy: chain.startedBy || name,
  depth: chain.depth + 1,
})
export const longest = (chains: readonly (AutomationChain | undefined)[]): AutomationChain | undefined =>
  chains.reduce((one, other) => ((other?.depth ?? 0) > (one?.depth ?? 0) ? other : one), undefined)
export const describeLength = ({ startedBy }: AutomationChain): string =>
  `Automations and agents have set each other off ${MAX_IN_A_ROW} times in a row, beginning with “${startedBy}”.`

/**
 * The chains that last started a script or an automation, or worked in a folder, by the script's key, the automation's id or the
 * folder's path. Whatever happens to these, or to the branch in that folder, belongs to the chain. Undefined stands for a person.
 */
const causes = new Map<string, AutomationChain | undefined>()
export const noteCause = (of: string, chain: AutomationChain | undefined): void => void causes.set(of, chain)
export const causeOf = (of: string): AutomationChain | undefined => causes.get(of)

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
      // The chain is interrupted here, so whatever happens from now on has another cause.
      for (const [of, cause] of causes) if (cause?.id === chain.id) causes.delete(of)
      this.ask(start, chain)
    } else this.start(start)
  }
  /** Returns the automations that were held back, because the person has allowed them. They begin a new chain. */
  take(chainId: string): Start[] {
    const waiting = this.waiting.get(chainId) ?? []
    this.waiting.delete(chainId)
    overlong.delete(chainId)
    const chain = newChain()
    return waiting.map(start => ({ ...start, chain }))
  }
}
