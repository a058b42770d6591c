import { useEventListener } from '@vueuse/core'
import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import { watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { CARD_CLOSE_MS, CARD_OPEN_MS } from './tooltip-card.ts'

/** A single hover card for all elements in `root` that match the selector. A card in each row would make long lists slow. */
export function useDelegatedCard(
  root: () => HTMLElement | null,
  selector: string,
  isDisabled: () => boolean = () => false,
): {
  shown: ShallowRef<HTMLElement | null>
  /** Call this when the pointer enters the card, so that it stays open. */
  stay: () => void
  leave: () => void
} {
  const shown = shallowRef<HTMLElement | null>(null)
  let wanted: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function want(element: HTMLElement | null): void {
    if (element === wanted) return
    wanted = element
    clearTimeout(timer)
    // Close with a delay, as the pointer may be moving to the card.
    timer = setTimeout(
      () => (shown.value = element?.isConnected && !isDisabled() ? element : null),
      element ? CARD_OPEN_MS : CARD_CLOSE_MS,
    )
  }
  function hide(): void {
    clearTimeout(timer)
    shown.value = null
  }
  // Ignore events without movement: rows may have moved under a resting pointer.
  useEventListener(root, 'pointermove', ({ movementX, movementY, pointerType, target }) => {
    if (pointerType === 'touch' || (!movementX && !movementY)) return
    const found = (target as Element).closest<HTMLElement>(selector)
    // Show no card over a button inside a row or tab, as it has a tooltip of its own.
    const button = (target as Element).closest('[data-explorer-tree-action], [role=tab] button')
    want(button && found?.contains(button) ? null : found)
  })
  useEventListener(root, 'pointerleave', () => want(null))
  useEventListener(root, 'scroll', hide, { capture: true, passive: true })
  // Hide the card after a press. It appears again only after the pointer has left the row.
  for (const event of ['pointerdown', 'contextmenu', 'dragstart'] as const)
    useEventListener(root, event, hide)
  watchKeys(hide)
  onScopeDispose(() => clearTimeout(timer))

  return {
    shown,
    stay() {
      clearTimeout(timer)
      wanted = shown.value
    },
    leave: () => want(null),
  }
}
