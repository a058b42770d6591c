import type { BrowserViewKind } from '@shared/browser-views.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { artifactUrl } from '@/model/library/artifact-types.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { state } from '../app/state.ts'
import { activeBrowserViewId, browserViewStates, ensureBrowserView } from './browser-views.ts'

export interface BrowserTarget {
  tabId: string
  paneId: string
  browserId: string
  url: string
  label?: string
  partition: BrowserViewKind
  artifactId?: string
}

export function collectBrowserTargets(): BrowserTarget[] {
  return allTabs(state).flatMap(({ id: tabId, root }) =>
    listLayoutPanes(root).flatMap(({ binding, id: paneId }): BrowserTarget[] => {
      if (binding?.kind === 'browser') {
        const { browserId, label, url } = binding
        return [{ tabId, paneId, browserId, url, label, partition: 'browser' }]
      }
      if (binding?.kind !== 'artifact') return []
      const { artifactId, label } = binding
      const browserId = getBindingRuntimeKey(binding, paneId)
      const url = artifactUrl(artifactId)
      return [{ tabId, paneId, browserId, url, label, partition: 'artifact', artifactId }]
    }),
  )
}

/** Returns the web page that this agent used last, or else the active one. The user may be looking at another page by now. */
export const lastUsedTarget = (
  targets: readonly BrowserTarget[],
  ofAgent: string | undefined,
): BrowserTarget | undefined =>
  targets.find(({ browserId }) => browserId === ofAgent) ??
  targets.find(({ browserId }) => browserId === activeBrowserViewId.value)

/** Finds the web page on which a tool acts: the one that the agent names, the one that it used last, or the only one. */
export async function resolveBrowserTarget(
  {
    api,
    lastTarget,
    onTarget,
  }: {
    api: BrowserViewApi
    lastTarget?: string
    onTarget: (browserId: string) => void
  },
  browserId: string | undefined,
): Promise<BrowserTarget> {
  const targets = collectBrowserTargets()
  const target = browserId
    ? targets.find(one => one.browserId === browserId)
    : (lastUsedTarget(targets, lastTarget) ?? (targets.length === 1 ? targets[0] : undefined))
  if (!target) {
    if (browserId) throw new Error(`No open browser pane has id ${browserId}; call browser_list`)
    throw new Error(
      targets.length
        ? 'Several browsers are open; pass a browser_id from browser_list'
        : 'No browser pane is open; call browser_open first',
    )
  }
  // If the pane wasn't shown since the start, its page isn't loaded yet. It is loaded now, but stays hidden.
  if (!browserViewStates.has(target.browserId))
    await ensureBrowserView(api, target.browserId, target.url, target.partition)
  onTarget(target.browserId)
  return target
}
