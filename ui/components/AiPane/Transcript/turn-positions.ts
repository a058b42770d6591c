/** Counts the leading turns for which `isBefore` holds. A binary search, as measuring all turns of a long thread is slow. */
export function countTurnsBefore(turns: readonly Element[], isBefore: (place: DOMRect) => boolean): number {
  let [start, end] = [0, turns.length]
  while (start < end) {
    const middle = (start + end) >> 1
    if (isBefore(turns[middle]!.getBoundingClientRect())) start = middle + 1
    else end = middle
  }
  return start
}
