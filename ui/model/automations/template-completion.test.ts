/*
 * Tests completion from the text at the cursor to the text after an option is accepted. The helper
 * runs both functions in turn, as an editor would, against one small set of variables and system
 * entries.
 */
import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import { expect, test } from 'vitest'
import { listTemplateCompletions, readTemplateContext } from './template-completion.ts'

const entry = (name: string, type: string, children: SystemVariableSchema[] = []): SystemVariableSchema => ({
  name,
  type,
  description: '',
  children,
})
/**
 * One object and one list, because a dot offers fields after the first and functions after the
 * second.
 */
const schema = [
  entry('run', 'object', [entry('id', 'string')]),
  entry('projects', 'list', [entry('name', 'string')]),
]
/**
 * Only `lint` has parts, which decides whether the closing braces are added at once.
 */
const variables = [
  { name: 'log', source: 'local' as const, detail: 'Read file' },
  { name: 'lint', source: 'local' as const, detail: 'Read shell output', parts: ['stdout', 'exitCode'] },
]
/** Completes the text at the cursor, which is marked by "|". */
function offer(text: string) {
  const cursor = text.indexOf('|')
  const whole = text.replace('|', '')
  const context = readTemplateContext(whole, cursor)
  const options = listTemplateCompletions(context, variables, schema)
  // Replaces what was typed since `from` and keeps the text after the cursor.
  const written = ({ apply }: { apply: string }) => whole.slice(0, context.from) + apply + whole.slice(cursor)
  // The word before the cursor selects the option. For `{{ l|` both variables fit, and `log` is
  // taken because it comes first.
  const typed = /\w*$/.exec(text.slice(0, text.indexOf('|')))![0]
  const first = options.find(({ label }) => label.startsWith(typed))!
  return { labels: options.map(({ label }) => label), first: written(first) }
}

test.each([
  ['a variable adds the closing braces', 'cat {{ l|', 'cat {{ log }}'],
  ['existing closing braces are kept', '{{ |  }}', '{{ log  }}'],
  ['outside a template, the braces are added', 'cat lo|', 'cat {{ log }}'],
  ['a second template can follow', '{{ log }} |', '{{ log }} {{ log }}'],
  ['members of a known variable', '{{ run.|', '{{ run.id }}'],
  ['an open call gets no closing braces', '{{ size(l|', '{{ size(log'],
  ['a variable with parts gets no closing braces', 'cat {{ lint|', 'cat {{ lint'],
  ["parts of a step's output", '{{ lint.|', '{{ lint.stdout }}'],
])('%s', (_, text, written) => expect(offer(text).first).toBe(written))

// `name` belongs to a single project, so it can't be read from the list itself.
test('a list offers the functions of lists, not the fields of its items', () => {
  const { labels } = offer('{{ projects.|')
  expect(labels).toContain('filter')
  expect(labels).toContain('size')
  expect(labels).not.toContain('name')
  expect(labels).not.toContain('startsWith')
})
