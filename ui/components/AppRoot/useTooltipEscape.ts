import { watchKeys } from '@/commands/shortcuts/window-keys.ts'

/** Reka UI closes open tooltips when another one sends this event. */
const MAKE_ROOM = 'tooltip.open'

/**
 * Escape should close the dialog or menu below a tooltip, but Reka UI sends it to the topmost layer, which may be the tooltip.
 */
export function useTooltipEscape(): void {
  function makeRoom({ key }: KeyboardEvent): void {
    if (key !== 'Escape') return
    const tips = document.querySelectorAll<HTMLElement>('[data-dismissable-layer]:has(> [role="tooltip"])')
    if (!tips.length) return
    // A tooltip that is fading out would still receive the key.
    for (const tip of tips) tip.style.animation = 'none'
    document.dispatchEvent(new CustomEvent(MAKE_ROOM))
  }
  watchKeys(makeRoom)
}
