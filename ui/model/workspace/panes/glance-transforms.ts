const DEEPEST = 3

/** Transform of a card with `depth` cards in front of it: higher up and smaller. */
export function glanceCardTransform(depth: number): string | undefined {
  const level = Math.min(depth, DEEPEST)
  return level > 0 ? `translateY(${-10 * level}px) scale(${round(1 - 0.035 * level)})` : undefined
}
export function glanceRecedeTransform(level: number): string {
  return `scale(${round(1 - 0.015 * Math.min(level, DEEPEST))})`
}
export const GLANCE_OUT_TRANSFORM = 'translateY(20px) scale(1.07)'

const round = (value: number) => Math.round(value * 1000) / 1000
