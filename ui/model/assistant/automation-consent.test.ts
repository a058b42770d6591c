/*
 * Checks the sentences that reasonToAsk returns and the cases in which it returns null. The graph
 * before the change is a manual trigger connected to one HTTP step; the cases hand over changed
 * copies of it as the next graph. The flags for enabled, editor and permission decide which
 * reasons can apply, so a case can single out one of them.
 */
import type { AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { expect, it } from 'vitest'
import { reasonToAsk } from './automation-consent.ts'

const node = (id: string, type: AutomationNode['type'], data: object = {}): AutomationNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  data: { label: id, ...data },
})
/**
 * The empty body lets a case fill a field that held nothing, which must not count as a rewrite.
 */
const call = node('Deploy', 'httpRequestAction', { url: 'https://x.test', body: '' })
const edge = { id: 'e', source: 'Start', target: 'Deploy', sourceHandle: null }
/**
 * Start is put in front because the default edge begins there. A graph without Deploy needs an
 * explicit empty edge list, or that edge would lead to a missing step.
 */
function graph(nodes: AutomationNode[], edges = [edge]): AutomationGraph {
  return { nodes: [node('Start', 'manualTrigger'), ...nodes], edges, viewport: null }
}
const before = graph([call])

it.each([
  ['no change', before, null],
  ['a moved step', graph([{ ...call, position: { x: 9, y: 9 } }]), null],
  ['an empty field that gets a value', graph([{ ...call, data: { ...call.data, body: 'more' } }]), null],
  [
    'a changed value',
    graph([{ ...call, data: { ...call.data, url: 'https://y.test' } }]),
    'rewrites "Deploy"',
  ],
  ['a changed step type', graph([node('Deploy', 'setVariableAction')]), 'rewrites "Deploy"'],
  ['a deleted step', graph([], []), 'deletes "Deploy"'],
  ['a deleted connection', graph([call], []), 'cuts a connection'],
])('confirmation for an agent outside the editor: %s', (_, next, reason) => {
  const asked = reasonToAsk({ enabled: true, graph: before }, next, false, true)
  // A null reason passes through the && unchanged, so the same line also expects null.
  expect(asked).toBe(reason && `For good, this ${reason}.`)
  // The editor shows every change and can undo it.
  expect(reasonToAsk({ enabled: true, graph: before }, next, true, true)).toBeNull()
})

it('an enabled automation that will run unattended needs confirmation even in the editor', () => {
  // Start changes its type here, which outside the editor would count as a rewrite, too.
  const next: AutomationGraph = { ...before, nodes: [node('Start', 'cronTrigger'), call] }
  expect(reasonToAsk({ enabled: true, graph: before }, next, true, true)).toContain('runs by itself')
  expect(reasonToAsk({ enabled: false, graph: before }, next, true, true)).toBeNull()
})

it('an agent that has to ask for commands has to ask for steps, too', () => {
  const ask = (next: AutomationGraph) =>
    reasonToAsk({ enabled: false, graph: graph([], []) }, next, true, false)
  // The second graph has the same step, but without the edge no trigger reaches it.
  expect(ask(before)).toContain('runs these steps')
  expect(ask(graph([call], []))).toBeNull()
})
