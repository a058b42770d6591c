import { expect, test } from 'vitest'
import { markdownToExcerpt, markdownToLine, renderSafeMarkdown } from './safe-markdown.ts'

const render = (text: string) => {
  const root = document.createElement('div')
  root.innerHTML = renderSafeMarkdown(text, 'escape')
  return root
}

test('HTML is shown as text, and no link can run a script', () => {
  const root = render(
    [
      '<img src=x onerror="steal()"><script>steal()</script>',
      '[one](javascript:steal()) [two](data:text/html,steal) ![three](javascript:steal())',
      '<a href="java&#115;cript:steal()">four</a>',
    ].join('\n\n'),
  )
  expect(root.querySelector('script, img, a')).toBeNull()
  expect(root.textContent).toContain('<script>steal()</script>')
})

test('an image becomes a link with its host, so that nothing is loaded before a click', () => {
  const root = render('![Chart](https://tracker.dev/?token=1) [![](https://badge.dev/a.svg)](https://ci.dev)')
  expect(root.querySelector('img')).toBeNull()
  expect([...root.querySelectorAll('a')].map(({ href, textContent }) => [textContent, href])).toEqual([
    ['Chart (tracker.dev)', 'https://tracker.dev/?token=1'],
    ['Picture (badge.dev)', 'https://ci.dev/'],
  ])
})

test('links open outside the application, and task lists are read-only', () => {
  const root = render('[notes](https://example.org/a) and [here](docs/a.md)\n\n- [x] done :tada:')
  const links = [...root.querySelectorAll('a')]
  expect(links.map(({ href }) => href)).toEqual(['https://example.org/a', 'https://github.com/docs/a.md'])
  expect(links.every(({ rel, target }) => rel.includes('noopener') && target === '_blank')).toBe(true)
  expect(root.querySelector('input')!.disabled).toBe(true)
  expect(root.querySelector('li')!.textContent).toContain('done 🎉')
})

test.each([
  String.raw`$\{a\,b\}$ and $x^2*y*z$, as \(a \le b\) says`,
  '$$\n\\begin{pmatrix} a & b \\\\ c & d \\end{pmatrix}\n$$',
  String.raw`\[ \int_0^1 x^2\,dx < 1 \]`,
])('the formula %j stays as it was written', text => {
  expect(render(text).textContent.trim()).toBe(text.replaceAll('\n', ''))
})

test('prices, variables and escaped brackets are no formulas', () => {
  const text = String.raw`It costs **$5** or *6$*, see $HOME/\$USER and \[my\_cart\] \(new\)`
  expect(render(text).textContent.trim()).toBe('It costs $5 or 6$, see $HOME/$USER and [my_cart] (new)')
})

test.each([
  ['lists', Array.from({ length: 400 }, (_, level) => `${'  '.repeat(level)}- x`).join('\n')],
  ['dashes', '- '.repeat(3000)],
  ['quotes', '> '.repeat(3000)],
  ['stars', `${'*a '.repeat(1500)}${' a*'.repeat(1500)}`],
])('text after deeply nested %s is still shown, within a reasonable time', (_, text) => {
  const startedAt = performance.now()
  expect(render(`${text}\n\nThe answer.`).textContent).toContain('The answer.')
  // Without limits, these texts take many seconds, or forever, or fail.
  expect(performance.now() - startedAt).toBeLessThan(5000)
})

test('markdownToLine separates words and removes markup', () => {
  const text =
    'Ran it **once**.\nThen:\n\n- see `cart.ts` and [the notes](notes.md)\n- mend __init__ and my_cart'
  expect(markdownToLine(text)).toBe('Ran it once. Then: see cart.ts and the notes mend init and my_cart')
})

test('markdownToExcerpt removes what a reader of the description does not see as text', () => {
  const text =
    'Short.\n\n## Why\n\n<details><summary>Long</summary>\n\nThe `<b>` tag<br>failed.\n\n</details>\n\n- [x] Tried <!-- how? -->'
  expect(markdownToExcerpt(text)).toBe('Short. Long The <b> tag failed. Tried')
  expect(markdownToExcerpt(text, 12)).toBe('Short. Long…')
})
