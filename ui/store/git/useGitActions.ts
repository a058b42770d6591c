import type { GitRepoSnapshot, GitRepoSummary } from '@shared/contract/git.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import type { GitOutcome } from './git-mutations.ts'
import { useVelmora } from '../useVelmora.ts'

const counted = (count: number, word: string) => `${count} ${word}${count === 1 ? '' : 's'}`
type Told = Pick<Toast, 'title' | 'description'>

/** The git commands that a person starts by hand. One toast tells how each ended. */
export interface GitActions {
  initRepository: (projectId: string) => Promise<void>
  undoLastCommit: (projectId: string) => Promise<void>
  amendLastCommit: (projectId: string) => Promise<void>
  /** True when it was applied without conflicts. */
  cherryPickCommit: (projectId: string, sha: string) => Promise<boolean>
  /** These are true when anything was moved. */
  pull: (projectId: string) => Promise<boolean>
  pullWithRebase: (projectId: string) => Promise<boolean>
  push: (projectId: string) => Promise<boolean>
  sync: (projectId: string) => Promise<boolean>
  fetch: (projectId: string) => Promise<boolean>
}

export function useGitActions(): GitActions {
  const store = useVelmora()
  const toasts = useToastQueue()
  const summaryOf = (id: string): GitRepoSummary | undefined => store.getGitRepoSnapshot(id)?.summary
  const nameOf = (id: string) => store.getProjectById(id)?.name ?? 'project'
  /** Read anew: somebody may have committed in a terminal since. */
  const readLastCommit = async (id: string) => {
    const left = { includeBranches: false, includeWorktrees: false }
    return (await store.refreshGitProject(id, { force: true, ...left }))?.recentCommits[0]
  }
  const tell = (color: Toast['color'], icon: string, title: string, description?: string) =>
    toasts.add({ color, icon: `i-lucide-${icon}`, title, ...(description && { description }) })

  /** What moved is read from the repository before and after: the counts known before may be old. */
  async function runRemote(
    projectId: string,
    command: (id: string, options: { silent: true }) => Promise<GitOutcome<GitRepoSnapshot | null>>,
    icon: string,
    texts: {
      failed: string
      nothing: Told
      done: (before: GitRepoSummary | undefined, after: GitRepoSummary | undefined) => Told | null
    },
  ): Promise<boolean> {
    const before = summaryOf(projectId)
    const outcome = await command(projectId, { silent: true })
    if (outcome.status === 'unsent') return false
    if (outcome.status === 'failed') {
      tell('error', icon, texts.failed, outcome.message)
      return false
    }
    const done = texts.done(before, summaryOf(projectId))
    const { title, description } = done ?? texts.nothing
    toasts.add({ color: done ? 'success' : 'neutral', icon: `i-lucide-${icon}`, title, description })
    return done !== null
  }
  const hasMoved = (before?: GitRepoSummary, after?: GitRepoSummary) => before?.headSha !== after?.headSha
  const branchOf = (summary?: GitRepoSummary) => summary?.branch ?? 'HEAD'

  return {
    async initRepository(projectId: string): Promise<void> {
      try {
        await store.initGitRepository(projectId)
      } catch (error) {
        tell('error', 'circle-alert', 'Action failed', error instanceof Error ? error.message : String(error))
      }
    },
    async undoLastCommit(projectId: string): Promise<void> {
      const commit = await readLastCommit(projectId)
      if (!commit) {
        tell('warning', 'undo-2', 'Nothing to undo', `${nameOf(projectId)} has no commits yet.`)
        return
      }
      if (!(await store.undoLastGitCommit(projectId))) return
      store.state.git.pendingCommitMessageRestores[projectId] = commit.message ?? commit.subject
      tell(
        'success',
        'undo-2',
        'Undid last commit',
        `"${commit.subject}" was rewound — its changes are now staged.`,
      )
    },
    async amendLastCommit(projectId: string): Promise<void> {
      const commit = await readLastCommit(projectId)
      const staged = store.getGitWorktree(projectId)?.staged.length ?? 0
      if (!commit) {
        tell('warning', 'pencil', 'Nothing to amend', `${nameOf(projectId)} has no commits yet.`)
        return
      }
      if (!staged) {
        const hint = 'Stage some changes first, then amend to fold them into the last commit.'
        tell('warning', 'pencil', 'No staged changes', hint)
        return
      }
      if (await store.amendLastGitCommit(projectId))
        tell(
          'success',
          'pencil',
          'Amended last commit',
          `Folded ${counted(staged, 'file')} into "${commit.subject}".`,
        )
    },
    async cherryPickCommit(projectId: string, sha: string): Promise<boolean> {
      if (summaryOf(projectId)?.headSha === sha) {
        const text = 'The selected commit is already checked out at the branch tip.'
        tell('neutral', 'git-merge', 'Already at HEAD', text)
        return false
      }
      const result = await store.cherryPickGitCommit(projectId, sha)
      if (!result) return false
      if (result.status === 'conflicts') {
        const text = 'Resolve the conflicts, then continue from the banner.'
        tell('warning', 'git-merge', 'Cherry-pick paused on conflicts', text)
        return false
      }
      const branch = branchOf(summaryOf(projectId))
      tell('success', 'git-merge', 'Cherry-picked commit', `${sha.slice(0, 7)} was applied onto ${branch}.`)
      return true
    },
    pull: (projectId: string) =>
      runRemote(projectId, store.pullGitProject, 'download', {
        failed: 'Pull failed',
        nothing: {
          title: 'Already up to date',
          description: `${nameOf(projectId)} has no remote commits to pull.`,
        },
        done: (before, after) =>
          hasMoved(before, after)
            ? {
                title: 'Pulled from origin',
                description: before?.behind
                  ? `${counted(before.behind, 'commit')} merged into ${branchOf(after)}.`
                  : `${branchOf(after)} is up to date.`,
              }
            : null,
      }),
    pullWithRebase: (projectId: string) =>
      runRemote(projectId, store.pullGitProjectRebase, 'git-pull-request-arrow', {
        failed: 'Pull (rebase) failed',
        nothing: {
          title: 'Already up to date',
          description: `${nameOf(projectId)} has no remote commits to replay.`,
        },
        done: (before, after) =>
          hasMoved(before, after)
            ? {
                title: 'Pulled with rebase',
                description: `Local commits were replayed · now at ${branchOf(after)}.`,
              }
            : null,
      }),
    push: (projectId: string) =>
      runRemote(projectId, store.pushGitProject, 'upload', {
        failed: 'Push failed',
        nothing: {
          title: 'Nothing to push',
          description: `${nameOf(projectId)} is already in sync with origin.`,
        },
        done(before, after) {
          if (!before?.ahead && before?.upstream) return null
          const what = before?.ahead ? `${counted(before.ahead, 'commit')} pushed from ` : 'Published '
          return { title: 'Pushed to origin', description: `${what}${branchOf(after)}.` }
        },
      }),
    sync: (projectId: string) =>
      runRemote(projectId, store.syncGitProject, 'refresh-cw', {
        failed: 'Sync failed',
        nothing: {
          title: 'Already in sync',
          description: `${nameOf(projectId)} has no commits to pull or push.`,
        },
        done(before, after) {
          const parts = [
            hasMoved(before, after) &&
              (before?.behind ? `pulled ${counted(before.behind, 'commit')}` : 'pulled'),
            !!before?.ahead && `pushed ${counted(before.ahead, 'commit')}`,
            !before?.upstream && !!after?.upstream && `published ${branchOf(after)}`,
          ].filter(Boolean)
          return parts.length ? { title: 'Synced with origin', description: parts.join(' · ') } : null
        },
      }),
    fetch: (projectId: string) =>
      runRemote(projectId, store.fetchGitProject, 'download', {
        failed: 'Fetch failed',
        nothing: { title: 'Up to date', description: `${nameOf(projectId)} has no new commits on origin.` },
        done(before, after) {
          const count = Math.max(0, (after?.behind ?? 0) - (before?.behind ?? 0))
          return count
            ? { title: 'Fetched from origin', description: `${counted(count, 'new commit')} to pull.` }
            : null
        },
      }),
  }
}
