// Cards that show more about something while the pointer rests on it.

export type CardSide = 'top' | 'right' | 'bottom' | 'left'

export function tooltipCardSide(side: CardSide = 'right'): {
  side: CardSide
  align: 'start'
  collisionPadding: number
} {
  return { side, align: 'start', collisionPadding: 8 }
}
/** The kit's tooltip is one line high. */
export const tooltipCardUi = {
  content:
    'block h-auto max-w-[calc(100vw-16px)] rounded-lg bg-float p-0 text-xs text-default shadow-lg ring-default',
}
/** How long the pointer rests before a card opens, and how long it may leave. */
export const CARD_OPEN_MS = 450
export const CARD_CLOSE_MS = 300
