import { isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { filterKnownIds, toggleListMember } from '../app/lists.ts'
import type { ExplorerState } from './state.ts'

/** Views that can be pinned to a column of their own beside the explorer. */
const PINNABLE_RAIL_VIEWS = ['ai', 'gettingStarted'] as const
export type PinnableRailView = (typeof PINNABLE_RAIL_VIEWS)[number]
/** All views that can replace the explorer in its column. */
export type RailView = PinnableRailView | 'extension' | 'pipelines'
export type PinnedRailState = Pick<
  ExplorerState,
  'pinnedRailViews' | 'pinnedRailActive' | 'pinnedRailHidden' | 'pinnedRailSizes'
>

export function isPinnableRailView(value: unknown): value is PinnableRailView {
  return PINNABLE_RAIL_VIEWS.includes(value as PinnableRailView)
}

export function isRailView(value: unknown): value is RailView {
  return isPinnableRailView(value) || value === 'extension' || value === 'pipelines'
}

export function normalizePinnedRailState(raw: unknown): PinnedRailState {
  const source = isPlainRecord(raw) ? raw : {}
  const pinnedRailViews = filterKnownIds(source.pinnedRailViews, isPinnableRailView)
  const active = source.pinnedRailActive
  return {
    pinnedRailViews,
    pinnedRailActive: pinnedRailViews.find(view => view === active) ?? pinnedRailViews.at(-1) ?? null,
    pinnedRailHidden: source.pinnedRailHidden === true && pinnedRailViews.length > 0,
    pinnedRailSizes: mapRecord(source.pinnedRailSizes, (size, view) =>
      pinnedRailViews.includes(view) && typeof size === 'number' && Number.isFinite(size) && size > 0
        ? Math.round(size)
        : undefined,
    ),
  }
}

export function activatePinnedRailView(rail: PinnedRailState, view: PinnableRailView): void {
  rail.pinnedRailActive = view
  rail.pinnedRailHidden = false
}
export function addPinnedRailView(rail: PinnedRailState, view: PinnableRailView): void {
  activatePinnedRailView(rail, view)
  // The view is pinned after it became active. Otherwise, neither column would show it for a moment, and it would lose the focus.
  if (!rail.pinnedRailViews.includes(view)) rail.pinnedRailViews.push(view)
}
export function removePinnedRailView(rail: PinnedRailState, view: PinnableRailView): void {
  rail.pinnedRailViews = toggleListMember(rail.pinnedRailViews, view, false)
  if (rail.pinnedRailActive === view) rail.pinnedRailActive = rail.pinnedRailViews.at(-1) ?? null
  if (!rail.pinnedRailViews.length) rail.pinnedRailHidden = false
}
