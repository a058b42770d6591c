/** The least and the usual width of the shelf, and what it has to leave to the workspace. */
const MIN_PX = 260
const USUAL_PX = 360
const WORKSPACE_PX = 480
/** The lines between the columns. */
const DIVIDERS_PX = 2

export interface PinnedRailRoom {
  /** 0 until it is measured. */
  shellPx: number
  railPx: number
  /** The explorer's share of what lies beside the rail, from 0 to 1. */
  explorerShare: number
  /** As the person left it. */
  storedPx: number | undefined
  narrowBehavior: 'squeeze' | 'autoHide'
}
export interface PinnedRailFit {
  widthPx: number
  maxPx: number
  /** Without room the shelf isn't there, and what is pinned to it shows in the explorer's column when asked for. */
  fits: boolean
}

/** Never more than half of the shell. */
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
