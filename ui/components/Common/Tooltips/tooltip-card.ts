// Common properties of hover cards, which show details when the pointer rests on an element.

export type CardSide = 'top' | 'right' | 'bottom' | 'left'

export function tooltipCardSide(side: CardSide = 'right'): {
  side: CardSide
  align: 'start'
  collisionPadding: number
} {
  return { side, align: 'start', collisionPadding: 8 }
}
export const tooltipCardUi = {
  content:
    'block h-auto max-w-[calc(100vw-16px)] rounded-lg bg-float p-0 text-xs text-default shadow-lg ring-default',
}
/** Delay before a card opens, and before it closes after the pointer has left. */
export const CARD_OPEN_MS = 450
export const CARD_CLOSE_MS = 300
