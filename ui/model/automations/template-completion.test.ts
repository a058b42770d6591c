import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import { expect, test } from 'vitest'
import { listTemplateCompletions, readTemplateContext } from './template-completion.ts'

const entry = (name: string, type: string, children: SystemVariableSchema[] = []): SystemVariableSchema => ({
  name,
  type,
  description: '',
  children,
})
const schema = [
  entry('run', 'object', [entry('id', 'string')]),
  entry('projects', 'list', [entry('name', 'string')]),
]
const variables = [
  { name: 'log', source: 'local' as const, detail: 'Read file' },
  { name: 'lint', source: 'local' as const, detail: 'Read shell output', parts: ['stdout', 'exitCode'] },
]
/** The cursor stands at the bar. */
function offer(text: string) {
  const cursor = text.indexOf('|')
  const whole = text.replace('|', '')
  const context = readTemplateContext(whole, cursor)
  const options = listTemplateCompletions(context, variables, schema)
  const written = ({ apply }: { apply: string }) => whole.slice(0, context.from) + apply + whole.slice(cursor)
  const typed = /\w*$/.exec(text.slice(0, text.indexOf('|')))![0]
  const first = options.find(({ label }) => label.startsWith(typed))!
  return { labels: options.map(({ label }) => label), first: written(first) }
}

test.each([
  ['a variable closes the template', 'cat {{ l|', 'cat {{ log }}'],
  ['a template that has its end keeps it', '{{ |  }}', '{{ log  }}'],
  ['outside, a whole template is written', 'cat lo|', 'cat {{ log }}'],
  ['after one template, another', '{{ log }} |', '{{ log }} {{ log }}'],
  ['members of what is known', '{{ run.|', '{{ run.id }}'],
  ['a call is closed first', '{{ size(l|', '{{ size(log'],
  ['what has parts is gone on into', 'cat {{ lint|', 'cat {{ lint'],
  ['parts of what a step gives', '{{ lint.|', '{{ lint.stdout }}'],
])('%s', (_, text, written) => expect(offer(text).first).toBe(written))

test('a list offers what can be done with lists, not the fields of its items', () => {
  const { labels } = offer('{{ projects.|')
  expect(labels).toContain('filter')
  expect(labels).toContain('size')
  expect(labels).not.toContain('name')
  expect(labels).not.toContain('startsWith')
})
