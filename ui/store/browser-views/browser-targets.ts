import type { BrowserViewKind } from '@shared/browser-views.ts'
import { textMap } from '@shared/value-coercers.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { artifactUrl } from '@/model/library/artifact-types.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import type { BrowserViewApi } from '@/platform/guest-views.ts'
import { state } from '../app/state.ts'
import { browserViewStates, ensureBrowserView } from './browser-views.ts'

export interface BrowserTarget {
  tabId: string
  paneId: string
  browserId: string
  url: string
  title: string
  partition: BrowserViewKind
  artifactId?: string
}

export function collectBrowserTargets(): BrowserTarget[] {
  return allTabs(state).flatMap(({ id: tabId, root }) =>
    listLayoutPanes(root).flatMap(({ binding, id: paneId }): BrowserTarget[] => {
      if (binding?.kind !== 'browser' && binding?.kind !== 'artifact') return []
      const { label = '' } = binding
      const browserId = binding.kind === 'browser' ? binding.browserId : getBindingRuntimeKey(binding, paneId)
      const page = browserViewStates.get(browserId)
      const place = { tabId, paneId, browserId, title: page?.title || label }
      if (binding.kind === 'browser')
        return [{ ...place, url: page?.url || binding.url, partition: 'browser' }]
      const { artifactId } = binding
      return [{ ...place, url: page?.url || artifactUrl(artifactId), partition: 'artifact', artifactId }]
    }),
  )
}

const AGENT_PAGES = 'velmora:agentPages'
/**
 * By thread, the id of the page that its agent uses when it names none. This isn't stored with the panes, because the person may copy
 * them, or reopen closed ones.
 */
function readAgentPages(): Readonly<Record<string, string>> {
  try {
    return textMap(JSON.parse(localStorage.getItem(AGENT_PAGES) ?? '{}'))
  } catch {
    return {}
  }
}
/**
 * Returns the page that an agent uses when it names none: the one that it has opened or changed last. Never another one, because the
 * agent would click in a page of the person's.
 */
export function findAgentPage(threadId: string): BrowserTarget | undefined {
  const { [threadId]: own } = readAgentPages()
  return collectBrowserTargets().find(({ browserId }) => browserId === own)
}
/** Makes a page the one that an agent uses when it names none. */
export function giveAgentPage(threadId: string, browserId: string): void {
  const open = new Set(collectBrowserTargets().map(target => target.browserId))
  const others = Object.entries(readAgentPages()).filter(([, id]) => open.has(id))
  localStorage.setItem(AGENT_PAGES, JSON.stringify({ ...Object.fromEntries(others), [threadId]: browserId }))
}

/** Tells an agent why there is no page on which its tool could act, and how to get one. */
function explainMissingTarget(browserId: string | undefined, openPages: number): string {
  if (browserId) return `No open browser pane has id ${browserId}; call browser_list`
  if (!openPages) return 'No browser pane is open; call browser_open first'
  if (openPages > 1) return 'Several browsers are open; pass a browser_id from browser_list'
  return 'You have no browser pane open; call browser_open first, or pass a browser_id from browser_list'
}

/** Finds the page on which a tool acts: the one that the agent names, or else its own. */
export async function resolveBrowserTarget(
  {
    api,
    onTarget,
    threadId,
  }: { api: BrowserViewApi; threadId: string; onTarget: (browserId: string, isGiven: boolean) => void },
  browserId: string | undefined,
  /** Whether the agent goes on there when it names no page. Not if it only reads: its next click would land in the person's page. */
  isGiven: boolean,
): Promise<BrowserTarget> {
  const pages = collectBrowserTargets()
  const target = browserId ? pages.find(page => page.browserId === browserId) : findAgentPage(threadId)
  if (!target) throw new Error(explainMissingTarget(browserId, pages.length))
  // If the pane wasn't shown since the start, its page isn't loaded yet. It is loaded now, but stays hidden.
  if (!browserViewStates.has(target.browserId))
    await ensureBrowserView(api, target.browserId, target.url, target.partition)
  onTarget(target.browserId, isGiven)
  return target
}
