interface Edges {
  left: number
  right: number
  bottom: number
}

/** The radii of the lower corners of a view inside a rounded frame: 0 where it doesn't reach the frame's corner. */
export function computeViewportCornerRadii(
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
