import type { AutomationGraph, AutomationNode } from '@shared/automations/records.ts'
import { expect, it } from 'vitest'
import { reasonToAsk } from './automation-consent.ts'

const node = (id: string, type: AutomationNode['type'], data: object = {}): AutomationNode => ({
  id,
  type,
  position: { x: 0, y: 0 },
  data: { label: id, ...data },
})
const call = node('Deploy', 'httpRequestAction', { url: 'https://x.test', body: '' })
const edge = { id: 'e', source: 'Start', target: 'Deploy', sourceHandle: null }
function graph(nodes: AutomationNode[], edges = [edge]): AutomationGraph {
  return { nodes: [node('Start', 'manualTrigger'), ...nodes], edges, viewport: null }
}
const before = graph([call])

it.each([
  ['nothing', before, null],
  ['only where a step stands', graph([{ ...call, position: { x: 9, y: 9 } }]), null],
  ['what was empty', graph([{ ...call, data: { ...call.data, body: 'more' } }]), null],
  [
    'a filled field',
    graph([{ ...call, data: { ...call.data, url: 'https://y.test' } }]),
    'rewrites "Deploy"',
  ],
  ['the type of a step', graph([node('Deploy', 'setVariableAction')]), 'rewrites "Deploy"'],
  ['whether a step is there', graph([], []), 'deletes "Deploy"'],
  ['whether steps are connected', graph([call], []), 'cuts a connection'],
])('asks before an agent changes %s for good', (_, next, reason) => {
  const asked = reasonToAsk({ enabled: true, graph: before }, next, false)
  expect(asked).toBe(reason && `For good, this ${reason}.`)
  // There the person sees it, and can take it back.
  expect(reasonToAsk({ enabled: true, graph: before }, next, true)).toBeNull()
})

it('asks, also in an editor, before an automation that is on does something new by itself', () => {
  const next: AutomationGraph = { ...before, nodes: [node('Start', 'cronTrigger'), call] }
  expect(reasonToAsk({ enabled: true, graph: before }, next, true)).toContain('runs by itself')
  expect(reasonToAsk({ enabled: false, graph: before }, next, true)).toBeNull()
})
