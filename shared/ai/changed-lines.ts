/** Positions between which two texts differ. The lines before and after are the same in both. */
export interface ChangedLines {
  start: number
  oldEnd: number
  newEnd: number
}

/** Compares both texts without splitting them into lines, so that files of many megabytes cost little. */
export function findChangedLines(oldText: string, newText: string): ChangedLines {
  const most = Math.min(oldText.length, newText.length)
  let start = 0
  while (start < most && oldText.charCodeAt(start) === newText.charCodeAt(start)) start++
  start = start ? oldText.lastIndexOf('\n', start - 1) + 1 : 0
  let [oldEnd, newEnd] = [oldText.length, newText.length]
  while (
    oldEnd > start &&
    newEnd > start &&
    oldText.charCodeAt(oldEnd - 1) === newText.charCodeAt(newEnd - 1)
  ) {
    oldEnd--
    newEnd--
  }
  // Moves the end to the start of a line in both texts.
  const isBorder = (text: string, at: number) => at === start || text.charCodeAt(at - 1) === 10
  if (!isBorder(oldText, oldEnd) || !isBorder(newText, newEnd)) {
    const left = oldText.indexOf('\n', oldEnd)
    const common = left < 0 ? oldText.length - oldEnd : left + 1 - oldEnd
    oldEnd += common
    newEnd += common
  }
  return { start, oldEnd, newEnd }
}
