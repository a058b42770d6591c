/*
 * Prepares a proposal's slices for display: lays a person's edits over them, sorts them into
 * dependency levels and gives each a state to show. The functions share no state and leave the
 * given slices unchanged; the slice key links edits and dependencies to their slices.
 */
import type { ProposedSlice } from '@shared/contract/task-records.ts'
import type { SliceEdit } from '@shared/contract/tasks.ts'
import { isAttentionActivity } from '../app/status-moods.ts'
import type { AiThreadActivity } from '@shared/ai/thread-summary.ts'

export function mergeSliceEdits(
  slices: readonly ProposedSlice[],
  edits: Readonly<Record<string, SliceEdit>>,
): ProposedSlice[] {
  return slices.map(slice => {
    // An edit replaces all three fields together, so it must carry the unchanged ones too.
    const { title, size, plan } = edits[slice.key] ?? slice
    return { ...slice, title, size, plan }
  })
}

/** Groups the slices by dependency depth: first those without dependencies, then those that depend on them, and so on. */
export function sliceDependencyLevels(slices: readonly ProposedSlice[]): ProposedSlice[][] {
  const byKey = new Map(slices.map(slice => [slice.key, slice]))
  const depths = new Map<string, number>()
  function depthOf({ key, dependsOn }: ProposedSlice): number {
    const known = depths.get(key)
    if (known !== undefined) return known
    // Ends the recursion if the dependencies contain a cycle.
    depths.set(key, 0)
    const needs = dependsOn.flatMap(other => byKey.get(other) ?? [])
    const depth = needs.length ? 1 + Math.max(...needs.map(depthOf)) : 0
    depths.set(key, depth)
    return depth
  }
  const levels: ProposedSlice[][] = []
  for (const slice of slices) (levels[depthOf(slice)] ??= []).push(slice)
  // A cycle can leave a hole: if a and b need each other, a gets depth 2 and b depth 1, so level 0
  // is missing.
  return levels.filter(Boolean)
}

export type SliceItemState = ProposedSlice['status'] | 'needsAttention'
export function sliceItemState(
  { plan, status }: ProposedSlice,
  activity: AiThreadActivity | null | undefined,
): SliceItemState | null {
  // Plan text counts more than the status, so a slice marked written without text gets null below.
  if (plan.trim()) return 'written'
  if (status === 'planning' && isAttentionActivity(activity)) return 'needsAttention'
  return status === 'written' ? null : status
}
