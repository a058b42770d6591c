interface Edges {
  left: number
  right: number
  bottom: number
}

/** How round the lower corners are of something that lies in a rounded frame: only where it reaches into them. */
export function cornerRadii(
  inner: Edges,
  frame: Edges & { border: number; radius: number },
): { left: number; right: number } {
  const meets = (distance: number) => Math.abs(distance) <= 1
  const radius = meets(frame.bottom - frame.border - inner.bottom)
    ? Math.max(0, frame.radius - frame.border)
    : 0
  return {
    left: meets(frame.left + frame.border - inner.left) ? radius : 0,
    right: meets(frame.right - frame.border - inner.right) ? radius : 0,
  }
}
