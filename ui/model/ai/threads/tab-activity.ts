import type { AiThreadActivity, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'

/** A tab with several threads shows the first of these activities that any of them has. Threads that need input come first. */
const PRECEDENCE: readonly AiThreadActivity[] = [
  'planReady',
  'needsAttention',
  'streaming',
  'error',
  'completion',
]

/** The activity of the AI threads in a workspace tab. If the tab has other panes too, only a thread that needs input is shown. */
export function getTabAiActivity(
  root: LayoutNode | null,
  summaries: Readonly<Record<string, AiThreadSummary | undefined>>,
): AiThreadActivity | null {
  const bindings = listLayoutPanes(root).flatMap(({ binding }) => binding ?? [])
  const found = new Set(
    bindings.flatMap(binding =>
      binding.kind === 'ai'
        ? paneThreadTabs(binding).map(id => (summaries[id]?.archived ? null : summaries[id]?.activity))
        : [],
    ),
  )
  const first = PRECEDENCE.find(activity => found.has(activity)) ?? null
  const waits = first === 'planReady' || first === 'needsAttention'
  return waits || bindings.every(({ kind }) => kind === 'ai') ? first : null
}
