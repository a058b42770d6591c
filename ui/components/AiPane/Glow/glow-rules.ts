export type GlowCover = 'soft' | 'none'
export interface GlowParameters {
  /** A small field, a large surface, or the assistant's dock. */
  kind: 0 | 1 | 2
  /** How far the light reaches beyond what it surrounds, in pixels. */
  bleed: number
  /** A face looks out of the rain now and then. */
  face: boolean
}
const LARGE = ['pane', 'explorer', 'automation']

export function glowParameters(surface: string | undefined, cover: GlowCover = 'soft'): GlowParameters {
  const shown = surface ?? (cover === 'none' ? 'pane' : 'commit')
  return {
    kind: shown === 'dock' ? 2 : LARGE.includes(shown) ? 1 : 0,
    bleed: shown === 'dock' ? 6 : 8,
    face: shown === 'pane',
  }
}
/** In pictures a second, for all of them together. */
export function glowFrameRate(animating: number): number {
  if (animating <= 0) return 0
  return animating > 4 ? 30 : 60
}
