/** Selection colours for chips in a text, which browsers don't highlight. */
export const MARKED_PIECE = 'bg-[Highlight]! text-[HighlightText]!'
