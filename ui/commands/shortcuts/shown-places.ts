import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import {
  describePaneRuntime,
  isAiRuntimeKey,
  listRuntimeKeys,
} from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { Velmora } from '@/store/useVelmora.ts'

const MAX_WORDS = 40

interface ShownPlace {
  paneId: string
  /** Name of the thread or pane. Null for an empty thread: if it is closed, that needn't be mentioned. */
  name: string | null
}
export type Shown = ReadonlyMap<string, ShownPlace>
/** Returns the title of a thread. If it has no messages yet, returns the beginning of its unsent text. */
function nameThread({ state }: Velmora, key: string): string | null {
  const session = state.aiSessions[key]
  if (session?.turns.length) return state.aiThreadSummaries[threadIdOfSessionKey(key) ?? '']?.title ?? null
  const words = session?.composer?.text.trim()
  return words ? truncateAtWord(words, MAX_WORDS) : null
}
/** Lists all panes that aren't empty, and the threads in them. */
export function listShown(store: Velmora, tabs: readonly WorkspaceTab[]): Shown {
  const leaves = tabs.flatMap(({ root }) => listLayoutPanes(root)).filter(({ binding }) => binding)
  return new Map(
    leaves.flatMap(leaf => {
      const threads = listRuntimeKeys(describePaneRuntime(leaf)).filter(isAiRuntimeKey)
      const paneId = leaf.id
      return [
        [paneId, { paneId, name: store.getPaneTitle(paneId) }] as const,
        ...threads.map(key => [key, { paneId, name: nameThread(store, key) }] as const),
      ]
    }),
  )
}
/** Returns what was closed between two states: panes, and threads of panes that are still open. */
export const findLost = (before: Shown, after: Shown) =>
  [...before].flatMap(([id, { name, paneId }]) =>
    !after.has(id) && (id === paneId || after.has(paneId)) && name !== null ? { name, paneId } : [],
  )
