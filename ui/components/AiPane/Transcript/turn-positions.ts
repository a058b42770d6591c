/** How many of a transcript's turns come before a place. They stand one below the other, so a few are measured, not all. */
export function countTurnsBefore(turns: readonly Element[], isBefore: (place: DOMRect) => boolean): number {
  let [start, end] = [0, turns.length]
  while (start < end) {
    const middle = (start + end) >> 1
    if (isBefore(turns[middle]!.getBoundingClientRect())) start = middle + 1
    else end = middle
  }
  return start
}
