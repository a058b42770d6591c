/*
 * Sorts, groups and filters monitors for display. Both groupings share one helper: it sorts the
 * monitors from newest to oldest and collects them by a key, either the watched target or the
 * owning thread. Progress and status are derived from a single monitor. The input lists aren't
 * changed.
 */
import type { AiMonitor } from '@shared/ai/monitors.ts'
import { monitorSourceTarget, type MonitorTarget } from './monitor-sources.ts'

function sortMonitorsNewestFirst(monitors: readonly AiMonitor[]): AiMonitor[] {
  return monitors.toSorted((one, other) => other.createdAtMs - one.createdAtMs)
}
/**
 * A Map keeps insertion order, so groups are ordered by their newest monitor. Owners A, B, A
 * created at 1, 2, 3 give A with 3 and 1, then B with 2.
 */
function groupNewestFirst(
  monitors: readonly AiMonitor[],
  keyOf: (monitor: AiMonitor) => string,
): AiMonitor[][] {
  const groups = new Map<string, AiMonitor[]>()
  for (const monitor of sortMonitorsNewestFirst(monitors)) {
    const group = groups.get(keyOf(monitor))
    if (group) group.push(monitor)
    else groups.set(keyOf(monitor), [monitor])
  }
  return [...groups.values()]
}
export interface MonitorTargetGroup {
  target: MonitorTarget
  monitors: AiMonitor[]
}
export function groupMonitorsByTarget(monitors: readonly AiMonitor[]): MonitorTargetGroup[] {
  const groups = groupNewestFirst(monitors, ({ source }) => monitorSourceTarget(source).key)
  // A group is created with its first monitor, so `group[0]` exists. The newest monitor supplies
  // the target for the whole group.
  return groups.map(group => ({ target: monitorSourceTarget(group[0]!.source), monitors: group }))
}
export function groupMonitorsByOwner(
  monitors: readonly AiMonitor[],
): { ownerThreadId: string; monitors: AiMonitor[] }[] {
  const groups = groupNewestFirst(monitors, ({ ownerThreadId }) => ownerThreadId)
  return groups.map(group => ({ ownerThreadId: group[0]!.ownerThreadId, monitors: group }))
}

/** `maxFires` is only set for recurring monitors. */
export interface MonitorProgress {
  status: string
  fires: number
  maxFires?: number
  expiresAtMs: number
  wakeOnExpiry?: boolean
}
export function monitorProgress(monitor: AiMonitor): MonitorProgress {
  const { expiresAtMs, fires, repeat, status, wakeOnExpiry } = monitor
  const maxFires = repeat.type === 'recurring' ? repeat.maxFires : undefined
  // `maxFires` is left out rather than set to undefined, so the key is present only if there is a
  // limit.
  return { status, fires, expiresAtMs, wakeOnExpiry, ...(maxFires !== undefined && { maxFires }) }
}
export function monitorStatusGroup(status: string | undefined): 'active' | 'finished' {
  // An undefined status counts as finished too, as does any value other than 'active'.
  return status === 'active' ? 'active' : 'finished'
}
/**
 * Without an `ownerThreadId`, the active monitors of all threads are returned. The input order is
 * kept.
 */
export function activeMonitorsOf(monitors: readonly AiMonitor[], ownerThreadId?: string): AiMonitor[] {
  return monitors.filter(
    monitor =>
      monitor.status === 'active' && (ownerThreadId === undefined || monitor.ownerThreadId === ownerThreadId),
  )
}
