import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { PANE_KINDS } from '@shared/workspace/pane-kinds.ts'

export const getPaneKindIcon = (kind: PaneBindingKind): string => `i-lucide-${PANE_KINDS[kind].icon}`

export function getPaneIcon(binding: PaneBinding | null): string {
  return getPaneKindIcon(binding?.kind ?? 'shell')
}

/** The icon of the most frequent kind of pane in a tab. */
export function dominantPaneKind(root: LayoutNode | null): string {
  const bindings = listLayoutPanes(root).flatMap(({ binding }) => binding ?? [])
  const kinds = (Object.keys(PANE_KINDS) as PaneBindingKind[]).map(kind => ({
    kind,
    count: bindings.filter(binding => binding.kind === kind).length,
  }))
  const [first] = kinds.toSorted((a, b) => b.count - a.count)
  return first!.count ? getPaneKindIcon(first!.kind) : 'i-lucide-panels-top-left'
}
