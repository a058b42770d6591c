/**
 * All that is animated moves as one, so that the window is drawn once for all of it. For `animationstart`; the steps take
 * a tenth of a second each.
 */
export function animateInStep({ target }: AnimationEvent): void {
  for (const animation of (target as Element).getAnimations({ subtree: true })) animation.startTime = 0
}
