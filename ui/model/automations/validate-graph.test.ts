/*
 * Tests graph validation as a whole, by the issues it returns for small graphs. A table describes
 * each graph in a compact notation, which the test body turns into real nodes and edges before
 * validating them. A separate test covers overlap with other automations, because that check needs
 * a list of them in the context.
 */
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { expect, it } from 'vitest'
import { validateAutomationGraph } from './validate-graph.ts'

/**
 * The data is optional and replaces only the defaults it names.
 */
type Step = [id: string, type: AutomationNodeType, data?: Record<string, unknown>]
/**
 * Shorthand for a step that defines variable `name`. Many cases use it, because such a step both
 * reads variables, in its value, and provides one.
 */
const set = (id: string, name: string, value = ''): Step => [id, 'setVariableAction', { name, value }]
const start: Step = ['start', 'manualTrigger']

// Each case has a name, its steps, its links and the expected issues. A link is `source>target`,
// or `source:handle>target` for a certain exit, as in `loop:each>a`. An issue reads `node code
// field`, and the order counts. The cases also fix some rules of scope: a step can't read its own
// variable, nor one from a parallel branch, and the variables of a loop body are reachable after
// the loop only through its results. An unknown variable is reported once for each place that
// reads it.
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
    'a variable of another branch',
    [start, set('a', 'x'), set('b', 'y', '{{ x }}{{ y }}')],
    'start>a start>b',
    ['b unknownVariable value', 'b unknownVariable value'],
  ],
  [
    'an unfinished template',
    [start, set('a', 'x', '{{ now }} {{ tri'), set('b', 'y', '{{ x }}{{ y }} {{ x }}')],
    'start>a a>b',
    ['a openTemplate value', 'b unknownVariable value'],
  ],
  ['a variable that is never read', [start, set('a', 'x')], 'start>a', ['a unusedOutputVariable']],
  ['a reserved name', [start, set('a', 'now', '{{ now }}')], 'start>a', ['a missingRequiredField name']],
  [
    'a task action without a task',
    [start, ['a', 'commentTaskAction', { body: 'x' }]],
    'start>a',
    ['a taskNodeWithoutTaskTrigger'],
  ],
  [
    'a loop body that is entered from outside',
    [
      ['start', 'taskWorkflowTrigger', { steps: ['review'], sizes: ['m', 'gone'] }],
      ['loop', 'forEachAction', { items: '[1]', itemVariable: 'one', resultVariable: '' }],
      set('a', 'x', '{{ one }}{{ x }}'),
      ['b', 'completeTaskStepAction'],
    ],
    'start>loop loop:each>a a>b start>a',
    [
      'a forEachBodyEscapes',
      'b taskStepOutcomeInForEach',
      'start unknownTaskSize sizes',
      'a unknownVariable value',
    ],
  ],
  [
    'a variable that is not a session',
    [
      start,
      [
        'ai',
        'runAiPromptAction',
        { agentId: 'x', prompt: 'x', responseVariable: 'said', sessionVariable: 'talk' },
      ],
      ['a', 'stopAiSessionAction', { sessionVariable: 'said' }],
      ['b', 'stopAiSessionAction', { sessionVariable: 'talk' }],
      ['c', 'sendNotificationAction', { threadVariable: 'said' }],
    ],
    'start>ai ai>a a>b b>c',
    ['a invalidSessionRef sessionVariable', 'c invalidSessionRef threadVariable'],
  ],
  [
    'a template in a field that is no longer used',
    [start, ['a', 'openAction', { targetKind: 'url', url: 'x', path: '{{ gone }}' }]],
    'start>a',
    [],
  ],
  [
    'the thread that started the run',
    [
      ['start', 'aiThreadTrigger'],
      ['a', 'stopAiSessionAction', { sessionVariable: 'thread' }],
    ],
    'start>a',
    [],
  ],
  [
    'a loop with an edge back to it, and the steps after it',
    [
      start,
      ['loop', 'forEachAction', { items: '[]' }],
      set('a', 'x', '{{ item }}'),
      set('b', 'y', '{{ results }}'),
    ],
    'start>loop loop:each>a a>loop loop:done>b start>b',
    ['a unusedOutputVariable', 'b unusedOutputVariable'],
  ],
  [
    'variables of a loop body that are read from the results',
    [
      start,
      ['loop', 'forEachAction', { items: '[]' }],
      set('a', 'x', '{{ item }}'),
      set('b', 'y', '{{ results.map(turn, turn.x) }}'),
    ],
    'start>loop loop:each>a loop:done>b',
    ['b unusedOutputVariable'],
  ],
  [
    'an unknown status',
    [['a', 'taskStatusTrigger', { from: 'human Review', to: 'Finished' }]],
    '',
    ['a unknownTaskStatus to'],
  ],
  ['an impossible schedule', [['a', 'cronTrigger', { cron: '61 * * * *' }]], '', ['a invalidCron cron']],
])('finds the issues of %s', (_name, steps, links, expected) => {
  const nodes = steps.map(([id, type, data]) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, id)
    // The defaults come first, so a case states just the fields it is about. `a missing script`
    // relies on this, as it passes no data at all.
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = links
    .split(' ')
    .filter(Boolean)
    .map(id => {
      const [from = '', target = ''] = id.split('>')
      // `loop:each` gives source `loop` and handle `each`. A plain `start` has no second part, so
      // its handle becomes null, as for an edge from a node with a single exit.
      const [source = '', sourceHandle = null] = from.split(':')
      return { id, source, target, sourceHandle }
    })
  // The context is deliberately small. Without projects, script `x` is unknown; with `m` as the
  // only size, `gone` is unknown. The one status also shows that case is ignored in names: `human
  // Review` is accepted, while `Finished` is reported.
  const issues = validateAutomationGraph(
    { nodes, edges, viewport: null },
    {
      projects: [],
      globalVariables: [],
      sizes: [{ id: 'm', label: 'M' }],
      statuses: [{ id: 'humanReview', label: 'Human review', role: 'humanReview', colorKey: 'stopped' }],
    },
  )
  // Issues without a field leave no trailing space, because empty parts are dropped before
  // joining.
  const found = issues.map(({ code, field, nodeId }) => [nodeId, code, field].filter(Boolean).join(' '))
  expect(found).toEqual(expected)
})

it('warns about another automation for the same tasks', () => {
  // Builds an automation whose only node is a trigger for the planning step. All share project
  // `p`, since automations of different projects don't compete.
  const take = (id: string, enabled: boolean, sizes: string[]) => {
    const trigger = createAutomationNode('taskWorkflowTrigger', { x: 0, y: 0 }, id)
    const nodes = [{ ...trigger, data: { ...trigger.data, steps: ['planning'], sizes } }]
    const graph = { nodes, edges: [], viewport: null }
    return { id, projectId: 'p', name: id, enabled, graph, updatedAt: '' }
  }
  const automation = take('own', true, ['s', 'm'])
  // The list contains the automation itself, which must be skipped by its id. `off` shares size
  // `m` but is disabled, and `other` shares just `m`, so a single warning with a single entry
  // remains.
  const issues = validateAutomationGraph(automation.graph, {
    projects: [],
    globalVariables: [],
    automation,
    automations: [automation, take('off', false, ['m']), take('other', true, ['m', 'l'])],
    sizes: ['s', 'm', 'l'].map(id => ({ id, label: `Size ${id}` })),
  })
  // Comparing the complete list of messages also proves that no other issue is raised.
  expect(issues.map(({ message }) => message)).toEqual([
    '"other" also handles planning · Size m; the most recently updated automation runs.',
  ])
})
