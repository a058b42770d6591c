import { useEventListener } from '@vueuse/core'
import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import { watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { CARD_CLOSE_MS, CARD_OPEN_MS } from './tooltip-card.ts'

/** One card for everything in a list that matches: a card of its own in each row makes long lists slow. */
export function useDelegatedCard(
  root: () => HTMLElement | null,
  selector: string,
  isDisabled: () => boolean = () => false,
): {
  /** What the card tells of. */
  shown: ShallowRef<HTMLElement | null>
  /** The pointer has come into the card. */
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
    // The pointer may be on its way into the card.
    timer = setTimeout(
      () => (shown.value = element?.isConnected && !isDisabled() ? element : null),
      element ? CARD_OPEN_MS : CARD_CLOSE_MS,
    )
  }
  function hide(): void {
    clearTimeout(timer)
    shown.value = null
  }
  // What comes to stand under a resting pointer isn't asked about.
  useEventListener(root, 'pointermove', ({ movementX, movementY, pointerType, target }) => {
    if (pointerType === 'touch' || (!movementX && !movementY)) return
    const found = (target as Element).closest<HTMLElement>(selector)
    // The buttons of a row or tab have tooltips of their own.
    const button = (target as Element).closest('[data-explorer-tree-action], [role=tab] button')
    want(button && found?.contains(button) ? null : found)
  })
  useEventListener(root, 'pointerleave', () => want(null))
  useEventListener(root, 'scroll', hide, { capture: true, passive: true })
  // Who presses a row knows it, until the pointer has left it.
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
