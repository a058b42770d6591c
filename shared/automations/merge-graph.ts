import { isPlainRecord } from '../value-coercers.ts'
import type { AutomationGraph, AutomationNode } from './records.ts'

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** What was changed from `base` to `mine`, put into what stands there by now. */
function mergeValue(base: unknown, mine: unknown, now: unknown): unknown {
  if (isSame(base, mine)) return now
  if (!isPlainRecord(base) || !isPlainRecord(mine) || !isPlainRecord(now)) return mine
  const keys = new Set([...Object.keys(now), ...Object.keys(mine)])
  const merged = [...keys].map(key => [key, mergeValue(base[key], mine[key], now[key])] as const)
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined))
}
function mergeList<T extends { id: string }>(
  base: readonly T[],
  mine: readonly T[],
  now: readonly T[],
  merge: (base: T, mine: T, now: T) => T,
): T[] {
  const find = (list: readonly T[], id: string) => list.find(one => one.id === id)
  const kept = mine.flatMap(own => {
    const before = find(base, own.id)
    const there = find(now, own.id)
    if (!before) return own
    if (there) return merge(before, own, there)
    // It was deleted meanwhile: only who has changed it since still wants it.
    return isSame(before, own) ? [] : own
  })
  return [...kept, ...now.filter(({ id }) => !find(base, id) && !find(mine, id))]
}
/** Fields of another kind of step mean something else. */
const mergeNode = (base: AutomationNode, mine: AutomationNode, now: AutomationNode) =>
  mine.type === now.type ? (mergeValue(base, mine, now) as AutomationNode) : mine

/** A graph that was edited in one place while somebody changed it in another: each loses only what both have changed. */
export function mergeAutomationGraphs(
  base: AutomationGraph,
  mine: AutomationGraph,
  now: AutomationGraph,
): AutomationGraph {
  const nodes = mergeList(base.nodes, mine.nodes, now.nodes, mergeNode)
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = mergeList(base.edges, mine.edges, now.edges, (_, own) => own)
  return { ...mine, nodes, edges: edges.filter(({ source, target }) => ids.has(source) && ids.has(target)) }
}
