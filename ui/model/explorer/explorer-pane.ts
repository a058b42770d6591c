import { isPlainRecord } from '@shared/value-coercers.ts'
import type { ExplorerPaneState } from './state.ts'

const DEFAULT_SIZE = 25
/** Minimum width at which row labels are readable, also when zoomed in. */
export const LEAST_EXPLORER_PX = 200

/** Limits the width of the explorer, which is given in percent of the window. */
export function clampExplorerPaneSize(value: unknown, fallback = DEFAULT_SIZE): number {
  const size =
    typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value) : NaN
  return Number.isFinite(size) ? Math.min(100, Math.max(0, size)) : fallback
}
export function defaultExplorerPaneState(): ExplorerPaneState {
  return { collapsed: false, size: DEFAULT_SIZE }
}
export function normalizeExplorerPaneState(raw: unknown, fallback: ExplorerPaneState): ExplorerPaneState {
  if (!isPlainRecord(raw)) return { ...fallback }
  return { collapsed: raw.collapsed === true, size: clampExplorerPaneSize(raw.size, fallback.size) }
}
