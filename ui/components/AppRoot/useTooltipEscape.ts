import { watchKeys } from '@/commands/shortcuts/window-keys.ts'

/** The kit's own word by which each tooltip makes room for another one. */
const MAKE_ROOM = 'tooltip.open'

/** Escape is meant for the dialog or menu in which a tooltip stands, and the kit gives it to the uppermost of them. */
export function useTooltipEscape(): void {
  function makeRoom({ key }: KeyboardEvent): void {
    if (key !== 'Escape') return
    const tips = document.querySelectorAll<HTMLElement>('[data-dismissable-layer]:has(> [role="tooltip"])')
    if (!tips.length) return
    // One that fades away would still take the key.
    for (const tip of tips) tip.style.animation = 'none'
    document.dispatchEvent(new CustomEvent(MAKE_ROOM))
  }
  watchKeys(makeRoom)
}
