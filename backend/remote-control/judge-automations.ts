import { isDeepStrictEqual } from 'node:util'
import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Judges, Needed } from './judge.ts'
import { letsGoOn } from './judge-ai.ts'

/** Fields of steps by which something is started on this computer. */
const STARTING = new Set(['command', 'path'])

function* listFields(value: unknown): Generator<[field: string, text: string]> {
  if (!isPlainRecord(value)) return
  for (const [field, inner] of Object.entries(value))
    if (typeof inner === 'string') yield [field, inner]
    else yield* listFields(inner)
}
function neededFor(data: unknown): Needed {
  return [...listFields(data)].flatMap(([field, text]): Needed => {
    if (STARTING.has(field) && text.trim()) return ['allowTerminals']
    return field === 'permissionMode' && letsGoOn(text) ? ['allowAiGrantPermissions'] : []
  })
}

/** An automation runs by itself: who writes a command into it runs that command. What was there before may stay. */
export function createAutomationJudges(findGraph: (automationId: string) => AutomationGraph | undefined) {
  function changing(graph: AutomationGraph, before: AutomationGraph | undefined): Needed {
    const known = before?.nodes ?? []
    const changed = graph.nodes.filter(
      ({ data, type }) => !known.some(node => node.type === type && isDeepStrictEqual(node.data, data)),
    )
    return ['allowAutomationManagement', ...changed.flatMap(({ data }) => neededFor(data))]
  }
  return {
    add_automation: ({ automation }: { automation: Automation }) => changing(automation.graph, undefined),
    update_automation_graph: ({ automationId, graph }) => changing(graph, findGraph(automationId)),
  } satisfies Partial<Judges>
}
