import {
  CONDITION_OPERATORS,
  expressionIdentifiers,
  isReservedVariableName,
  isValidVariablePath,
  parseSessionRef,
  templateSpans,
} from '@shared/automation-templates.ts'
import { descendantsOf, type EdgesBySource } from '@shared/automations/graph.ts'
import type { AutomationNode } from '@shared/automations/records.ts'
import { type AutomationIssue, checkUnusedOutputVariable } from './issues.ts'

type Data = AutomationNode['data']
interface Producer {
  node: AutomationNode
  reaches: ReadonlySet<string>
  /** Whether it writes down which conversation an agent works in. */
  isSession: boolean
}
interface Reference {
  node: AutomationNode
  field: string
  variableName: string
  /** One that stands in an expression may also be a function or a name of the expression's own. */
  soft: boolean
  /** It has to name a conversation. */
  isSession: boolean
}
const OUTPUTS = [
  'outputVariable',
  'responseVariable',
  'sessionVariable',
  'itemVariable',
  'indexVariable',
  'resultVariable',
]
const READS_SESSION = ['waitForAiSessionAction', 'continueAiThreadAction', 'stopAiSessionAction']
/** Texts that a node keeps as they are. */
const PLAIN = ['label', 'schema', 'icon', 'cron']
/** What a node doesn't look at as it is set; it may still hold what was written there before. */
const UNUSED: Readonly<Record<string, (data: Data) => readonly string[]>> = {
  openAction: ({ targetKind }) => (targetKind === 'file' ? ['url'] : ['path']),
  gitOperationAction: ({ operation }) => (operation === 'commit' ? [] : ['message']),
  userDatabaseAction: ({ operation }) =>
    operation === 'insert'
      ? ['filter', 'patch']
      : operation === 'update'
        ? ['document']
        : ['document', 'patch'],
  kvStorageAction: ({ operation }) =>
    operation === 'list' ? ['key', 'value'] : operation === 'set' ? ['prefix'] : ['prefix', 'value'],
  branchAction: ({ conditionOp }) =>
    CONDITION_OPERATORS.find(({ value }) => value === conditionOp)?.unary ? ['conditionRight'] : [],
}

function producedBy({ data, type }: AutomationNode): { name: string; isSession: boolean }[] {
  const keys = type === 'setVariableAction' ? ['name'] : OUTPUTS
  return keys
    .filter(key => key !== 'sessionVariable' || !READS_SESSION.includes(type))
    .flatMap(key => {
      const name = data[key]
      const isNamed = typeof name === 'string' && name.trim() !== ''
      return isNamed ? [{ name: name.trim(), isSession: key === 'sessionVariable' }] : []
    })
}
function referencesOf(node: AutomationNode): Reference[] {
  const { data, type } = node
  const found: Reference[] = []
  const add = (field: string, variableName: string, soft: boolean, isSession = false) =>
    found.push({ node, field, variableName, soft, isSession })
  const skipped = [...PLAIN, ...(UNUSED[type]?.(data) ?? [])]
  for (const [field, value] of Object.entries(data))
    if (typeof value === 'string' && !skipped.includes(field))
      for (const { source } of templateSpans(value))
        if (isValidVariablePath(source)) add(field, source.split('.')[0]!, false)
        else for (const name of expressionIdentifiers(source)) add(field, name, true)
  const { conditionLeft, conditionOp, sessionVariable } = data
  if (conditionOp === 'expression' && typeof conditionLeft === 'string' && !conditionLeft.includes('{{'))
    for (const name of expressionIdentifiers(conditionLeft)) add('conditionLeft', name, true)
  const session =
    READS_SESSION.includes(type) && typeof sessionVariable === 'string'
      ? parseSessionRef(sessionVariable)
      : null
  if (session) add('sessionVariable', session.variableName, false, session.bareSessionRef)
  return found
}
/** What is wrong with a read; null when something before it has written the variable. */
function problemOf({ isSession, node, variableName }: Reference, known: readonly Producer[]): string | null {
  const variable = `${isSession ? 'Session variable' : 'Variable'} "${variableName}"`
  const [first] = known
  if (!first)
    return `${variable} is not produced ${isSession ? 'by any AI prompt action upstream' : 'anywhere in the graph'}.`
  const upstream = known.filter(({ reaches }) => reaches.has(node.id))
  if (!upstream.length) return `${variable} is produced by "${first.node.data.label}" but not on this branch.`
  if (!isSession || upstream.some(producer => producer.isSession)) return null
  return `${variable} must reference an AI prompt session — "${upstream[0]!.node.data.label}" doesn't produce one.`
}

/** Variables that are read where nothing has written them, and those that nobody reads. */
export function checkVariables(
  nodes: readonly AutomationNode[],
  edges: EdgesBySource,
  given: ReadonlySet<string>,
  issues: AutomationIssue[],
): void {
  const producers = new Map<string, Producer[]>()
  for (const node of nodes)
    for (const { isSession, name } of producedBy(node)) {
      const reaches = descendantsOf(node.id, edges)
      producers.set(name, [...(producers.get(name) ?? []), { node, reaches, isSession }])
    }
  const references = nodes.flatMap(referencesOf)
  for (const reference of references) {
    const { field, isSession, node, soft, variableName } = reference
    // Of what every run knows, only the thread that has started it is a conversation.
    const isGiven = given.has(variableName) || isReservedVariableName(variableName)
    if (soft || (isGiven && (!isSession || variableName === 'thread'))) continue
    const message = problemOf(reference, producers.get(variableName) ?? [])
    const code = isSession ? 'invalidSessionRef' : 'unknownVariable'
    if (message) issues.push({ nodeId: node.id, severity: 'error', code, message, field, variableName })
  }
  for (const [name, writers] of producers)
    checkUnusedOutputVariable(
      name,
      writers.map(({ node }) => ({ nodeId: node.id })),
      references,
      issues,
    )
}
