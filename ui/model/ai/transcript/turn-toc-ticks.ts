// Marks of the turn list beside a long thread: as many as fit, wider near the pointer.
export const TICK_PITCH = 10
const [BASE_WIDTH, ACTIVE_WIDTH] = [8, 13]
const [GAIN, RADIUS] = [10, 3.5]
const FADED = 4

/** The latest entries that fit; all of them until the height is measured. */
export function shownTicks<T>(entries: readonly T[], height: number): readonly T[] {
  return height > 0 ? entries.slice(-Math.max(1, Math.floor(height / TICK_PITCH))) : entries
}
export function tocMarkOpacity(index: number, isCut: boolean): number {
  return isCut && index < FADED ? (index + 1) / (FADED + 1) : 1
}
/** `pointer` is the pointer's distance from the top, in ticks. */
export function tickWidth(index: number, isActive: boolean, pointer: number | null): number {
  const nearness = pointer === null ? 0 : Math.max(0, 1 - Math.abs(index + 0.5 - pointer) / RADIUS)
  return Math.round((isActive ? ACTIVE_WIDTH : BASE_WIDTH) + GAIN * nearness ** 2)
}
