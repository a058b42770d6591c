import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'

/** The most common key of a layout's panes, such as their project. Of equally common ones, the first. */
export function dominantPaneBindingKey(
  root: LayoutNode | null,
  keyOf: (binding: PaneBinding) => string | null,
): string | null {
  const counts = new Map<string, number>()
  for (const { binding } of listLayoutPanes(root)) {
    const key = binding && keyOf(binding)
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  const most = Math.max(...counts.values())
  return [...counts].find(([, count]) => count === most)?.[0] ?? null
}
