import { finiteNumberOrUndefined, isPlainRecord, trimmedText } from '../value-coercers.ts'
import { createPrefixedId } from '../ids.ts'
import { type AutomationNodeType, isKnownAutomationNodeType } from './node-catalog.ts'
import { normalizeAutomationNodeData } from './node-data.ts'
import type {
  Automation,
  AutomationEdge,
  AutomationGraph,
  AutomationNode,
  AutomationViewport,
} from './records.ts'

/** The current name of a stored node type; null for a type that this version doesn't know. */
export function currentNodeType(stored: unknown): AutomationNodeType | null {
  if (stored === 'commandPaletteTrigger') return 'manualTrigger'
  return isKnownAutomationNodeType(stored) ? stored : null
}

function normalizeAutomationNode(raw: unknown): AutomationNode | null {
  if (!isPlainRecord(raw)) return null
  const type = currentNodeType(raw.type)
  if (!type) return null
  const { x, y } = isPlainRecord(raw.position) ? raw.position : {}
  return {
    id: trimmedText(raw.id) || createPrefixedId('node'),
    type,
    position: { x: finiteNumberOrUndefined(x) ?? 0, y: finiteNumberOrUndefined(y) ?? 0 },
    data: normalizeAutomationNodeData(type, raw.data),
  }
}
function normalizeAutomationEdge(raw: unknown, nodeIds: ReadonlySet<string>): AutomationEdge | null {
  if (!isPlainRecord(raw)) return null
  const [source, target] = [trimmedText(raw.source), trimmedText(raw.target)]
  if (!nodeIds.has(source) || !nodeIds.has(target)) return null
  const { sourceHandle } = raw
  return {
    id: trimmedText(raw.id) || `edge-${source}-${target}`,
    source,
    target,
    sourceHandle: typeof sourceHandle === 'string' && sourceHandle.trim() ? sourceHandle : null,
  }
}
function normalizeAutomationViewport(raw: unknown): AutomationViewport | null {
  if (!isPlainRecord(raw)) return null
  const zoom = Math.min(2, Math.max(0.25, finiteNumberOrUndefined(raw.zoom) ?? 1))
  return { x: finiteNumberOrUndefined(raw.x) ?? 0, y: finiteNumberOrUndefined(raw.y) ?? 0, zoom }
}
export function normalizeAutomationGraph(raw: unknown): AutomationGraph {
  const { edges, nodes, unavailableNodeTypes, viewport } = isPlainRecord(raw) ? raw : {}
  const kept = (Array.isArray(nodes) ? nodes : []).flatMap(node => normalizeAutomationNode(node) ?? [])
  const ids = new Set(kept.map(({ id }) => id))
  const unknown = Array.isArray(unavailableNodeTypes) ? unavailableNodeTypes : []
  return {
    nodes: kept,
    edges: (Array.isArray(edges) ? edges : []).flatMap(edge => normalizeAutomationEdge(edge, ids) ?? []),
    viewport: normalizeAutomationViewport(viewport),
    ...(unknown.length && {
      unavailableNodeTypes: unknown.filter((name): name is string => typeof name === 'string'),
    }),
  }
}

function customizedFrom(raw: unknown): Automation['customizedFrom'] {
  if (!isPlainRecord(raw)) return undefined
  const { automationId, builtinId, version } = raw
  const isWhole =
    typeof builtinId === 'string' && typeof automationId === 'string' && typeof version === 'number'
  return isWhole ? { builtinId, automationId, version } : undefined
}
/** Reads a stored automation. If its project was deleted, it moves to the first project, so that it isn't lost. */
export function normalizeAutomation(raw: unknown, projectIds: readonly string[] = []): Automation {
  const source = isPlainRecord(raw) ? raw : {}
  const projectId = trimmedText(source.projectId)
  const origin = customizedFrom(source.customizedFrom)
  const updatedAt = trimmedText(source.updatedAt)
  return {
    id: trimmedText(source.id) || createPrefixedId('automation'),
    projectId: !projectIds.length || projectIds.includes(projectId) ? projectId : projectIds[0]!,
    name: trimmedText(source.name) || 'Untitled automation',
    enabled: Boolean(source.enabled),
    graph: normalizeAutomationGraph(source.graph),
    updatedAt: Number.isNaN(Date.parse(updatedAt)) ? new Date().toISOString() : updatedAt,
    ...(origin && { customizedFrom: origin }),
  }
}
