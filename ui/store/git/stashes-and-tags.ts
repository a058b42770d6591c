import type { GitStash, GitTag } from '@shared/contract/git.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { type GitMutations, isDone, valueOf } from './git-mutations.ts'
import type { GitStoreContext } from './git-store-context.ts'

type Stashes = Promise<GitStash[] | null>
type Tags = Promise<GitTag[] | null>

export interface GitStashesAndTags {
  getGitStashes: (projectId: string) => GitStash[]
  refreshGitStashes: (projectId: string) => Promise<GitStash[]>
  createGitStash: (projectId: string, options?: { message?: string; includeUntracked?: boolean }) => Stashes
  applyGitStash: (projectId: string, stashId: string) => Stashes
  popGitStash: (projectId: string, stashId: string) => Stashes
  dropGitStash: (projectId: string, stashId: string) => Stashes
  getGitTags: (projectId: string) => GitTag[]
  refreshGitTags: (projectId: string) => Promise<GitTag[]>
  createGitTag: (projectId: string, tag: { name: string; sha: string; message?: string | null }) => Tags
  deleteGitTag: (projectId: string, name: string) => Tags
  pushGitTag: (projectId: string, name: string) => Promise<boolean>
  deleteGitRemoteTag: (projectId: string, name: string) => Promise<boolean>
}

export function createGitStashesAndTags(
  context: GitStoreContext,
  { mutateProject }: GitMutations,
): GitStashesAndTags {
  const { state, captureScope, fail } = context
  const { git } = state
  const getGitStashes = (projectId: string) => git.stashes[projectId] ?? []
  const getGitTags = (projectId: string) => git.tags[projectId] ?? []

  async function read<T>(projectId: string, stored: T[], ask: (cwd: string) => Promise<T[]>): Promise<T[]> {
    const scope = captureScope(projectId)
    if (!scope || !hasBackend()) return stored
    return await ask(scope.path).catch((error: unknown) => {
      fail(error)
      return stored
    })
  }
  async function changeStashes(
    projectId: string,
    send: (cwd: string) => Promise<GitStash[]>,
    withWorktree = true,
  ): Stashes {
    const outcome = await mutateProject(projectId, send, {
      busy: git.mutatingStashProjectIds,
      refresh: stashes => {
        git.stashes[projectId] = stashes
        return { withWorktree }
      },
    })
    return valueOf(outcome)
  }
  const changeTags = (projectId: string, send: (cwd: string) => Promise<GitTag[]>, changesHere = true) =>
    mutateProject(projectId, send, {
      busy: git.mutatingTagProjectIds,
      refresh: tags => {
        git.tags[projectId] = tags
        return changesHere ? {} : null
      },
    })

  return {
    getGitStashes,
    async refreshGitStashes(projectId) {
      const ask = (cwd: string) => invokeBackend('list_git_stashes', { cwd })
      return (git.stashes[projectId] = await read(projectId, getGitStashes(projectId), ask))
    },
    createGitStash: (projectId, { message, includeUntracked = false } = {}) =>
      changeStashes(projectId, cwd =>
        invokeBackend('create_git_stash', { cwd, message: message?.trim() || null, includeUntracked }),
      ),
    applyGitStash: (projectId, stashId) =>
      changeStashes(projectId, cwd => invokeBackend('apply_git_stash', { cwd, stashId })),
    popGitStash: (projectId, stashId) =>
      changeStashes(projectId, cwd => invokeBackend('pop_git_stash', { cwd, stashId })),
    dropGitStash: (projectId, stashId) =>
      changeStashes(projectId, cwd => invokeBackend('drop_git_stash', { cwd, stashId }), false),
    getGitTags,
    async refreshGitTags(projectId) {
      const ask = (cwd: string) => invokeBackend('list_git_tags', { cwd })
      return (git.tags[projectId] = await read(projectId, getGitTags(projectId), ask))
    },
    async createGitTag(projectId, { name, sha, message }) {
      const request = { name, sha, message: message?.trim() || null }
      return valueOf(await changeTags(projectId, cwd => invokeBackend('create_git_tag', { cwd, ...request })))
    },
    async deleteGitTag(projectId, name) {
      return valueOf(await changeTags(projectId, cwd => invokeBackend('delete_git_tag', { cwd, name })))
    },
    async pushGitTag(projectId, name) {
      return isDone(await changeTags(projectId, cwd => invokeBackend('push_git_tag', { cwd, name }), false))
    },
    async deleteGitRemoteTag(projectId, name) {
      const send = (cwd: string) => invokeBackend('delete_git_remote_tag', { cwd, name })
      return isDone(await changeTags(projectId, send, false))
    },
  }
}
