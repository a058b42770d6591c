/*
 * Keeps the CSS highlights in step with the matches and the rendered lines of a diff. After each
 * change, `mark` removes the ranges it added before, groups the matches by line, finds the
 * rendered lines through their data attributes and adds new ranges. Other diffs use the same
 * highlights, so `marked` records which ranges belong to this one, and `clear` deletes just those.
 */
import { onScopeDispose, type Ref, watch } from 'vue'
import type { DiffMatch } from '@/model/git/diff/diff-search.ts'

const NAMES = ['diff-match', 'diff-match-active'] as const
/** Returns the highlight with this name. Names apply to the whole document, so all diffs share their highlights. */
function highlightOf(name: string): Highlight {
  const highlight = CSS.highlights.get(name) ?? new Highlight()
  CSS.highlights.set(name, highlight)
  return highlight
}

/** Range of a match in a line, whose highlighted text consists of several nodes. */
function findRange(code: Element, { end, start }: DiffMatch): Range {
  const range = document.createRange()
  const texts = document.createTreeWalker(code, NodeFilter.SHOW_TEXT)
  // Offset of the current text node within the line. With nodes of 4 and 6 characters and a match
  // from 3 to 7, the range starts in the first node at 3 and ends in the second at 7 − 4 = 3.
  let at = 0
  for (let text = texts.nextNode() as Text | null; text && at < end; text = texts.nextNode() as Text | null) {
    if (start >= at && start < at + text.length) range.setStart(text, start - at)
    if (end <= at + text.length) range.setEnd(text, end - at)
    at += text.length
  }
  return range
}
/**
 * The line is a number in a match but a string in a dataset. The template makes both keys equal.
 */
const keyOf = (fileKey = '', side = '', line: number | string = '') => `${fileKey}\n${side}\n${line}`

/** Marks search matches in the rendered lines with CSS highlights, so that the lines aren't rendered again. */
export function useDiffSearchMarks(options: {
  list: Readonly<Ref<HTMLElement | null>>
  matches: () => readonly DiffMatch[]
  active: () => DiffMatch | undefined
  drawn: () => unknown[]
}): void {
  let marked: [Highlight, Range][] = []
  function clear(): void {
    for (const [highlight, range] of marked) highlight.delete(range)
    marked = []
  }
  function mark(): void {
    clear()
    const byLine = new Map<string, DiffMatch[]>()
    for (const match of options.matches()) {
      const key = keyOf(match.fileKey, match.side, match.line)
      byLine.set(key, [...(byLine.get(key) ?? []), match])
    }
    if (!byLine.size) return
    const [plain, strong] = NAMES.map(highlightOf) as [Highlight, Highlight]
    for (const line of options.list.value?.querySelectorAll<HTMLElement>('[data-context-line]') ?? []) {
      const { contextLine, contextLineSide } = line.dataset
      const { contextFileKey } = line.closest<HTMLElement>('[data-context-file-key]')?.dataset ?? {}
      const code = line.querySelector('[data-diff-code]')
      for (const match of (code && byLine.get(keyOf(contextFileKey, contextLineSide, contextLine))) || []) {
        // Compared by identity, so `active` must return an object from the `matches` array, not an
        // equal copy.
        const highlight = match === options.active() ? strong : plain
        const range = findRange(code!, match)
        highlight.add(range)
        marked.push([highlight, range])
      }
    }
  }
  // With `post`, the new rows are already in the page when `mark` looks for them.
  watch(() => [options.matches(), options.active(), ...options.drawn()], mark, { flush: 'post' })
  onScopeDispose(clear)
}
