import { PROJECT_FOLDER_HAS, WOULD_CONFLICT } from '@shared/errors.ts'
import { findEnv, LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
import { isWriting } from '@/platform/hand.ts'
import type { Velmora } from '../useVelmora.ts'
import { showEnvTerminal } from '../workspace/panes/open-env-terminal.ts'
import { mayMoveCheckout } from './agent-at-work.ts'
import { doInTurn } from './orders-in-turn.ts'

interface RefusedMerge {
  projectId: string
  envId: string
  target: string | null
  /** For what isn't committed in the worktree: a merge commits that first. */
  message: string
  only?: readonly string[]
}

/** Merges the other way round, in the worktree, and shows the conflicts there. */
async function settleConflicts(store: Velmora, { envId, message, only, projectId, target }: RefusedMerge) {
  const project = store.getProjectById(projectId)
  const path = findEnv(store.getProjectEnvs(projectId), envId)?.worktree?.path
  if (!project || !path || !target) return
  await store.refreshGitLinkedWorktree(projectId, path)
  const { staged = [], summary, unstaged = [] } = store.getGitLinkedWorktreeSnapshot(projectId, path) ?? {}
  const name = summary?.branch ?? 'the worktree'
  const question = { title: `Merge ${target} into ${name}?`, goesOn: 'with the merged files' }
  const isBegun = !!summary?.operation
  if (
    !isBegun &&
    !(await mayMoveCheckout(projectId, { ...question, confirmLabel: 'Merge', at: [path, 'there'] }))
  )
    return
  const opened = store.openGitWorktreePaneInDedicatedTab(projectId, project.path, path, name)
  /** Who has gone on to something else meanwhile finds the way to them in that pane. */
  const settle = async ([first]: readonly string[]) => {
    const isStillThere = (await opened)?.paneId === store.activePaneId.value && !isWriting()
    if (first && isStillThere) await store.openGitConflictEditor(projectId, path, first)
  }
  if (isBegun) return settle(summary!.operation!.conflictedPaths)
  const isClean = !staged.length && !unstaged.length
  const commit = isClean ? null : { message, autoStageAll: !staged.length, only }
  await doInTurn(path, () =>
    store.mergeIntoGitWorktree(projectId, path, target, { commit, onConflicts: settle }),
  )
}

/** Leads to where one can settle what a merge was refused for: to its conflicts, or to a terminal in the folder that the refusal names. */
export function settleRefusal(
  refusal: string,
  merge: RefusedMerge,
): { label: string; icon: string; open: (store: Velmora) => unknown } {
  const { envId, projectId } = merge
  if (refusal.startsWith(WOULD_CONFLICT))
    return {
      label: 'Settle the conflicts',
      icon: 'i-lucide-git-merge',
      open: store => settleConflicts(store, merge),
    }
  const [, path] = /is checked out, in (.+)\.$/.exec(refusal) ?? []
  const isElsewhere = path !== undefined || refusal.startsWith(PROJECT_FOLDER_HAS)
  return {
    label: isElsewhere ? 'Open terminal there' : 'Open terminal in the worktree',
    icon: 'i-lucide-square-terminal',
    open(store) {
      const isWorktree = path && findEnv(store.getProjectEnvs(projectId), worktreeEnvId(path))
      const elsewhere = isWorktree ? worktreeEnvId(path) : LOCAL_ENV_ID
      showEnvTerminal(store, projectId, isElsewhere ? elsewhere : envId)
    },
  }
}
