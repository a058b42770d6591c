import type { GitOperation } from '@shared/contract/git.ts'
import type { FailureReason } from '@shared/errors.ts'
import { branchLabel, findEnv, LOCAL_ENV_ID } from '@shared/project-envs.ts'
import { workTitle } from '@shared/work-title.ts'
import { until } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { listSeen, type SeenFiles } from '@/model/git/change-sections.ts'
import { isAtField } from '@/platform/hand.ts'
import type { Velmora } from '../useVelmora.ts'
import { showEnvTerminal } from '../workspace/panes/open-env-terminal.ts'
import { mayMoveCheckout } from './agent-at-work.ts'
import { openProjectCommitPane } from './open-project-commit-pane.ts'
import { doInTurn } from './orders-in-turn.ts'

interface RefusedMerge {
  projectId: string
  envId: string
  target: string | null
  /** Commit message for the worktree's uncommitted changes. They are committed before the merge. */
  message: string
}

const underWay = shallowReactive(new Map<string, GitOperation>())
/**
 * Returns the merge that runs in a worktree so that its conflicts can be resolved there. Null once git itself reports the merge.
 */
export const findMergeUnderWay = (worktreePath: string): GitOperation | null =>
  underWay.get(worktreePath) ?? null

function findWorktree(store: Velmora, { envId, projectId }: RefusedMerge) {
  const project = store.getProjectById(projectId)
  const worktree = findEnv(store.getProjectEnvs(projectId), envId)?.worktree
  if (!project || !worktree) return null
  const { branch, path } = worktree
  const name = branch ? branchLabel(branch) : 'the worktree'
  const open = () => store.openGitWorktreePaneInDedicatedTab(projectId, project.path, path, name)
  return { name, path, open }
}
/**
 * Merges the target branch into the worktree and opens the worktree's pane, where the conflicts can be resolved. The pane opens
 * before the merge ends, so that it doesn't interrupt later work.
 */
async function settleConflicts(store: Velmora, merge: RefusedMerge): Promise<void> {
  const { projectId, target } = merge
  const place = findWorktree(store, merge)
  if (!place || !target) return
  const { name, path } = place
  const { staged, unstaged } = store.getGitLinkedWorktreeSnapshot(projectId, path) ?? {}
  const seen = staged && unstaged && listSeen(staged, unstaged)
  const isRepeated = underWay.has(path)
  if (!isRepeated) underWay.set(path, { kind: 'merge', onto: target, conflictedPaths: [] })
  void place.open()
  if (isRepeated) return
  const merging = mergeTarget(store, merge, target, path, name, seen).finally(() => underWay.delete(path))
  function findConflict(): string | undefined {
    const shown = store.getPaneBinding(store.activePaneId.value ?? '')
    const isInFront = shown?.kind === 'gitWorktree' && shown.worktreePath === path
    const { operation } = store.getGitLinkedWorktreeSnapshot(projectId, path)?.summary ?? {}
    return isInFront ? operation?.conflictedPaths[0] : undefined
  }
  // Waits only until the pane knows the first conflict, because the merge only ends after a refresh.
  const conflict = await Promise.race([until(findConflict).toMatch(Boolean), merging.then(findConflict)])
  // Opens the first conflict in the editor, unless the person is typing.
  if (conflict && !isAtField()) void store.openGitConflictEditor(projectId, path, conflict)
  await merging
}
async function mergeTarget(
  store: Velmora,
  { message, projectId }: RefusedMerge,
  target: string,
  path: string,
  name: string,
  seen: SeenFiles | undefined,
): Promise<void> {
  await store.refreshGitLinkedWorktree(projectId, path)
  const { staged = [], summary, unstaged = [] } = store.getGitLinkedWorktreeSnapshot(projectId, path) ?? {}
  if (summary?.operation) return
  const question = { title: `Merge ${target} into ${name}?`, goesOn: 'with the merged files' }
  if (!(await mayMoveCheckout(projectId, { ...question, confirmLabel: 'Merge', at: [path, 'there'] }))) return
  const isClean = !staged.length && !unstaged.length
  const commit = isClean ? null : { message: workTitle(message), autoStageAll: !staged.length, ...seen }
  await doInTurn(path, () => store.mergeIntoGitWorktree(projectId, path, target, commit))
}

/** Reasons for a refused merge that are resolved in the commit pane. */
const IN_COMMIT_PANE: readonly unknown[] = [
  'unfinished',
  'unfinishedAtTarget',
  'changedFiles',
  'manyChangedFiles',
]
/**
 * Returns the button for a refused merge. It helps to resolve the conflicts, or opens the worktree or the folder where the target
 * branch is checked out.
 */
export function settleRefusal(
  reason: FailureReason | undefined,
  merge: RefusedMerge,
): { label: string; icon: string; open: (store: Velmora) => unknown } {
  const { envId, projectId, target } = merge
  if (reason === 'wouldConflict')
    return {
      label: 'Settle the conflicts',
      icon: 'i-lucide-git-merge',
      open: store => settleConflicts(store, merge),
    }
  if (reason === 'otherBranch')
    return {
      label: 'Open worktree',
      icon: 'i-lucide-split',
      open: store => findWorktree(store, merge)?.open(),
    }
  const isElsewhere = reason === 'unfinishedAtTarget' || reason === 'failedAtTarget'
  function findPlace(store: Velmora): string {
    if (!isElsewhere) return envId
    const isTarget = (branch?: string | null) => target !== null && branch === target
    const there = store.getProjectEnvs(projectId).find(({ worktree }) => isTarget(worktree?.branch))
    return there?.id ?? LOCAL_ENV_ID
  }
  if (IN_COMMIT_PANE.includes(reason))
    return {
      label: 'Open commit pane',
      icon: 'i-lucide-git-commit-vertical',
      open(store) {
        const project = store.getProjectById(projectId)
        return project && openProjectCommitPane(store, project, findPlace(store))
      },
    }
  return {
    label: isElsewhere ? 'Open terminal there' : 'Open terminal in the worktree',
    icon: 'i-lucide-square-terminal',
    open: store => showEnvTerminal(store, projectId, findPlace(store)),
  }
}
