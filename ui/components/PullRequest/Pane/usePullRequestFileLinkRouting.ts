/*
 * Registers the pane as a handler for links to files, so that a file changed by the bound pull
 * request can open in this pane. Both canHandle and handle go through findChangedPath, which looks
 * for the link in the diff that the store has. The registration ends with the Vue scope of the
 * caller.
 */
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import { getRelativePath } from '@shared/paths.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { onScopeDispose } from 'vue'
import { requirePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import type { OpenIntent } from '@/model/workspace/panes/open-intents.ts'
import { findPullRequestEnvId } from '@/store/pull-requests/pull-request-envs.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenHandlerRegistry } from '@/store/workspace/routing/open-handler-registry.ts'

export function usePullRequestFileLinkRouting(
  binding: () => PullRequestBinding | PullRequestDiffBinding | null,
): void {
  const scope = requirePaneScope()
  const store = useVelmora()
  const pulls = usePullRequests()

  /** Current path of the linked file; null if the pull request doesn't change it. */
  function findChangedPath(intent: OpenIntent): string | null {
    const bound = binding()
    if (!bound || intent.kind !== 'openFile' || intent.location?.projectId !== bound.projectId) return null
    // Diff paths are compared relative to the project root: /shop/src/a.ts under the root /shop is
    // looked up as src/a.ts.
    const wanted = getRelativePath(intent.link.path, intent.location.rootPath)
    // Without a diff the list is empty, so the pane declines the link.
    const files =
      pulls.getPullRequestDiff(bound.projectId, boundPullRequestId(store.state, bound))?.files ?? []
    // A link to the former name of a renamed file matches too, and the caller then gets the
    // current name.
    const found = files.find(file => file.path === wanted || file.previousPath === wanted)
    return found?.path ?? null
  }

  const remove = useOpenHandlerRegistry().register(scope.paneId, {
    handlerId: 'pullRequestChanges',
    kinds: ['openFile'],
    paneId: scope.paneId,
    // As getters, these are read at each access and don't freeze the values from the time of
    // registration.
    get tabId() {
      return scope.tabId
    },
    get label() {
      return store.getPaneTitle(scope.paneId)
    },
    get detail() {
      const bound = binding()
      return bound ? `${bound.repoFullName}#${bound.number}` : ''
    },
    env() {
      const bound = binding()
      const envId = bound && findPullRequestEnvId(bound.projectId, boundPullRequestId(store.state, bound))
      const env = envId && store.getProjectEnvs(bound.projectId).find(({ id }) => id === envId)
      return env ? { projectId: bound.projectId, envId: env.id, rootPath: env.rootPath } : null
    },
    canHandle: intent => findChangedPath(intent) !== null,
    handle(intent) {
      // Looked up again, since the diff may have changed after canHandle was asked. The check of
      // the kind lets TypeScript narrow the intent for link.line.
      const path = findChangedPath(intent)
      if (!path || intent.kind !== 'openFile') return false
      store.applyPullRequestOpenOptions(scope.paneId, { path, line: intent.link.line })
      return true
    },
  })
  onScopeDispose(remove)
}
