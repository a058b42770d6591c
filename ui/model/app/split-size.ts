/** Measures and limits of a split, in percent or pixels depending on `unit`. */
export interface SplitMetrics {
  unit: '%' | 'px'
  /** Total length in pixels; 0 until measured. */
  axis: number
  /** Thickness of the divider in pixels. */
  divider: number
  min: number
  max?: number
  snapPoints: readonly number[]
}

export function clampSplitSizeToLimits(size: number, min: number, max?: number): number {
  const low = Math.max(0, min)
  return Math.min(max === undefined ? Infinity : Math.max(low, max), Math.max(low, size))
}
export function clampSplitSize(size: number, { unit, axis, divider, min, max }: SplitMetrics): number {
  const most = unit === '%' ? 100 : axis > 0 ? Math.max(0, axis - divider) : Infinity
  return Math.min(most, clampSplitSizeToLimits(size, min, max))
}
export function splitSizeToPx(size: number, { unit, axis }: Pick<SplitMetrics, 'unit' | 'axis'>): number {
  return unit === 'px' ? size : (axis * size) / 100
}
export function pxToSplitSize(px: number, { unit, axis }: Pick<SplitMetrics, 'unit' | 'axis'>): number {
  return unit === 'px' ? px : axis > 0 ? (px / axis) * 100 : 0
}

/** The size after a drag, moved to a snap point within `threshold` pixels. */
export function snapSplitSize(size: number, threshold: number, metrics: SplitMetrics): number {
  const clamped = clampSplitSize(size, metrics)
  const distance = (point: number) =>
    Math.abs(splitSizeToPx(point, metrics) - splitSizeToPx(clamped, metrics))
  const near = metrics.snapPoints.filter(point => distance(point) <= threshold)
  const snapped = near.toSorted((a, b) => distance(a) - distance(b))[0] ?? clamped
  return clampSplitSize(snapped, metrics)
}

/** The size after a key press on the divider; null if the key does nothing. */
export function resolveSplitPanelKey(
  key: string,
  shift: boolean,
  size: number,
  metrics: SplitMetrics,
  { vertical, primaryEnd }: { vertical: boolean; primaryEnd: boolean },
): number | null {
  const current = clampSplitSize(size, metrics)
  const next = ((): number | null => {
    if (key === 'Home') return metrics.min
    if (key === 'End') return metrics.max ?? null
    const [back, forth] = vertical ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
    if (key !== back && key !== forth) return null
    const grows = (key === forth) !== primaryEnd
    const step = (shift ? 20 : 5) * (metrics.unit === '%' ? 1 : metrics.axis / 100)
    const target = current + (grows ? step : -step)
    const between = metrics.snapPoints.filter(point => (point - current) * (point - target) < 0)
    return between.toSorted((a, b) => Math.abs(a - current) - Math.abs(b - current))[0] ?? target
  })()
  if (next === null) return null
  const clamped = clampSplitSize(next, metrics)
  return clamped === current ? null : clamped
}
