/** Minimum and default width of the pinned column, and the minimum width of the workspace beside it. */
const MIN_PX = 260
const USUAL_PX = 360
const WORKSPACE_PX = 480
const DIVIDERS_PX = 2

export interface PinnedRailRoom {
  /** 0 until the window is measured. */
  shellPx: number
  railPx: number
  /** The explorer's share of the width beside the rail, from 0 to 1. */
  explorerShare: number
  storedPx: number | undefined
  narrowBehavior: 'squeeze' | 'autoHide'
}
export interface PinnedRailFit {
  widthPx: number
  maxPx: number
  /** If false, the pinned column is hidden, and its views open in the explorer's column instead. */
  fits: boolean
}

/** Limits the width of the pinned column to half of the window. */
function clampPinnedRailSize(size: number | undefined, shellPx: number): number {
  const half = shellPx > 0 ? shellPx * 0.5 : Infinity
  return Math.min(Math.max(size ?? USUAL_PX, MIN_PX), Math.max(MIN_PX, half))
}
const workspaceWidthBesideExplorer = (widthPx: number, explorerShare: number): number =>
  widthPx - Math.round(widthPx * explorerShare)

export function fitPinnedRail({
  shellPx,
  railPx,
  explorerShare,
  storedPx,
  narrowBehavior,
}: PinnedRailRoom): PinnedRailFit {
  const besideRail = Math.max(0, shellPx - railPx)
  const besideExplorer = shellPx > 0 ? workspaceWidthBesideExplorer(besideRail, explorerShare) : Infinity
  const room = Math.floor(besideExplorer - DIVIDERS_PX)
  const half = shellPx > 0 ? shellPx * 0.5 : Infinity
  const widthPx = Math.min(clampPinnedRailSize(storedPx, shellPx), Math.max(MIN_PX, room))
  const pinnedRailFits = besideExplorer - widthPx >= WORKSPACE_PX
  return {
    widthPx,
    maxPx: Math.max(MIN_PX, Math.min(half, room)),
    fits: narrowBehavior === 'squeeze' ? room >= MIN_PX : pinnedRailFits,
  }
}
