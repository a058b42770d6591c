/*
 * Checks how selections in the page become locators and copied text. `beforeEach` builds a page
 * with three diff lines, two turns, a diff inside the second turn and a footer, and some tests
 * replace it with their own lines. `select` makes the ranges from CSS selectors.
 */
import { beforeEach, expect, test } from 'vitest'
import {
  diffSelectionText,
  gitDiffSelectionContext,
  transcriptSelectionLocator,
} from './selection-locators.ts'

const line = (number: number, side: string, text: string) =>
  `<div data-context-line="${number}" data-context-line-side="${side}" data-context-path="a.ts"><code>${text}</code></div>`
beforeEach(() => {
  document.body.innerHTML = `<main>
    ${line(4, 'old', 'before')}${line(5, 'old', 'gone')}<hr />${line(7, 'new', 'came')}
    <section data-turn-id="1" data-context-role="user"><p>ask</p></section>
    <section data-turn-id="2" data-context-role="assistant"><p>answer</p>
      <div data-context-path="b.ts"><div data-context-line="3" data-context-line-side="new"><b>made</b></div></div>
    </section>
    <footer>end</footer>
  </main>`
})
/**
 * The range ends after the first character of the last text, so that element counts as touched
 * though it isn't selected completely.
 */
function select(from: string, to: string): Range {
  const textOf = (selector: string) => document.querySelector(selector)!.firstChild!
  const range = document.createRange()
  range.setStart(textOf(from), 0)
  range.setEnd(textOf(to), 1)
  return range
}
const code = (number: number) => `[data-context-line="${number}"] code`

test('a selection within one side of a diff keeps that side, across both it is mixed', () => {
  expect(gitDiffSelectionContext(select(code(4), code(5)))).toMatchObject({
    path: 'a.ts',
    side: 'old',
    startLine: 4,
    endLine: 5,
  })
  expect(gitDiffSelectionContext(select(code(5), code(7)))).toMatchObject({
    side: 'mixed',
    startLine: 5,
    endLine: 7,
  })
  // No element follows the footer, so no path is found from the start of the range, and without a
  // path there is no locator.
  expect(gitDiffSelectionContext(select('footer', 'footer'), {}, document.querySelector('footer'))).toBeNull()
})

test('in a split diff, a selection within one column contains only lines of that column', () => {
  const cell = (number: number, side: string) =>
    line(number, side, `${side} ${number}`).replace('<div', `<div data-diff-column="${side}"`)
  // The cells alternate as 1, 21, 2, 22, 3, 23, so the range from 21 to 23 also touches 2 and 3 of
  // the old column, which have to be left out.
  document.body.innerHTML = [1, 2, 3].map(n => cell(n, 'old') + cell(n + 20, 'new')).join('')
  expect(gitDiffSelectionContext(select(code(21), code(23)))).toMatchObject({
    side: 'new',
    startLine: 21,
    endLine: 23,
  })
  expect(gitDiffSelectionContext(select(code(1), code(22)))).toMatchObject({ side: 'mixed' })
})

test('a selection across two files contains only lines of the first file', () => {
  document.body.innerHTML =
    line(41, 'new', 'last') + line(42, 'new', 'end') + line(1, 'new', 'first').replace('a.ts', 'b.ts')
  expect(gitDiffSelectionContext(select(code(41), code(1)))).toMatchObject({
    path: 'a.ts',
    startLine: 41,
    endLine: 42,
  })
})

test('a selection in a diff is copied as a patch, but a part of one line without a sign', () => {
  // The sign also stands in the row's own text, outside of `data-diff-code`. The expected patches
  // contain it once, because the text is read from the code element.
  const signed = (number: number, sign: string, text: string, path = 'a.ts') =>
    `<div data-context-line="${number}" data-context-path="${path}" data-context-sign="${sign}"><i>${sign}</i><code data-diff-code>${text}</code></div>`
  document.body.innerHTML = [
    signed(1, ' ', 'price'),
    signed(2, '-', '  old'),
    signed(3, '+', '&nbsp;'),
    signed(4, '+', 'end'),
    signed(9, '+', 'next', 'b.ts'),
  ].join('')
  const textOf = (from: number, to: number, end: number) => {
    const range = select(code(from), code(to))
    range.setEnd(range.endContainer, end)
    return diffSelectionText(range, 'selected')
  }
  // The no-break space that fills an empty line is removed, which leaves only its sign.
  expect(textOf(1, 3, 1)).toBe(' price\n-  old\n+')
  expect(textOf(4, 9, 4)).toBe('+end\n\nb.ts:\n+next')
  // A triple click selects up to the beginning of the next line.
  expect(diffSelectionText(select(code(2), code(2)), '  old\n')).toBe('-  old')
  expect(textOf(2, 3, 0)).toBe('selected')
  expect(textOf(1, 1, 3)).toBe('selected')
})

test('a selection that ends after the last turn counts as ending in that turn', () => {
  const info = { sessionKey: 'ai:t' }
  expect(
    transcriptSelectionLocator(select('[data-turn-id="1"] p', '[data-turn-id="1"] p'), info),
  ).toMatchObject({
    startTurnId: '1',
    endTurnId: '1',
    role: 'user',
  })
  // The footer belongs to no turn, so the end is looked for in the elements before it and found in
  // turn 2. The roles at the two ends differ, which gives `mixed`.
  expect(transcriptSelectionLocator(select('[data-turn-id="1"] p', 'footer'), info)).toMatchObject({
    startTurnId: '1',
    endTurnId: '2',
    role: 'mixed',
  })
  // A selection inside a diff is located by its file, not by its turn.
  expect(transcriptSelectionLocator(select('b', 'b'), info)).toMatchObject({ path: 'b.ts', startLine: 3 })
})
