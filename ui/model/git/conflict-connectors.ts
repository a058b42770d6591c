export type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** SVG paths of the band that joins one side's lines with their place in the merged text. */
export interface ConflictBand {
  fill: string
  edges: string
}

/** The box around a side's lines without its line numbers, relative to `root`; null when scrolled out of view. */
export function linesBox(first: Box, last: Box, gutter: Box, root: DOMRect): Box | null {
  const left = Math.max(first.left, gutter.right + 1) - root.left
  const [top, bottom] = [first.top - root.top, last.bottom - root.top]
  if (bottom < 0 || top > root.height) return null
  return { left, right: first.right - root.left, top, bottom }
}

/** The band from the left text to the right one. It bends where it crosses the right text's line numbers. */
export function conflictBand(left: Box, right: Box, gutter: Box, root: Pick<Box, 'left'>): ConflictBand {
  const from = gutter.left - root.left + 2
  const to = gutter.right - root.left - 2
  const bend = Math.min(48, Math.max(26, 0.74 * Math.abs(to - from)))
  const curve = (y1: number, y2: number) => `C${from + bend} ${y1} ${to - bend} ${y2} ${to} ${y2}`
  const back = (y1: number, y2: number) => `C${to - bend} ${y1} ${from + bend} ${y2} ${from} ${y2}`
  const top = `M${left.left} ${left.top}H${from}${curve(left.top, right.top)}H${right.right}`
  const bottom = `M${left.left} ${left.bottom}H${from}${curve(left.bottom, right.bottom)}H${right.right}`
  return {
    fill: `${top}V${right.bottom}H${to}${back(right.bottom, left.bottom)}H${left.left}Z`,
    edges: `${top}${bottom}`,
  }
}
