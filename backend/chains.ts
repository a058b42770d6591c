import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'

/**
 * How often automations and agents may set each other off in a row. Beyond that, they may do so for ever, and every run may cost
 * money.
 */
export const MAX_IN_A_ROW = 5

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
/**
 * Returns the chain for an agent that gets the report of another one, given the chain of its call. The agent only goes on with its
 * own work, for which it may call some 30 others in turn, so a report makes the chain just a little longer.
 */
export const afterReport = (call: AutomationChain): AutomationChain => ({
  ...call,
  depth: call.depth - 1 + 1 / 8,
})
/** Says why a chain waits for the person. */
export const describeLength = ({ startedBy }: AutomationChain): string =>
  `Agents and automations keep setting each other off, beginning with “${startedBy}”.`

/**
 * The chain of causes that led to the last start of each script and automation, and to the last change of each pull request. What
 * these set off continues the chain. It is undefined if a person was the cause.
 */
const causes = new Map<string, { at: number; chain: AutomationChain | undefined }>()
export const noteCause = (of: string, chain: AutomationChain | undefined): void =>
  void causes.set(of, { at: performance.now(), chain })
export function causeOf(of: string, withinMs = Infinity): AutomationChain | undefined {
  const cause = causes.get(of)
  return cause && performance.now() - cause.at < withinMs ? cause.chain : undefined
}
/**
 * Ends a chain that became too long, after the person has allowed it to continue. The next automation that its scripts and
 * automations set off begins a new chain.
 */
export function endChain(chainId: string): void {
  overlong.delete(chainId)
  for (const [of, { chain }] of causes) if (chain?.id === chainId) causes.delete(of)
}
