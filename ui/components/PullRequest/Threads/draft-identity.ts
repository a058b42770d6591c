/*
 * Builds the path under which a pull request's drafts are stored and shares it with descendant
 * components. The path is computed from getters at each call, so it follows a change of project or
 * pull request.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { CommentTarget } from '@shared/pull-requests/reactions.ts'
import { computed, type ComputedRef, getCurrentInstance, inject, type InjectionKey, provide } from 'vue'
import type { DraftPath } from '@/store/workspace/drafts/workspace-drafts.ts'

const KEY: InjectionKey<() => DraftPath> = Symbol('pull-request-draft-identity')

export function providePullRequestDraftIdentity(
  projectId: () => string | null,
  pullId: () => PullRequestId | null,
): () => DraftPath {
  const identity = (): DraftPath => ['pull-request', projectId(), pullId()]
  // Vue's `provide` needs a component instance. Elsewhere the caller still gets the returned
  // function.
  if (getCurrentInstance()) provide(KEY, identity)
  return identity
}
export function usePullRequestDraftIdentity(): ComputedRef<DraftPath> {
  const identity = getCurrentInstance() ? inject(KEY, null) : null
  // Without a provider, the path is just the general prefix.
  return computed((): DraftPath => identity?.() ?? ['pull-request'])
}
/** Path under which all drafts for a comment are stored. */
export const commentDraftPath = (identity: DraftPath, { kind, id }: CommentTarget): DraftPath => [
  ...identity,
  'comment',
  kind,
  id,
]
