import { isPlainRecord } from '../value-coercers.ts'
import { createLayoutNodeId } from '../ids.ts'
import { clampStackIndex } from './layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from './layout-types.ts'
import type { PaneBinding } from './pane-binding-types.ts'

const KINDS: ReadonlySet<string> = new Set<PaneBinding['kind']>([
  'script',
  'shell',
  'customScript',
  'ai',
  'gitCommit',
  'gitCommitDiff',
  'gitCommitGraph',
  'gitRefDiff',
  'gitFileHistory',
  'gitBlame',
  'gitWorktree',
  'automation',
  'libraryContent',
  'pullRequest',
  'pullRequestDiff',
  'task',
  'taskBoard',
  'browser',
  'artifact',
  'extension',
  'unresolvedBinding',
])

function binding(raw: unknown): PaneBinding | null {
  return isPlainRecord(raw) && KINDS.has(String(raw.kind)) ? (raw as unknown as PaneBinding) : null
}
function leaf(raw: Record<string, unknown>): LayoutLeaf {
  const scriptId = typeof raw.scriptId === 'string' && raw.scriptId ? raw.scriptId : null
  // The oldest layouts name a script alone.
  const bound = binding(raw.binding) ?? (scriptId ? { kind: 'script' as const, scriptId } : null)
  const parked = Object.entries(isPlainRecord(raw.envBindings) ? raw.envBindings : {}).flatMap(
    ([id, value]) => {
      const kept = id ? binding(value) : null
      return kept ? [[id, kept] as const] : []
    },
  )
  return {
    ...raw,
    kind: 'terminal',
    id: typeof raw.id === 'string' ? raw.id : createLayoutNodeId('terminal'),
    binding: bound,
    scriptId: bound?.kind === 'script' ? bound.scriptId : null,
    titleOverride: typeof raw.titleOverride === 'string' ? raw.titleOverride : null,
    envBindings: parked.length ? Object.fromEntries(parked) : null,
    pinnedEnvId: typeof raw.pinnedEnvId === 'string' && raw.pinnedEnvId ? raw.pinnedEnvId : null,
  }
}

/** A sound tree out of whatever was stored; what can't be understood is left out. */
export function normalizeLayoutTree(raw: unknown): LayoutNode | null {
  if (!isPlainRecord(raw)) return null
  if (raw.kind === 'terminal') return leaf(raw)
  const id = typeof raw.id === 'string' ? raw.id : createLayoutNodeId(String(raw.kind))
  if (raw.kind === 'stack') {
    const members = Array.isArray(raw.panes) ? raw.panes : []
    const panes = members
      .filter(pane => isPlainRecord(pane) && pane.kind === 'terminal')
      .map(pane => leaf(pane))
    if (panes.length < 2) return panes[0] ?? null
    return { kind: 'stack', id, panes, activeIndex: clampStackIndex(Number(raw.activeIndex), panes.length) }
  }
  if (raw.kind !== 'split') return null
  const first = normalizeLayoutTree(raw.first)
  const second = normalizeLayoutTree(raw.second)
  if (!first || !second) return first ?? second
  const ratio = typeof raw.ratio === 'number' && raw.ratio > 0 && raw.ratio < 1 ? raw.ratio : 0.5
  return {
    kind: 'split',
    id,
    direction: raw.direction === 'vertical' ? 'vertical' : 'horizontal',
    ratio,
    first,
    second,
  }
}
