/**
 * Lets all animations run in step, so that the window is repainted once for all of them. Call this on `animationstart`. Each step
 * of these animations takes a tenth of a second.
 */
export function animateInStep({ target }: AnimationEvent): void {
  for (const animation of (target as Element).getAnimations({ subtree: true })) animation.startTime = 0
}
