import type { BrowserViewKind } from '@shared/browser-views.ts'
import { bindLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { artifactUrl } from '@/model/library/artifact-types.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { state } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'
import { browserViewStates, ensureBrowserView } from './browser-views.ts'

export interface BrowserTarget {
  tabId: string
  paneId: string
  browserId: string
  url: string
  title: string
  partition: BrowserViewKind
  artifactId?: string
  /** The thread whose agent uses this page when it names none. */
  agentThreadId?: string
}

export function collectBrowserTargets(): BrowserTarget[] {
  return allTabs(state).flatMap(({ id: tabId, root }) =>
    listLayoutPanes(root).flatMap(({ binding, id: paneId }): BrowserTarget[] => {
      if (binding?.kind !== 'browser' && binding?.kind !== 'artifact') return []
      const { agentThreadId, label = '' } = binding
      const browserId = binding.kind === 'browser' ? binding.browserId : getBindingRuntimeKey(binding, paneId)
      const page = browserViewStates.get(browserId)
      const place = { tabId, paneId, browserId, title: page?.title || label, agentThreadId }
      if (binding.kind === 'browser')
        return [{ ...place, url: page?.url || binding.url, partition: 'browser' }]
      const { artifactId } = binding
      return [{ ...place, url: page?.url || artifactUrl(artifactId), partition: 'artifact', artifactId }]
    }),
  )
}

/**
 * Returns the page that an agent uses when it names none: the one that it has opened or named last. Never another one, because the
 * agent would click in a page of the person's.
 */
export const findAgentPage = (threadId: string): BrowserTarget | undefined =>
  collectBrowserTargets().find(({ agentThreadId }) => agentThreadId === threadId)

/** Makes a page the one that an agent uses when it names none. The pane's record says so, also after a reload of the window. */
export function giveAgentPage(threadId: string, browserId: string): void {
  const { updateLeaf } = useVelmora()
  for (const target of collectBrowserTargets()) {
    const isGiven = target.browserId === browserId
    if (isGiven === (target.agentThreadId === threadId)) continue
    updateLeaf(target.paneId, leaf => {
      const { binding } = leaf
      if (binding?.kind !== 'browser' && binding?.kind !== 'artifact') return leaf
      const { agentThreadId: _, ...page } = binding
      return bindLeaf(leaf, isGiven ? { ...page, agentThreadId: threadId } : page)
    })
  }
}

function listPages(): string {
  const pages = collectBrowserTargets().map(({ browserId, title, url }) => `${browserId} “${title}” ${url}`)
  return pages.length ? ['These are open:', ...pages].join('\n') : 'None is open.'
}

/** Finds the page on which a tool acts: the one that the agent names, or else its own. */
export async function resolveBrowserTarget(
  {
    api,
    onTarget,
    threadId,
  }: { api: BrowserViewApi; threadId: string; onTarget: (browserId: string) => void },
  browserId: string | undefined,
): Promise<BrowserTarget> {
  const target = browserId
    ? collectBrowserTargets().find(one => one.browserId === browserId)
    : findAgentPage(threadId)
  if (!target) {
    const missing = browserId ? `No open browser pane has id ${browserId}.` : 'You have no browser pane open.'
    throw new Error(`${missing} Call browser_open, or pass the browser_id of a page. ${listPages()}`)
  }
  // If the pane wasn't shown since the start, its page isn't loaded yet. It is loaded now, but stays hidden.
  if (!browserViewStates.has(target.browserId))
    await ensureBrowserView(api, target.browserId, target.url, target.partition)
  onTarget(target.browserId)
  return target
}
