/*
 * Checks how the nodes of a graph use variables. Each node yields the names it sets and the
 * references it makes, both derived from the field descriptions in AUTOMATION_NODES and the node's
 * current data. checkVariables compares the two along the edges: a reference needs a producer from
 * which its node can be reached, unless the name is given from the start. It then turns the
 * question round and passes each produced name on with all the reads that were found.
 */
import {
  expressionIdentifiers,
  isReservedVariableName,
  isValidVariablePath,
  templateSpans,
} from '@shared/automation-templates.ts'
import { descendantsOf, type EdgesBySource } from '@shared/automations/graph.ts'
import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { NodeField, NodeValues } from '@shared/automations/nodes/field.ts'
import type { AutomationNode } from '@shared/automations/records.ts'
import { listExpressions } from './expressions.ts'
import { type AutomationIssue, checkUnusedOutputVariable } from './issues.ts'

/**
 * One node that sets a variable, with the ids of the nodes that come after it. A reference is
 * satisfied if its node is among them.
 */
interface Producer {
  node: AutomationNode
  reaches: ReadonlySet<string>
}
interface Reference {
  node: AutomationNode
  field: string
  variableName: string
  /** The name occurs in an expression, where it may also be a function or a local name. */
  soft: boolean
  /** The reference needs the session of an AI prompt rather than a value. */
  session?: boolean
}
/**
 * Only text in these kinds of fields is searched for templates. Fields of the kind 'variable' hold
 * a bare name and are handled separately in referencesOf.
 */
const TEMPLATED: readonly NodeField['kind'][] = ['agent', 'number', 'select', 'size', 'text']
/** Whether the node uses the field with its current settings. Unused fields may contain old values. */
const isRead = (field: NodeField, data: NodeValues) =>
  TEMPLATED.includes(field.kind) &&
  !(field.kind === 'text' && field.plain) &&
  (field.read ?? field.shown)?.(data) !== false

function producedBy({ data, type }: AutomationNode): string[] {
  // The keys of `gives` are names of fields, and the value in such a field is the name of the
  // variable. If `gives` has the key `out` and data.out is 'report', the node produces 'report'.
  // Empty fields produce nothing.
  const names = Object.keys(AUTOMATION_NODES[type].gives ?? {}).map(key => data[key])
  return names.filter((name): name is string => typeof name === 'string' && name !== '')
}
function referencesOf(node: AutomationNode): Reference[] {
  const { data, type } = node
  const { fields } = AUTOMATION_NODES[type]
  const found: Reference[] = []
  // A plain path such as `report.title` gives one hard reference to its first part, `report`.
  // Other text is taken as an expression and gives a soft reference for each identifier that is
  // found in it.
  const add = (field: string, source: string) => {
    if (isValidVariablePath(source))
      found.push({ node, field, variableName: source.split('.')[0]!, soft: false })
    else
      for (const variableName of expressionIdentifiers(source))
        found.push({ node, field, variableName, soft: true })
  }
  for (const [key, field] of Object.entries(fields)) {
    const value = data[key]
    if (typeof value === 'string' && isRead(field, data))
      for (const { source } of templateSpans(value)) add(key, source)
  }
  // In this mode the condition is an expression without braces, in which the loop above finds no
  // template. If it does contain "{{", it is left to that loop, so that its names aren't collected
  // twice.
  const { conditionLeft, conditionOp } = data
  if (conditionOp === 'expression' && typeof conditionLeft === 'string' && !conditionLeft.includes('{{'))
    for (const variableName of expressionIdentifiers(conditionLeft))
      found.push({ node, field: 'conditionLeft', variableName, soft: true })
  for (const [key, field] of Object.entries(fields)) {
    const value = data[key]
    // A session field holds the variable's name directly. The bare name `chat` asks for the
    // session itself, while `chat.text` reads a member and is checked like an ordinary value.
    const session = field.kind === 'variable' && field.isSession && typeof value === 'string' && value.trim()
    if (session)
      found.push({
        node,
        field: key,
        variableName: session.split('.')[0]!,
        soft: false,
        session: !session.includes('.'),
      })
  }
  return found
}

/** The expressions of a node that are more than a variable path. */
export function listNodeExpressions({ data, id, type }: AutomationNode) {
  return Object.entries(AUTOMATION_NODES[type].fields).flatMap(([field, shape]) => {
    const value = data[field]
    if (typeof value !== 'string' || !isRead(shape, data)) return []
    const isExpression = shape.kind === 'text' && !!shape.expression?.(data)
    return listExpressions(value, isExpression).map(({ source }) => ({ nodeId: id, field, source }))
  })
}
/**
 * Soft references count too, so the result is also true if an expression uses the name for a
 * function or a local variable.
 */
export const readsVariable = (nodes: readonly AutomationNode[], name: string): boolean =>
  nodes.some(node => referencesOf(node).some(({ variableName }) => variableName === name))
/**
 * Finds "{{" without "}}". The rest of the text would be used literally, as happens when the completion list was closed without a
 * choice.
 */
function findOpenTemplate(text: string): string | null {
  const last = templateSpans(text).at(-1)
  // Starts after the "}}" that closes the last complete template, or at the beginning if there is
  // none. In "{{ a }} and {{ b" the closing braces are at 5, the search starts at 7 and finds the
  // open template at 12.
  const open = text.indexOf('{{', last && text.indexOf('}}', last.to) + 2)
  // The excerpt for the message ends after 30 characters or at the first line break.
  return open < 0
    ? null
    : text
        .slice(open, open + 30)
        .split('\n')[0]!
        .trimEnd()
}
function checkOpenTemplates({ data, id, type }: AutomationNode, issues: AutomationIssue[]): void {
  for (const [field, shape] of Object.entries(AUTOMATION_NODES[type].fields)) {
    const value = data[field]
    const open = typeof value === 'string' && isRead(shape, data) && findOpenTemplate(value)
    if (!open) continue
    const message = `"${open}" has no end: a variable is written as {{ name }}.`
    issues.push({ nodeId: id, severity: 'warning', code: 'openTemplate', message, field })
  }
}

/**
 * The name must stand in the prompt's `sessionVariable` field. A variable that the same node sets
 * through another field is no session.
 */
const givesSession = ({ node: { data, type } }: Producer, name: string) =>
  type === 'runAiPromptAction' && data.sessionVariable === name

/** Reports variables that are read before they are set, and those that are never read. */
export function checkVariables(
  nodes: readonly AutomationNode[],
  edges: EdgesBySource,
  given: ReadonlySet<string>,
  issues: AutomationIssue[],
): void {
  const producers = new Map<string, Producer[]>()
  for (const node of nodes)
    for (const name of producedBy(node)) {
      // Several nodes may set the same name, for example one on each branch, so each name keeps a
      // list of producers.
      const reaches = descendantsOf(node.id, edges)
      producers.set(name, [...(producers.get(name) ?? []), { node, reaches }])
    }
  for (const node of nodes) checkOpenTemplates(node, issues)
  const references = nodes.flatMap(referencesOf)
  for (const { field, node, session, soft, variableName } of references) {
    const isGiven = given.has(variableName) || isReservedVariableName(variableName)
    // Of the variables that are available from the start, only `thread` is a session.
    if (soft || (isGiven && (!session || variableName === 'thread'))) continue
    const known = producers.get(variableName) ?? []
    // One producer upstream is enough. It isn't required that every path to the node passes
    // through one.
    const before = known.filter(({ reaches }) => reaches.has(node.id))
    if (session ? before.some(one => givesSession(one, variableName)) : before.length) continue
    // Prefers a producer upstream for the label, and otherwise takes one from elsewhere in the
    // graph to tell the person where the variable is set.
    const [first] = before.length ? before : known
    const label = first && (first.node.data.label || first.node.type)
    const what = `${session ? 'Session variable' : 'Variable'} "${variableName}"`
    // If there are producers upstream at this point, a session was wanted and none of them gives
    // one, because an ordinary value would have passed the test above.
    const message = before.length
      ? `${what} must reference an AI prompt session — "${label}" doesn't produce one.`
      : first
        ? `${what} is produced by "${label}" but not on this branch.`
        : `${what} is not produced ${session ? 'by any AI prompt action upstream' : 'anywhere in the graph'}.`
    const code = session ? 'invalidSessionRef' : 'unknownVariable'
    issues.push({ nodeId: node.id, severity: 'error', code, message, field, variableName })
  }
  // Variables that are set in a loop's body are read later as members of the loop's results.
  const readOfTurns = nodes.some(({ type }) => type === 'forEachAction')
    ? nodes
        .flatMap(listNodeExpressions)
        .flatMap(({ source }) => [...source.matchAll(/\.\s*([a-z_]\w*)/gi)])
        .map(([, variableName]) => ({ variableName: variableName! }))
    : []
  // In a graph with a loop, each name after a dot in an expression counts as read: `turns.map(t =>
  // t.summary)` adds `map` and `summary`. This takes too many names rather than too few, so that a
  // variable read through a loop's results isn't taken for unused.
  for (const [name, writers] of producers)
    checkUnusedOutputVariable(
      name,
      writers.map(({ node }) => ({ nodeId: node.id })),
      [...references, ...readOfTurns],
      issues,
    )
}
