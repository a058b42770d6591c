import { expect, it } from 'vitest'
import { evaluateExpression, renderTemplate, resolveTemplate } from './expressions.ts'

const threads = [
  { id: 'b', status: 'idle' },
  { id: 'a', status: 'idle' },
  { id: 'c', status: 'busy' },
]
const scope = { item: { name: 'a b', tags: ['x', 'y'] }, count: 3, results: [1, 2], text: 'Hi', threads }

it.each([
  ['item.name', 'a b'],
  ['item.tags.1', 'y'],
  ['item.tags[-1].upperAscii()', 'Y'],
  ['count * 2 + 1 > 6 && !false', true],
  ['missing?.deep ?? "none"', 'none'],
  ['count > 2 ? { big: [count] } : null', { big: [3] }],
  ['"a}}b" + count', 'a}}b3'],
  ['results.join("-")', '1-2'],
  ['threads.filter(t, t.status == "idle").map(t, t.id)', ['b', 'a']],
  ['threads.sortBy(t, t.id)[0].id + size(threads)', 'a3'],
  ['threads.exists(t, t.id in ["c"]) && !has(item.none)', true],
  ['timestamp("2026-01-01T01:00:00Z") - duration("1h30m") < "2026-01-01T00:00:00.000Z"', true],
])('%s', (source, value) => {
  expect(evaluateExpression(source, scope)).toEqual(value)
})

it.each(['item.constructor', 'item.__proto__', 'text.constructor', 'constructor', 'toString'])(
  "can't access anything outside of the data: %s",
  source => {
    expect(evaluateExpression(source, scope)).toBeUndefined()
  },
)
it.each(['text.constructor("return 1")()', 'fetch("x")', 'text.at(', 'a b', '"open', '('.repeat(100)])(
  'refuses %s',
  source => {
    expect(() => evaluateExpression(source, scope)).toThrow(/./)
  },
)

it('keeps the type of a value that stands alone, and inserts others as text', () => {
  expect(resolveTemplate(' {{ results }} ', scope)).toEqual([1, 2])
  expect(resolveTemplate('{{ count }} of {{ results }}', scope)).toBe('3 of [1,2]')
  expect(renderTemplate('{{ text }}, {{ "}}" }}!', scope)).toBe('Hi, }}!')
})

it.each([
  '"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa!".matches("^(a+)+$")',
  `${'many.map(a, '.repeat(6)}a${')'.repeat(6)}`,
])('stops %s, which would never end', source => {
  const many = Array.from({ length: 200 }, (_, n) => n)
  expect(() => evaluateExpression(source, { many })).toThrow('This expression takes too long.')
  expect(evaluateExpression('many.map(n, n * 2).size()', { many })).toBe(200)
})
