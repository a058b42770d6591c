/*
 * Places the menu above the caret, or below it if there is too little room, and keeps it within
 * the viewport.
 */
import type { ViewportBox } from '@/components/Common/visible-viewport.ts'

const [MARGIN, GAP] = [8, 6]

export function placeSuggestionMenu(
  caret: { top: number; bottom: number; left: number },
  menu: { width: number; height: number },
  viewport: ViewportBox,
): { top: number; left: number } {
  const above = caret.top - menu.height - GAP
  const wanted = above < viewport.top + MARGIN ? caret.bottom + GAP : above
  // The outer `max` wins if the menu is taller than the viewport, so its top stays visible.
  const top = Math.max(viewport.top + MARGIN, Math.min(wanted, viewport.bottom - menu.height - MARGIN))
  const right = viewport.left + viewport.width
  const left = Math.max(viewport.left + MARGIN, Math.min(caret.left, right - menu.width - MARGIN))
  return { top: Math.round(top), left: Math.round(left) }
}
