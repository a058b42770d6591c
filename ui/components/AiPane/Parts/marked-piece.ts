/** Colours for a selected mention or pill in a text, as browsers don't highlight these themselves. */
export const MARKED_PIECE = 'bg-[Highlight]! text-[HighlightText]!'
