import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findEnv } from '@shared/project-envs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import {
  describePaneRuntime,
  isAiRuntimeKey,
  listRuntimeKeys,
} from '@/model/workspace/panes/pane-runtime-entries.ts'
import { getPaneEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { Velmora } from '@/store/useVelmora.ts'

const MAX_WORDS = 40

interface ShownPlace {
  paneId: string
  /** Null for a thread in which nothing was begun: nobody misses it. */
  name: string | null
}
export type Shown = ReadonlyMap<string, ShownPlace>
/** A thread by its session's key. */
function nameThread({ state }: Velmora, key: string): string | null {
  const session = state.aiSessions[key]
  if (session?.turns.length) return state.aiThreadSummaries[threadIdOfSessionKey(key) ?? '']?.title ?? null
  const words = session?.composer?.text.trim()
  return words ? truncateAtWord(words, MAX_WORDS) : null
}
/** The panes with something in them, and the threads of each. */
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
/** What a step takes out of sight: whole panes, and threads of those that stay. */
export const findLost = (before: Shown, after: Shown) =>
  [...before].flatMap(([id, { name, paneId }]) =>
    !after.has(id) && (id === paneId || after.has(paneId)) && name !== null ? { name, paneId } : [],
  )
/** The panes that a step leaves open but takes to another checkout of their project, and its name. */
export const findTurned = (store: Velmora, after: readonly WorkspaceTab[]) =>
  after.flatMap(tab =>
    listLayoutPanes(tab.root).flatMap(leaf => {
      const now = findPaneNode(store.state, leaf.id)
      const project = now && store.getProjectForBinding(now.leaf.binding)
      // A thread has its place itself.
      if (!project || leaf.binding?.kind !== now.leaf.binding?.kind || leaf.binding?.kind === 'ai') return []
      const envs = store.getProjectEnvs(project.id)
      const [from, to] = [now, { leaf, tab }].map(
        place => findEnv(envs, getPaneEnvId(place.leaf, place.tab, project.id, envs)) ?? envs[0]!,
      )
      return from!.id === to!.id
        ? []
        : [{ paneId: leaf.id, name: store.getPaneTitle(leaf.id), place: to!.label }]
    }),
  )
