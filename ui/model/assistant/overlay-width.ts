/** Width of the assistant's overlay in whole pixels; below the least it can't be used. */
export function clampAiOverlayWidth(width: number): number {
  return Math.max(360, Math.round(width))
}
