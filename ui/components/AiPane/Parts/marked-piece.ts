/** The browser's own mark stops at the edges of what isn't text. */
export const MARKED_PIECE = 'bg-[Highlight]! text-[HighlightText]!'
