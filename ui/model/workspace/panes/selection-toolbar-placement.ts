const GAP = 8
interface Size {
  width: number
  height: number
}
const clamp = (value: number, max: number) => Math.max(GAP, Math.min(value, Math.max(GAP, max)))

/** Places the toolbar below the selection, or above it if there is no room. */
export function placeSelectionToolbar(
  anchor: { left: number; top: number; bottom: number },
  viewport: Size,
  toolbar: Size,
): { left: number; top: number; flipUp: boolean } {
  const below = anchor.bottom + GAP
  const above = anchor.top - GAP - toolbar.height
  const flipUp = below + toolbar.height + GAP > viewport.height && above >= GAP
  return {
    left: clamp(anchor.left, viewport.width - GAP - toolbar.width),
    top: clamp(flipUp ? above : below, viewport.height - GAP - toolbar.height),
    flipUp,
  }
}
