import { pruneThreadTabContexts } from '../ai/thread-tabs.ts'
import { createLayoutNodeId } from '../ids.ts'
import { isPlainRecord, mapRecord, trimmedOrAbsent } from '../value-coercers.ts'
import { clampStackIndex } from './layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from './layout-types.ts'
import type { PaneBinding } from './pane-binding-types.ts'
import { getBindingScriptId } from './pane-bindings.ts'
import { normalizePaneBinding } from './pane-kinds.ts'

/** The bindings that a pane keeps for other environments. */
function normalizeEnvBindings(raw: unknown): Record<string, PaneBinding> {
  return mapRecord(raw, value => normalizePaneBinding(value) ?? undefined)
}
function normalizeLayoutLeaf({ isPinPassing, ...raw }: Record<string, unknown>): LayoutLeaf {
  const stored = normalizePaneBinding(raw.binding) ?? normalizePaneBinding(raw.scriptId)
  const kept = normalizeEnvBindings(raw.envBindings)
  const { binding, parked } =
    stored?.kind === 'ai' ? pruneThreadTabContexts(stored, kept) : { binding: stored, parked: kept }
  return {
    ...raw,
    kind: 'terminal',
    id: typeof raw.id === 'string' ? raw.id : createLayoutNodeId('terminal'),
    binding,
    scriptId: getBindingScriptId(binding),
    titleOverride: typeof raw.titleOverride === 'string' ? raw.titleOverride : null,
    envBindings: parked && Object.keys(parked).length ? parked : null,
    // Threads keep their folder, so an AI pane needs no pinned environment. Older layouts also stored environments that nobody
    // had pinned.
    pinnedEnvId: (binding?.kind !== 'ai' && !isPinPassing && trimmedOrAbsent(raw.pinnedEnvId)) || null,
  }
}

/** Turns stored data into a valid tree. Invalid parts are removed. */
export function normalizeLayoutTree(raw: unknown): LayoutNode | null {
  if (!isPlainRecord(raw)) return null
  if (raw.kind === 'terminal') return normalizeLayoutLeaf(raw)
  const id = typeof raw.id === 'string' ? raw.id : createLayoutNodeId(String(raw.kind))
  if (raw.kind === 'stack') {
    const members = Array.isArray(raw.panes) ? raw.panes : []
    const panes = members
      .filter(pane => isPlainRecord(pane) && pane.kind === 'terminal')
      .map(pane => normalizeLayoutLeaf(pane))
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
