/**
 * Synchronises animations, so that the window is repainted once for all of them. Call on `animationstart`. Each step of an
 * animation takes a tenth of a second.
 */
export function animateInStep({ target }: AnimationEvent): void {
  for (const animation of (target as Element).getAnimations({ subtree: true })) animation.startTime = 0
}
