import { createAutomationNode, newAutomation } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { expect, it } from 'vitest'
import { validateAutomationGraph } from './validate-graph.ts'

type Step = [id: string, type: AutomationNodeType, data?: Record<string, unknown>]
const set = (id: string, name: string, value = ''): Step => [id, 'setVariableAction', { name, value }]
const start: Step = ['start', 'manualTrigger']

it.each<[string, Step[], string, string[]]>([
  ['nothing', [], '', []],
  ['a trigger alone', [start], '', []],
  [
    'no trigger',
    [['a', 'runShellCommandAction', { command: 'ls' }]],
    '',
    ['noTriggers', 'a unreachableNode'],
  ],
  ['a missing script', [start, ['a', 'runScriptAction']], 'start>a', ['a missingRequiredField scriptId']],
  [
    'a script that is gone',
    [start, ['a', 'stopScriptAction', { scriptId: 'x' }]],
    'start>a',
    ['a unknownScriptRef scriptId'],
  ],
  [
    'a variable of an earlier step',
    [start, set('a', 'x'), set('b', 'y', '{{ x }}'), set('c', 'z', '{{ size(y) }}{{ z }}')],
    'start>a a>b b>c',
    ['c unknownVariable value'],
  ],
  [
    'one of another branch',
    [start, set('a', 'x'), set('b', 'y', '{{ x }}{{ y }}')],
    'start>a start>b',
    ['b unknownVariable value', 'b unknownVariable value'],
  ],
  ['one that nobody reads', [start, set('a', 'x')], 'start>a', ['a unusedOutputVariable']],
  ['a reserved name', [start, set('a', 'now', '{{ now }}')], 'start>a', ['a missingRequiredField name']],
  [
    'a task that there is none',
    [start, ['a', 'commentTaskAction', { body: 'x' }]],
    'start>a',
    ['a taskNodeWithoutTaskTrigger'],
  ],
  [
    'an outcome without a workflow',
    [
      ['start', 'taskStatusTrigger'],
      ['a', 'completeTaskStepAction'],
      ['b', 'commentTaskAction', { body: 'x' }],
    ],
    'start>a a>b',
    ['a taskNodeWithoutTaskTrigger'],
  ],
  [
    'a loop that is entered from outside',
    [
      start,
      ['loop', 'forEachAction', { items: '[]' }],
      set('a', 'x', '{{ item }}{{ x }}'),
      set('b', 'y', '{{ results }}'),
    ],
    'start>loop loop:each>a a>loop loop:done>b start>a',
    ['a forEachBodyEscapes', 'a unknownVariable value', 'b unusedOutputVariable'],
  ],
  [
    'a reply taken for a conversation',
    [
      start,
      [
        'a',
        'runAiPromptAction',
        { agentId: 'x', prompt: 'x', responseVariable: 'reply', sessionVariable: 'chat' },
      ],
      ['b', 'stopAiSessionAction', { sessionVariable: 'reply' }],
      ['c', 'stopAiSessionAction', { sessionVariable: 'chat' }],
    ],
    'start>a a>b b>c',
    ['b invalidSessionRef sessionVariable'],
  ],
  [
    'what was written where it is no longer used',
    [start, ['a', 'openAction', { targetKind: 'url', url: 'x', path: '{{ gone }}' }]],
    'start>a',
    [],
  ],
  ['an impossible schedule', [['a', 'cronTrigger', { cron: '61 * * * *' }]], '', ['a invalidCron cron']],
])('finds what is wrong with %s', (_name, steps, links, expected) => {
  const nodes = steps.map(([id, type, data]) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, id)
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = links
    .split(' ')
    .filter(Boolean)
    .map(id => {
      const [from = '', target = ''] = id.split('>')
      const [source = '', sourceHandle = null] = from.split(':')
      return { id, source, target, sourceHandle }
    })
  const issues = validateAutomationGraph(
    { nodes, edges, viewport: null },
    { projects: [], globalVariables: [] },
  )
  const told = issues.map(({ code, field, nodeId }) => [nodeId, code, field].filter(Boolean).join(' '))
  expect(told).toEqual(expected)
})

it('tells of sizes that are gone, and of another automation for the same step', () => {
  const build = (name: string, sizes: string[]) => {
    const node = createAutomationNode('taskWorkflowTrigger', { x: 0, y: 0 }, name)
    const nodes = [{ ...node, data: { ...node.data, steps: ['planning', 'review'], sizes } }]
    return { ...newAutomation('p', name), graph: { nodes, edges: [], viewport: null } }
  }
  const own = build('Own', ['m', 'xl'])
  const automations = [own, build('Other', ['m']), { ...build('Off', ['m']), enabled: false }]
  const sizes = [{ id: 'm', label: 'Medium' }]
  const issues = validateAutomationGraph(own.graph, {
    projects: [],
    globalVariables: [],
    sizes,
    automation: own,
    automations,
  })
  expect(issues.map(({ message }) => message)).toEqual([
    "Unknown size 'xl'.",
    '"Other" also handles planning · Medium, review · Medium; the most recently updated automation runs.',
  ])
})
