import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import { shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { recordError } from '../app/app-log.ts'
import { askConfirmation, type ConfirmationOptions } from '../app/confirmation.ts'
import { keepText } from '../app/kept-texts.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { whileLoading } from '../app/while-loading.ts'
import { runWithWorktreeSpaceCheck } from '../disk-space/worktree-space-check.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { EnvSwitching } from '../workspace/projects/env-switching.ts'
import { createCwdRevisionReader, markGitWorktreeChanged } from './cwd-revisions.ts'
import { forgetMergePreviews } from './linked-worktrees.ts'
import { addWorktree } from './new-worktrees.ts'
import { readCommitMessage } from './sent-commit-messages.ts'

export interface WorktreeEnvsSlice {
  refreshProjectEnvs: (projectId: string) => Promise<void>
  /** Reloads the state of the project's own folder, but not the list of worktrees. Enough if only files have changed. */
  refreshProjectCheckout: (projectId: string) => Promise<void>
  /** Reloads the worktrees of all projects for which a tab uses one. */
  loadUsedEnvs: () => Promise<void>
  applyLinkedWorktrees: (projectId: string, worktrees: GitLinkedWorktree[]) => void
  /** Creates a worktree. Resolves to its id, or to null on failure, after showing the error. */
  createEnvWorktree: (
    projectId: string,
    name: string,
    options?: {
      /**
       * The branch on which the worktree is based, and into which it is merged later. By default the project's current branch.
       */
      targetBranch?: string | null
    },
  ) => Promise<string | null>
  renameEnvWorktree: (projectId: string, worktreePath: string, name: string) => Promise<boolean>
  /** Deletes a worktree. Asks first if work would be lost or stopped, and always if `name` is given, as for a menu item. */
  deleteGitWorktree: (projectId: string, worktreePath: string, name?: string) => Promise<boolean>
}

/** The question before deleting a worktree whose state can't be read. */
export const UNVERIFIED: ConfirmationOptions = {
  title: 'Delete worktree?',
  description:
    'The worktree state could not be verified, so it may still contain uncommitted or unmerged work. Delete the worktree anyway? This cannot be undone.',
  confirmLabel: 'Delete Worktree',
  cancelLabel: 'Cancel',
  confirmColor: 'error',
}

const PLAIN: ConfirmationOptions = {
  title: 'Delete environment',
  confirmLabel: 'Delete',
  confirmColor: 'error',
}

/** The question while it is still unknown whether deleting the worktree would lose work. */
const LOOKING: ConfirmationOptions = {
  ...PLAIN,
  title: 'Delete worktree?',
  confirmLabel: 'Delete worktree',
  isPending: true,
}
/** If the worktree's state is read within this time, in milliseconds, no placeholder is shown. */
const QUICK_MS = 300
const wait = (ms: number) => new Promise<void>(done => void setTimeout(done, ms))
const lookingInto = (name: string) => `Looking whether work in “${name}” would be lost…`

export function createWorktreeEnvsSlice(
  state: AppState,
  store: Pick<TabOperations, 'closeDeletedGitWorktreeTabs'> &
    Pick<ProjectResolvers, 'getProjectById'> &
    Pick<ProjectEnvs, 'getProjectEnvs'> &
    Pick<EnvSwitching, 'leaveRemovedEnvs'>,
): WorktreeEnvsSlice & { publishLinkedWorktrees: typeof publish } {
  const { git } = state
  const fail = (error: unknown, what?: string) => recordError(state, 'git', error, { what })
  const reading = new Map<string, Promise<void>>()
  const reader = createCwdRevisionReader()

  function publish(projectId: string, worktrees: GitLinkedWorktree[]): void {
    const former = store.getProjectEnvs(projectId)
    const left = git.linkedWorktrees[projectId]?.filter(({ path }) =>
      worktrees.every(now => now.path !== path),
    )
    git.linkedWorktrees[projectId] = worktrees
    store.leaveRemovedEnvs(projectId, former)
    for (const { path } of left ?? []) {
      // A removed worktree may have unsent commit messages. The one of a running merge isn't kept, only the next one.
      const words = readCommitMessage(git, linkedWorktreeKey(projectId, path)).next.trim()
      if (words) keepText(state, words)
    }
  }
  function publishChange(projectId: string, worktrees: GitLinkedWorktree[]): void {
    const path = store.getProjectById(projectId)?.path
    // Running reads may still return the old list. This makes them outdated.
    if (path) markGitWorktreeChanged(path)
    publish(projectId, worktrees)
  }
  function upsert(projectId: string, worktree: GitLinkedWorktree): void {
    const known = git.linkedWorktrees[projectId] ?? []
    const isKnown = known.some(({ path }) => path === worktree.path)
    publishChange(
      projectId,
      isKnown
        ? known.map(other => (other.path === worktree.path ? worktree : other))
        : addWorktree(known, worktree),
    )
  }

  async function read(projectId: string): Promise<void> {
    const cwd = store.getProjectById(projectId)?.path
    if (!cwd || state.missingProjectIds.includes(projectId)) return
    const isCurrent = createStaleResultGuard(state)
    try {
      // A task may get a worktree while the list is being requested. The reader then repeats the request, because the old list
      // lacks that worktree.
      await reader.run(projectId, cwd, {
        async read() {
          const checkout = await invokeBackend('get_git_status', { cwd })
          return { checkout, worktrees: checkout && (await invokeBackend('list_git_worktrees', { cwd })) }
        },
        publish({ checkout, worktrees }) {
          if (!isCurrent() || !store.getProjectById(projectId)) return
          git.checkouts[projectId] = checkout
          // If the list can't be read, the known worktrees stay. They would otherwise seem to be deleted.
          if (worktrees) publish(projectId, worktrees)
        },
      })
    } catch (error) {
      recordError(state, 'git', error, { silent: true })
    }
  }
  function refreshProjectEnvs(projectId: string): Promise<void> {
    const running = reading.get(projectId)
    if (running) return running
    const call = read(projectId).finally(() => reading.delete(projectId))
    reading.set(projectId, call)
    return call
  }

  const isBusy = (envId: string) =>
    Object.values(state.paneStatuses).some(
      ({ key, displayStatus }) => key.endsWith(`@env:${envId}`) && displayStatus === 'running',
    )

  return {
    publishLinkedWorktrees: publish,
    applyLinkedWorktrees: publishChange,
    refreshProjectEnvs,
    async refreshProjectCheckout(projectId) {
      const cwd = store.getProjectById(projectId)?.path
      if (!cwd || !git.checkouts[projectId]) return
      const isCurrent = createStaleResultGuard(state)
      const checkout = await invokeBackend('get_git_status', { cwd }).catch(() => null)
      if (checkout && isCurrent() && git.checkouts[projectId]) git.checkouts[projectId] = checkout
    },
    async loadUsedEnvs() {
      const used = new Set(
        state.tabs.flatMap(({ activeEnvByProject }) => Object.keys(activeEnvByProject ?? {})),
      )
      for (const projectId of used) await refreshProjectEnvs(projectId)
    },
    async createEnvWorktree(projectId, name, { targetBranch = null } = {}) {
      const cwd = store.getProjectById(projectId)?.path
      if (!cwd) return null
      try {
        const worktree = await runWithWorktreeSpaceCheck(state, projectId, allowance =>
          invokeBackend('create_git_worktree', {
            cwd,
            threadId: null,
            nameHint: name,
            targetBranch,
            parentDir: state.settings.gitWorktreeParentDirectory || null,
            ...allowance,
          }),
        )
        upsert(projectId, worktree)
        return worktreeEnvId(worktree.path)
      } catch (error) {
        fail(error)
        return null
      }
    },
    async renameEnvWorktree(projectId, worktreePath, name) {
      const projectCwd = store.getProjectById(projectId)?.path
      if (!projectCwd) return false
      try {
        const request = { projectCwd, worktreePath, name, onlyIfUnnamed: false }
        const worktree = await invokeBackend('set_git_worktree_name', request)
        if (worktree) upsert(projectId, worktree)
        return worktree !== null
      } catch (error) {
        fail(error, 'Could not rename the worktree')
        return false
      }
    },
    async deleteGitWorktree(projectId, worktreePath, name) {
      const projectCwd = store.getProjectById(projectId)?.path
      if (!projectCwd) return false
      const request = { projectCwd, worktreePath }
      const envId = worktreeEnvId(worktreePath)
      const readQuestion = () =>
        invokeBackend('get_git_worktree_delete_confirmation', request).catch(() => UNVERIFIED)
      const running = () =>
        isBusy(envId)
          ? { ...PLAIN, description: 'What runs in this worktree is stopped, and its folder is deleted.' }
          : null
      const plain = name
        ? { ...PLAIN, description: `Delete the “${name}” worktree? No work in it would be lost.` }
        : null
      let question: ConfirmationOptions | null = null
      const shown = shallowRef<ConfirmationOptions | null>(null)
      const reading = readQuestion().then(found => {
        question = found
        const now = found ?? running() ?? plain
        // If the question is already visible, its button keeps its text, so that nothing moves under the pointer.
        shown.value = now && shown.value ? { ...now, confirmLabel: LOOKING.confirmLabel } : now
      })
      // Reading a large repository takes seconds. The question opens immediately, and is completed later.
      await (name ? Promise.race([reading, wait(QUICK_MS)]) : reading)
      if (name) shown.value ??= { ...LOOKING, description: lookingInto(name) }
      while (shown.value) {
        // Without a name, the deletion follows a merge, so the question comes unexpectedly. A click beside it then doesn't count
        // as an answer.
        const asked = { ...shown.value, needsAnswer: !name }
        if ((await askConfirmation(asked, () => shown.value)) !== true) return false
        // If the worktree has changed while the question was open, the person is asked again.
        const now = await readQuestion()
        if (!now || now.description === shown.value.description) break
        question = shown.value = now
      }
      try {
        const unasked = !question
        const key = linkedWorktreeKey(projectId, worktreePath)
        const { worktrees } = await whileLoading(git.busyWorktreeKeys, key, async () => {
          // Ends the worktree's terminals, because a program that still writes into the folder would prevent its deletion. Some need
          // minutes to save.
          await invokeBackend('release_env_terminal_runtimes', { envId })
          return await invokeBackend('delete_git_worktree', { ...request, unasked })
        })
        // A new worktree may be created at the same path. It must not get the cached data of the old one.
        delete git.linkedWorktreeSnapshots[key]
        forgetMergePreviews(git, projectId, worktreePath)
        publishChange(projectId, worktrees)
        store.closeDeletedGitWorktreeTabs(worktreePath)
        return true
      } catch (error) {
        fail(error, 'Could not delete the worktree')
        await refreshProjectEnvs(projectId)
        return false
      }
    },
  }
}
