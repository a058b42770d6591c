/*
 * Feeds the inbox with items for the failed rows of scripts and terminals, and explains items that
 * have gone. A row's id is resolved to the statuses of the terminals it stands for. These go into
 * the item, and also tell whether a failure is merely hidden behind a running terminal.
 * Explanations use the status keys from the item's occurrence instead of the row.
 */
import type { PaneStatus } from '@shared/contract/terminals.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  getShellLocationKey,
  isShellLocationKey,
  shellLocationOf,
  stripEnvSuffix,
} from '@shared/workspace/runtime-keys.ts'
import { computed } from 'vue'
import type { ScriptsLeaf } from '@/model/explorer/scripts-tree.ts'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { buildScriptFailedItem, statusKeysOfOccurrence } from '@/model/inbox/script-items.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { paneStatusEntry } from '@/model/terminals/script-status.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

export function createScriptSource(store: Velmora): InboxSource {
  const { state } = store
  function statusesOf(key: string): PaneStatus[] {
    // The row of a folder may stand for several terminals, and that of a script for runs in several worktrees.
    if (isShellLocationKey(key))
      return Object.values(state.paneStatuses).filter(status => shellLocationOf(status.key) === key)
    // The suffix is dropped before comparing, so that runs of one script in different environments
    // all match its id.
    const inEnv = (status: PaneStatus) => scriptIdAliases(stripEnvSuffix(status.key)).includes(key)
    if (store.getScriptById(key)) return Object.values(state.paneStatuses).filter(inEnv)
    const status = paneStatusEntry(state, key)
    return status ? [status] : []
  }
  // The first source that knows the id wins: scripts, dashboards, the explorer's shell labels,
  // then the shell panes of all tabs. Null if none does.
  function labelOf(leafId: string): string | null {
    const script = store.getScriptById(leafId)
    if (script) return script.label
    const dashboard = state.data.dashboards.find(({ id }) => id === leafId)
    if (dashboard) return dashboard.name
    const own = state.explorer.shellLabels[leafId]
    if (own) return own
    const shells = state.tabs
      .flatMap(({ root }) => listLayoutPanes(root))
      .flatMap(({ binding }) => (binding?.kind === 'shell' ? binding : []))
    return shells.find(binding => getShellLocationKey(binding) === leafId)?.label ?? null
  }
  const itemOf = ({ id, projectIds, statusKeys }: ScriptsLeaf) =>
    buildScriptFailedItem({
      leafId: id,
      label: labelOf(id),
      projectId: projectIds[0] ?? null,
      statuses: statusKeys.flatMap(statusesOf),
    })
  const items = computed<readonly UndatedInboxItem[]>(before =>
    keepEqualItems(
      before,
      store.failedScriptLeaves.value.map(itemOf).filter(item => item !== null),
    ),
  )
  return {
    prefixes: ['script:'],
    items: () => items.value,
    isLoaded(key) {
      const leafId = key.replace('script:', '')
      // While something else runs in the same row, the failure isn't shown. Its item still exists.
      const isHidden =
        store.getRowStatus([leafId]) === 'running' &&
        statusesOf(leafId).some(({ displayStatus }) => displayStatus === 'failed')
      // Example: one terminal of a folder has failed and another keeps the row at "running". This
      // returns false then, although the statuses are known.
      return store.arePaneStatusesKnown.value && !isHidden
    },
    explain(item) {
      const keys = statusKeysOfOccurrence(item.occurrence)
      const now = keys.map(key => paneStatusEntry(state, key)?.displayStatus)
      // `every` is true for an empty list, so without the length check an occurrence without keys
      // would count as fixed. If one of two keys has no status any more, the result is "cleared".
      return now.length && now.every(status => status === 'succeeded') ? 'fixed' : 'cleared'
    },
  }
}
