/*
 * Reads and changes a project's stashes and tags and keeps the latest lists in the shared git
 * state. Changes go through `mutateProject`, whose `refresh` callback stores the list that the
 * backend returns and raises a counter for the project. Refreshes go through `read` and compare
 * that counter before and after the request, so that a slow answer can't overwrite the result of a
 * newer change. Stashes and tags have separate counters, so a change to one doesn't discard a
 * running refresh of the other.
 */
import type { GitStash, GitTag } from '@shared/contract/git.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { type GitActionOptions, type GitMutations, isDone, valueOf } from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'

type Stashes = Promise<GitStash[] | null>
type Tags = Promise<GitTag[] | null>
type ChangeStash = (projectId: string, stashId: string, options?: GitActionOptions) => Stashes

export interface GitStashesAndTags {
  getGitStashes: (projectId: string) => GitStash[]
  refreshGitStashes: (projectId: string) => Promise<GitStash[]>
  createGitStash: (
    projectId: string,
    options?: GitActionOptions & { message?: string; includeUntracked?: boolean },
  ) => Stashes
  applyGitStash: ChangeStash
  popGitStash: ChangeStash
  dropGitStash: ChangeStash
  getGitTags: (projectId: string) => GitTag[]
  refreshGitTags: (projectId: string) => Promise<GitTag[]>
  createGitTag: (
    projectId: string,
    tag: { name: string; sha: string; message?: string | null },
    options?: GitActionOptions,
  ) => Tags
  deleteGitTag: (projectId: string, name: string, options?: GitActionOptions) => Tags
  pushGitTag: (projectId: string, name: string, options?: GitActionOptions) => Promise<boolean>
  deleteGitRemoteTag: (projectId: string, name: string, options?: GitActionOptions) => Promise<boolean>
}

export function createGitStashesAndTags(
  context: GitStoreContext,
  { mutateProject }: GitMutations,
): GitStashesAndTags {
  const { state, captureScope, fail, whileLoading } = context
  const { git } = state
  const getGitStashes = (projectId: string) => git.stashes[projectId] ?? []
  /** Count the changes of each project's stashes and tags. A list that was requested before the latest change is outdated. */
  const changes = new Map<string, number>()
  const tagChanges = new Map<string, number>()
  const getGitTags = (projectId: string) => git.tags[projectId] ?? []

  // Asks the backend for a list and marks the project as loading meanwhile. Falls back to `stored`
  // if the project has no scope, there is no backend or the request fails, so callers can store
  // the result without checking for errors.
  async function read<T>(
    projectId: string,
    loading: Set<string>,
    stored: T[],
    ask: (cwd: string) => Promise<T[]>,
  ): Promise<T[]> {
    const scope = captureScope(projectId)
    if (!scope || !hasBackend()) return stored
    const answer = ask(scope.path).catch((error: unknown) => {
      fail(error)
      return stored
    })
    return await whileLoading(loading, projectId, () => answer)
  }
  async function changeStashes(
    projectId: string,
    send: (cwd: string) => Promise<GitStash[]>,
    options: GitActionOptions & { withWorktree?: boolean } = {},
  ): Stashes {
    // `withWorktree` is meant for `refresh` below and is taken out, so that `mutateProject` gets
    // only its own options.
    const { withWorktree = true, ...told } = options
    const outcome = await mutateProject(projectId, send, {
      progress: git.mutatingStashProjectIds,
      ...told,
      refresh: stashes => {
        // The counter rises in the same step in which the list is stored. A refresh that began
        // earlier then finds a different number and leaves this list alone.
        changes.set(projectId, (changes.get(projectId) ?? 0) + 1)
        git.stashes[projectId] = stashes
        return { withWorktree }
      },
    })
    return valueOf(outcome)
  }
  // Counterpart of `changeStashes` for tags. It returns the raw outcome, because some callers want
  // the list and others only whether the command succeeded.
  const changeTags = (
    projectId: string,
    send: (cwd: string) => Promise<GitTag[]>,
    { changesHere = true, ...told }: GitActionOptions & { changesHere?: boolean } = {},
  ) =>
    mutateProject(projectId, send, {
      ...told,
      progress: git.mutatingTagProjectIds,
      changesFiles: false,
      refresh: tags => {
        tagChanges.set(projectId, (tagChanges.get(projectId) ?? 0) + 1)
        git.tags[projectId] = tags
        // With `changesHere` false, only the remote's tags have changed. The returned list is
        // still stored, but null is handed back instead of refresh options.
        return changesHere ? {} : null
      },
    })

  return {
    getGitStashes,
    async refreshGitStashes(projectId) {
      const ask = (cwd: string) => invokeBackend('list_git_stashes', { cwd })
      const { loadingStashesProjectIds: loading } = git
      // A second call during a request doesn't send another one. It resolves at once to the list
      // known so far, which may be older than the answer on its way.
      if (loading.has(projectId)) return getGitStashes(projectId)
      const before = changes.get(projectId)
      const stashes = await read(projectId, loading, getGitStashes(projectId), ask)
      // If the counter was 1 at the request and a stash is dropped meanwhile, it is now 2 and the
      // answer is ignored. Before the first change both values are undefined, which counts as
      // equal.
      if (changes.get(projectId) === before) git.stashes[projectId] = stashes
      return getGitStashes(projectId)
    },
    createGitStash: (projectId, { message, includeUntracked = false, ...options } = {}) =>
      changeStashes(
        projectId,
        cwd => invokeBackend('create_git_stash', { cwd, message: message?.trim() || null, includeUntracked }),
        options,
      ),
    applyGitStash: (projectId, stashId, options) =>
      changeStashes(projectId, cwd => invokeBackend('apply_git_stash', { cwd, stashId }), options),
    popGitStash: (projectId, stashId, options) =>
      changeStashes(projectId, cwd => invokeBackend('pop_git_stash', { cwd, stashId }), options),
    // Dropping a stash doesn't touch the files. `withWorktree` comes after the caller's options,
    // so they can't turn it on again.
    dropGitStash: (projectId, stashId, options) =>
      changeStashes(projectId, cwd => invokeBackend('drop_git_stash', { cwd, stashId }), {
        ...options,
        withWorktree: false,
      }),
    getGitTags,
    async refreshGitTags(projectId) {
      const ask = (cwd: string) => invokeBackend('list_git_tags', { cwd })
      const { loadingTagsProjectIds: loading } = git
      const before = tagChanges.get(projectId)
      const tags = await read(projectId, loading, getGitTags(projectId), ask)
      if (tagChanges.get(projectId) === before) git.tags[projectId] = tags
      return getGitTags(projectId)
    },
    async createGitTag(projectId, { name, sha, message }, options) {
      const request = { name, sha, message: message?.trim() || null }
      return valueOf(
        await changeTags(projectId, cwd => invokeBackend('create_git_tag', { cwd, ...request }), options),
      )
    },
    async deleteGitTag(projectId, name, options) {
      return valueOf(
        await changeTags(projectId, cwd => invokeBackend('delete_git_tag', { cwd, name }), options),
      )
    },
    // Resolves to a boolean, because the push leaves the local tags unchanged and a list would
    // tell the caller nothing new.
    async pushGitTag(projectId, name, options) {
      return isDone(
        await changeTags(projectId, cwd => invokeBackend('push_git_tag', { cwd, name }), {
          ...options,
          changesHere: false,
        }),
      )
    },
    async deleteGitRemoteTag(projectId, name, options) {
      const send = (cwd: string) => invokeBackend('delete_git_remote_tag', { cwd, name })
      return isDone(await changeTags(projectId, send, { ...options, changesHere: false }))
    },
  }
}
