/*
 * Table tests for schedule checks, template parsing, variable names and walks over the automation
 * graph. Each case brings its own input and shares no state, so the order of tests does not
 * matter.
 */
import { expect, test } from 'vitest'
import { validateCronExpression } from './cron-syntax.ts'
import { expressionIdentifiers, isValidVariableName, templateSpans } from '../automation-templates.ts'
import { descendantsOf, forEachBodyNodes, groupEdgesBySource, reachableFrom } from './graph.ts'

test.each([
  ['0 9 * * *', 'none'],
  ['*/5 * * * *', 'none'],
  ['0 0 9 ? * mon-FRI', 'none'],
  ['0 0 9 1,15 JAN ? 2027', 'none'],
  ['@daily', 'none'],
  [' ', 'required'],
  ['0 9 * *', 'Use 5, 6, or 7'],
  ['@reboot', 'Use 5, 6, or 7'],
  ['5-1 * * * *', 'minutes ranges must ascend.'],
  ['0 9 L * *', 'Unsupported'],
  ['0 9 * * 1#2', 'Unsupported'],
  ['*/0 * * * *', 'Unsupported'],
  ['60 * * * *', 'Unsupported'],
  ['-1 * * * *', 'Unsupported'],
  ['? * * * *', 'Unsupported'],
  ['1,,2 * * * *', 'Unsupported'],
])('the schedule "%s" has the problem %s', (text, problem) => {
  // A valid schedule gives null, which toContain cannot search, so it becomes "none" first.
  expect(validateCronExpression(text) ?? 'none').toContain(problem)
})

test('templates end where their expression ends', () => {
  // The quoted braces and the nested object must not end the first expression. The last opening
  // has no end, so it yields no span.
  const text = `a {{ f("}}", { b: {} }) }} b {{x}} c {{ open`
  expect(templateSpans(text).map(({ source }) => source)).toEqual(['f("}}", { b: {} })', 'x'])
  for (const { source, from, to } of templateSpans(text)) expect(text.slice(from, to)).toBe(source)
})

// In "1e5" the "e" follows a digit and is no name; "b" follows a dot, even with spaces between.
test.each([
  ['item.name + count * 2', ['item', 'count']],
  ['1e5 + x', ['x']],
  [`"say \\"word\\"" + 'it' + a . b + a`, ['a']],
])('%s reads %j', (expression, names) => expect(expressionIdentifiers(expression)).toEqual(names))

test('names of variables and sessions', () => {
  // Outer spaces are trimmed before the check, while "env" is reserved.
  expect(['a1', ' _x ', 'env', '1a', 'a b', 7].map(isValidVariableName)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ])
})

test('walks through cycles end, and the body of a loop is found', () => {
  const edge = (source: string, target: string, sourceHandle: string | null = null) => ({
    source,
    target,
    sourceHandle,
  })
  const edges = [
    edge('a', 'b'),
    edge('b', 'a'),
    edge('b', 'loop'),
    edge('loop', 'x', 'each'),
    edge('x', 'loop'),
    edge('loop', 'y', 'done'),
  ]
  const bySource = groupEdgesBySource(edges)
  // "a" lies on a cycle yet is not its own descendant; reachableFrom does include its start.
  expect([...descendantsOf('a', bySource)].toSorted()).toEqual(['b', 'loop', 'x', 'y'])
  expect([...reachableFrom(['y'], bySource)]).toEqual(['y'])
  expect([...forEachBodyNodes({ nodes: [], edges }, 'loop')]).toContain('x')
})
