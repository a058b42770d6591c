/*
 * Checks that parseFrontMatter copes with YAML as people type it, and that it refuses heads whose
 * meaning is unclear. A table of heads goes through one shared check of fields and body, and a
 * second test covers the errors. The mending of lines is seen only through its results.
 */
import { expect, test } from 'vitest'
import { parseFrontMatter } from './front-matter.ts'

// Each row holds a label, the head and the expected fields. "description: Use when: asked" isn't
// valid YAML, so that row passes only because the reader puts quotation marks around "Use when:
// asked" and parses again.
test.each<[string, string, unknown]>([
  ['words', 'name: Code reviewer', { name: 'Code reviewer' }],
  ['a colon within words', 'description: Use when: asked', { description: 'Use when: asked' }],
  [
    'a colon in the second line',
    'description: Use when\n  the user: asks\na: 1',
    { description: 'Use when the user: asks', a: 1 },
  ],
  ['brackets before words', 'description: [WIP] reviewer', { description: '[WIP] reviewer' }],
  ['quotes around one word', 'description: "Quick" reviewer', { description: '"Quick" reviewer' }],
  ['signs with a meaning', 'a: @team\nb: *fast*\nc: `x`', { a: '@team', b: '*fast*', c: '`x`' }],
  ['both kinds of quotes', `a: "one: two"\nb: 'it''s'`, { a: 'one: two', b: "it's" }],
  ['a comment', 'effort: high # not max\n# model: big', { effort: 'high' }],
  ['lines that are kept', 'a: |\n  one\n  two: 2\nb: x', { a: 'one\ntwo: 2\n', b: 'x' }],
  ['lines that are joined', 'a: >-\n  one\n  two: 2', { a: 'one two: 2' }],
  ['words that go on', 'a: one\n  two', { a: 'one two' }],
  ['a list that is not indented', 'skills:\n- docs\n- style', { skills: ['docs', 'style'] }],
  ['a list in one line', "skills: [docs, 'a, b']", { skills: ['docs', 'a, b'] }],
  [
    'rules, then a list',
    'tools:\n  edit: deny\n  executeAllow:\n    - npm test\n  web: off',
    { tools: { edit: 'deny', executeAllow: ['npm test'], web: 'off' } },
  ],
  [
    'the key for all others',
    'tools:\n  mcp:\n    *: off\n    docs: allow',
    { tools: { mcp: { '*': 'off', docs: 'allow' } } },
  ],
  ['what is written as JSON', 'tools: {"edit":"off","app":{}}', { tools: { edit: 'off', app: {} } }],
  ['lines of Windows', 'name: A\r\nskills:\r\n  - docs', { name: 'A', skills: ['docs'] }],
  ['nothing', '# to do', {}],
])('front matter written by hand: %s', (_, head, fields) => {
  // The empty line below the closing marker doesn't count as part of the body.
  const found = parseFrontMatter(`---\n${head}\n---\n\nBe short.\n`)
  expect(found).toEqual({ fields, body: 'Be short.\n' })
})

test('ambiguous front matter is refused', () => {
  // Quotation marks can't mend a repeated key. The second "tools" becomes a quoted text, is
  // refused again, and then the parser's own message is thrown.
  expect(() => parseFrontMatter('---\ntools:\n  edit: off\ntools:\n  edit: allow\n---\n')).toThrow('unique')
  // A list is valid YAML but has no keys, so this fails only after parsing.
  expect(() => parseFrontMatter('---\n- name\n---\n')).toThrow('no fields')
})
