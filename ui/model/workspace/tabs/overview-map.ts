export interface Size {
  width: number
  height: number
}
export interface Point {
  x: number
  y: number
}
export interface Rectangle extends Size {
  left: number
  top: number
}
/** Headers and gaps have the same size at every scale. */
export interface OverviewMetrics {
  tileWidth: number
  /** Height divided by width, without the header. */
  tileAspect: number
  headerHeight: number
  gap: number
}
export interface OverviewShape {
  /** `cellX` can be a fraction, because a short row is centred. */
  tiles: { tabId: string; row: number; cellX: number }[]
  columns: number
  rows: number
}
/** Screen position of the grid's corner, and the scale of its tiles. */
export interface OverviewCamera extends Point {
  scale: number
}
export interface Range {
  min: number
  max: number
}

const SMALLEST_FIT = 0.01
const PAN_MARGIN = 48

export const clamp = (value: number, { min, max }: Range): number => Math.min(Math.max(value, min), max)

export function fitScale(
  { columns, rows }: Pick<OverviewShape, 'columns' | 'rows'>,
  { tileWidth, tileAspect, headerHeight, gap }: OverviewMetrics,
  { width, height }: Size,
  padding: number,
): number {
  const [across, down] = [Math.max(1, columns), Math.max(1, rows)]
  const byWidth = (width - 2 * padding - (across - 1) * gap) / (across * tileWidth)
  const byHeight =
    (height - 2 * padding - down * headerHeight - (down - 1) * gap) / (down * tileWidth * tileAspect)
  return Math.max(SMALLEST_FIT, Math.min(byWidth, byHeight))
}

/** Arranges the tabs so that the tiles are as large as possible. */
export function fitOverviewTiles(
  tabIds: readonly string[],
  { metrics, viewport, padding }: { metrics: OverviewMetrics; viewport: Size; padding: number },
): OverviewShape {
  const count = tabIds.length
  if (!count) return { tiles: [], columns: 0, rows: 0 }
  let best = { columns: count, rows: 1, scale: 0 }
  for (let rows = 1; rows <= count; rows++) {
    const columns = Math.ceil(count / rows)
    // With this many columns, fewer rows would suffice.
    if (Math.ceil(count / columns) !== rows) continue
    const scale = fitScale({ columns, rows }, metrics, viewport, padding)
    if (scale > best.scale) best = { columns, rows, scale }
  }
  const { columns, rows } = best
  const tiles: OverviewShape['tiles'] = []
  for (let row = 0; row < rows; row++) {
    const length = Math.floor(count / rows) + (row < count % rows ? 1 : 0)
    for (let index = 0; index < length; index++)
      tiles.push({ tabId: tabIds[tiles.length]!, row, cellX: index + (columns - length) / 2 })
  }
  return { tiles, columns, rows }
}

function cellSize({ tileWidth, tileAspect, headerHeight, gap }: OverviewMetrics, scale: number): Size {
  const width = tileWidth * scale
  return { width: width + gap, height: width * tileAspect + headerHeight + gap }
}
export function contentSize(
  { columns, rows }: Pick<OverviewShape, 'columns' | 'rows'>,
  metrics: OverviewMetrics,
  scale: number,
): Size {
  const cell = cellSize(metrics, scale)
  return { width: columns * cell.width - metrics.gap, height: rows * cell.height - metrics.gap }
}
export function tileRectangle(
  { row, cellX }: OverviewShape['tiles'][number],
  metrics: OverviewMetrics,
  { x, y, scale }: OverviewCamera,
): Rectangle {
  const cell = cellSize(metrics, scale)
  return {
    left: x + cellX * cell.width,
    top: y + row * cell.height,
    width: cell.width - metrics.gap,
    height: cell.height - metrics.gap,
  }
}
/** Converts a screen position to cells of the grid. */
export function gridPointAt(metrics: OverviewMetrics, camera: OverviewCamera, at: Point): Point {
  const cell = cellSize(metrics, camera.scale)
  return { x: (at.x - camera.x) / cell.width, y: (at.y - camera.y) / cell.height }
}
/** The camera that shows the grid point `grid` at the screen position `at`. */
export function cameraAt(metrics: OverviewMetrics, grid: Point, at: Point, scale: number): OverviewCamera {
  const cell = cellSize(metrics, scale)
  return { x: at.x - grid.x * cell.width, y: at.y - grid.y * cell.height, scale }
}
/** How far the grid can be moved: until its far edge is slightly past the middle of the screen. */
export function panBounds(
  shape: OverviewShape,
  metrics: OverviewMetrics,
  viewport: Size,
  scale: number,
): { x: Range; y: Range } {
  const content = contentSize(shape, metrics, scale)
  const range = (length: number, extent: number) => ({
    min: length / 2 - extent - PAN_MARGIN,
    max: length / 2 + PAN_MARGIN,
  })
  return { x: range(viewport.width, content.width), y: range(viewport.height, content.height) }
}
/** The CSS transform that maps `from` onto `onto`, for an element whose top left corner is at `origin`. */
export function mappingTransform(
  from: Rectangle | null,
  onto: Rectangle | null,
  origin: Pick<Rectangle, 'left' | 'top'>,
): string | null {
  if (!from || !onto || from.width <= 0) return null
  const ratio = onto.width / from.width
  const x = onto.left - origin.left - (from.left - origin.left) * ratio
  const y = onto.top - origin.top - (from.top - origin.top) * ratio
  return `translate(${x}px, ${y}px) scale(${ratio})`
}
