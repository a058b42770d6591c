import type { GitGraphConnector } from '@shared/contract/git.ts'

export const LANE_WIDTH = 16
export const GRAPH_ROW_HEIGHT = 36
export const DOT_Y = 11

export const laneX = (lane: number): number => lane * LANE_WIDTH + LANE_WIDTH / 2
const anchorY = (anchor: string) => (anchor === 'top' ? 0 : anchor === 'bottom' ? GRAPH_ROW_HEIGHT : DOT_Y)

/** The connector's curve is vertical at both ends, so that it continues the lines of the rows above and below. */
export function connectorPath({
  fromLane,
  toLane,
  from,
  to,
}: Omit<GitGraphConnector, 'key' | 'color'>): string {
  const [x1, x2, y1, y2] = [laneX(fromLane), laneX(toLane), anchorY(from), anchorY(to)]
  const middle = (y1 + y2) / 2
  return x1 === x2 ? `M${x1} ${y1}L${x2} ${y2}` : `M${x1} ${y1}C${x1} ${middle} ${x2} ${middle} ${x2} ${y2}`
}
