/*
 * Sets up tests that need a project on a fake backend, optionally with linked worktrees. The
 * caller supplies the worktree list, while the other git answers are fixed.
 */
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

export const worktree = (path: string): GitLinkedWorktree => ({
  path,
  folder: path,
  branch: 'velmora/fix',
  headSha: '',
  dirty: false,
  appManaged: true,
  prunable: false,
  targetBranch: null,
  displayName: null,
  awaitingName: false,
  threadId: null,
  pullRequest: null,
  pullRequestRepo: null,
  pullRequestPush: null,
  pullRequestBehind: false,
})
/**
 * Matches an environment of the page only if the test lists a worktree with exactly this path.
 */
export const fix = worktreeEnvId('/trees/fix')

/** Opens a page with the project "/shop" for a test. */
export async function openShop(
  listWorktrees: () => GitLinkedWorktree[],
): Promise<{ backend: FakeBackend; store: Velmora }> {
  const backend = new FakeBackend()
  // Serves as both the status and the snapshot's summary, so the two answers agree.
  const checkout = { branch: 'main', dirty: false, ahead: 0, behind: 0, rootPath: '/shop' }
  Object.assign(backend.answers, {
    get_git_status: () => checkout,
    get_git_repo_snapshot: () => ({ summary: checkout, recentCommits: [] }),
    list_git_worktrees: listWorktrees,
    release_env_terminal_runtimes: () => null,
    drop_terminal_pane: () => null,
  })
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  await store.refreshProjectEnvs('id:/shop')
  return { backend, store }
}

/** Opens a pane with a command of the project in a new tab. Returns the tab's id. */
export async function openCommand(store: Velmora): Promise<string> {
  const binding = { kind: 'customScript', command: 'make', cwd: '/shop/web' } as const
  // The pane carries the command "make", but opening it must not run it.
  await store.openPane({ binding, placement: { mode: 'newTab' }, effects: { autoRunCommand: 'never' } })
  // Relies on the pane's new tab being the active one once `openPane` has resolved.
  return store.activeTab.value!.id
}
