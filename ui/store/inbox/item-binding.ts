/*
 * Finds the pane that belongs to an inbox item, from the item's source or, once the item has left
 * the inbox, from its key. A key is first turned back into a source, so both ways end in the same
 * lookup. Threads, scripts, pull requests and automations are checked against the current state,
 * while an extension's binding is built from the source alone. Nothing is opened or changed here.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  createAiBinding,
  createAutomationBinding,
  createExtensionBinding,
  createPackageShellBinding,
  createProjectShellBinding,
  createPullRequestBinding,
  createScriptBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import {
  type PullRequestId,
  pullRequestId,
  pullRequestNumber,
} from '@shared/pull-requests/pull-request-id.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey, getShellLocationKey, stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import { aiThreadSessionKey, threadIdOfInboxKey } from '@/model/ai/threads/session-keys.ts'
import { pullRequestKeyBase } from '@/model/app/keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { PR_INBOX_KEY_PATTERN } from '@/model/inbox/pull-request-entries.ts'
import type { Velmora } from '../store-slices.ts'

function threadBinding({ state }: Velmora, threadId: string): PaneBinding | null {
  const summary = state.aiThreadSummaries[threadId]
  if (!summary) return null
  const { cwd, projectRootPath, provider, title } = summary
  // Only a thread with an entry in `aiSessions` can supply a target. With just a summary, the
  // binding is made without one.
  const target = state.aiSessions[`ai:${threadId}`]?.target
  return createAiBinding(provider, cwd, title, threadId, { projectRootPath, ...(target && { target }) })
}

/**
 * `leafId` can name a script, a dashboard or the location of a shell. Open panes are searched
 * first, then scripts, dashboards and finally the shells of projects and their script groups.
 */
function scriptBinding(store: Velmora, leafId: string): PaneBinding | null {
  const { state } = store
  const shows = (binding: PaneBinding | null) =>
    (binding?.kind === 'script' && binding.scriptId === leafId) ||
    (binding?.kind === 'shell' && getShellLocationKey(binding) === leafId)
  // A pane without a runtime key has no status to look up, so it counts as not failed.
  const hasFailed = ({ binding, id }: { binding: PaneBinding | null; id: string }) => {
    const key = getBindingRuntimeKey(binding, id)
    return key !== null && store.getScriptDisplayStatus(key) === 'failed'
  }
  const open = state.tabs.flatMap(({ root }) => listLayoutPanes(root)).filter(({ binding }) => shows(binding))
  // Several open panes can show the same script, for example in different environments. A failed
  // one is preferred; otherwise the first in tab order is used.
  const shown = open.find(hasFailed) ?? open[0]
  if (shown) return shown.binding
  if (store.getScriptById(leafId)) {
    // A failed key can name an environment after the script's id. With `leafId` `dev` and the key
    // `dev@env:staging`, the slice starts at 3 + 5 = 8 and gives `staging`. For the plain key
    // `dev` the slice is empty, so `envId` is left out.
    const failed = store.listKeysWithStatus('failed').find(key => stripEnvSuffix(key) === leafId)
    const envId = failed?.slice(leafId.length + '@env:'.length)
    return { ...createScriptBinding(leafId), ...(envId && { envId }) }
  }
  const dashboard = state.data.dashboards.find(({ id }) => id === leafId)
  // A dashboard has many panes, so the failed one is wanted. If none has failed, the result is
  // null and the shells below aren't tried.
  if (dashboard) return listLayoutPanes(dashboard.root).find(hasFailed)?.binding ?? null
  const places = state.data.projects.flatMap(project => [
    createProjectShellBinding(project),
    ...project.scriptGroups.map(group => createPackageShellBinding(project, group)),
  ])
  return places.find(shows) ?? null
}

/**
 * Describes the pane in which the item can be handled. Null if there is no such pane, or if the item's subject no longer exists.
 */
export function inboxItemPaneBinding(
  store: Velmora,
  { source, title }: Pick<InboxItem, 'source' | 'title'>,
): PaneBinding | null {
  switch (source.kind) {
    case 'ai':
      return threadBinding(store, source.threadId)
    case 'script':
      return scriptBinding(store, source.leafId)
    case 'pullRequest': {
      const { projectId, pullId } = source
      const signals = store.state.pullRequests.signalsByProjectId[projectId]
      const project = store.getProjectById(projectId)
      // The id is built again from the project's current signals and compared with the item's.
      // Without this check, the same number could lead to a pull request of another repository.
      const number = pullRequestNumber(pullId)
      // A project that has got a remote to the original of its fork lists that repository's pull requests from then on.
      if (!signals || !project || pullRequestId({ ...signals, number }) !== pullId) return null
      const { forge, instance, repoFullName } = signals
      const fields = { projectId, cwd: project.path, repoFullName, number, label: title }
      return createPullRequestBinding({ ...(forge && { forge }), ...(instance && { instance }), ...fields })
    }
    case 'automation': {
      const automation = store.state.data.automations.find(({ id }) => id === source.automationId)
      return automation ? createAutomationBinding(automation.id, automation.projectId, automation.name) : null
    }
    case 'extension': {
      const { extensionId, paneId, projectId } = source
      return paneId
        ? createExtensionBinding({ extensionId, paneId, ...(projectId !== null && { projectId }) })
        : null
    }
    default:
      return null
  }
}

/** Describes the pane for an item that has left the inbox. Only the item's key is known. */
export function pastItemPaneBinding(store: Velmora, key: string, title: string): PaneBinding | null {
  const threadId = threadIdOfInboxKey(key)
  if (threadId)
    return inboxItemPaneBinding(store, {
      title,
      source: { kind: 'ai', threadId, sessionKey: aiThreadSessionKey(threadId) },
    })
  if (key.startsWith('script:'))
    return inboxItemPaneBinding(store, {
      title,
      source: { kind: 'script', leafId: key.slice('script:'.length) },
    })
  if (key.startsWith('automation:')) {
    // The colon after the id is needed: without it, automation `1` would also match a key that
    // belongs to `12`.
    const automation = store.state.data.automations.find(({ id }) => key.startsWith(`automation:${id}:`))
    // The lookup reads only `automationId`, so the run needn't be recovered from the key.
    const source = { kind: 'automation', automationId: automation?.id ?? '', executionId: '' } as const
    return inboxItemPaneBinding(store, { title, source })
  }
  const pullRequest = key.startsWith('pr:') && PR_INBOX_KEY_PATTERN.exec(key.slice('pr:'.length))?.[1]
  if (!pullRequest) return null
  const projectId = pullRequestKeyBase(pullRequest)
  // The rest after the project's id and the `#` is the pull request's id. If the project is `web`,
  // the slice starts at 3 + 1 = 4.
  const pullId = pullRequest.slice(projectId.length + 1) as PullRequestId
  return inboxItemPaneBinding(store, {
    title,
    source: { kind: 'pullRequest', projectId, pullId, htmlUrl: '' },
  })
}
