import { HIDDEN } from '../secret-words.ts'
import type { AutomationGraph, AutomationNode } from './records.ts'

const ENTERED_BY_PERSON = 'is entered by the person, in the automation itself.'

/** Whether the text equals the known one except for its hidden parts. */
function isHiddenForm(text: string, known: string): boolean {
  const parts = text.split(HIDDEN)
  const last = parts.pop()!
  let at = 0
  for (const [index, part] of parts.entries()) {
    const found = index ? known.indexOf(part, at) : known.startsWith(part) ? 0 : -1
    if (found < 0) return false
    at = found + part.length
  }
  return known.length >= at + last.length && known.endsWith(last)
}
function restoreNode(node: AutomationNode, known: AutomationNode | undefined): AutomationNode {
  const hidden = Object.entries(node.data).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].includes(HIDDEN),
  )
  if (!hidden.length) return node
  const data = { ...node.data }
  for (const [name, text] of hidden) {
    const value = known?.type === node.type ? known.data[name] : undefined
    if (typeof value !== 'string' || !isHiddenForm(text, value))
      throw new Error(`What "${HIDDEN}" stands for in "${data.label}" ${ENTERED_BY_PERSON}`)
    data[name] = value
  }
  // A secret may only be sent to the address for which it was entered.
  if (data.url !== known!.data.url)
    throw new Error(`The address of "${data.label}" changed, and the secret for it ${ENTERED_BY_PERSON}`)
  return { ...node, data }
}
/**
 * Restores the secrets that were hidden from an agent in the graph that it changed. Throws if a secret would be used elsewhere.
 */
export function restoreHiddenTexts(graph: AutomationGraph, known: AutomationGraph): AutomationGraph {
  const before = new Map(known.nodes.map(node => [node.id, node]))
  return { ...graph, nodes: graph.nodes.map(node => restoreNode(node, before.get(node.id))) }
}
