import { type Failure, type FailureReason, toFailure } from '@shared/errors.ts'
import type { GitOperation } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { watch } from 'vue'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { useVelmora } from '../useVelmora.ts'
import { addAgentAtWork } from './agent-at-work.ts'
import { followCommand, tellFailure } from './command-news.ts'
import type { GitActionOptions } from './git-mutations.ts'
import { offerRemoteStop } from './offer-remote-stop.ts'
import { openProjectCommitPane } from './open-project-commit-pane.ts'
import { doInTurn, isRepeated, untilDone } from './orders-in-turn.ts'
import { findWayOut } from './way-out.ts'

interface GitOutcomeToasts {
  tell: (
    color: Toast['color'],
    icon: string,
    title: string,
    description?: string,
    actions?: Toast['actions'],
    /** Leads to what has to be done first, if no actions are given. */
    reason?: FailureReason,
  ) => void
  /** For what is done again until it works: the newest word about it takes the place of the one before. */
  tellLatest: (cwd: string, ...told: Parameters<GitOutcomeToasts['tell']>) => void
  /** Something waits until the person has settled its conflicts. */
  tellConflicts: (
    projectId: string,
    name: string,
    operation: GitOperation | null | undefined,
    /** What to do, in place of how much there is. */
    hint?: string,
  ) => void
  /** A folder went from one branch to another, or was there already. */
  tellSwitch: (before: string | null, now: string) => void
  /**
   * For what is done with the last commit or stash, which is only known once all is done that was asked for before: had that
   * failed, it would be another one.
   */
  inTurn: <T>(
    projectId: string,
    failure: { title: string; icon: string; worktreePath?: string | null },
    work: () => Promise<T>,
  ) => Promise<T | null>
  /** Runs a command in its turn, and tells why it failed if it did: then it gives null or false. */
  attempt: <T>(
    run: (options: Required<Pick<GitActionOptions, 'onFailure'>>) => Promise<T>,
    failure: {
      title: string
      fallback: string
      icon?: string
      /** The project in whose git pane it is told, too, as the person may have gone on; and the way to try again. */
      projectId?: string
      /** Where it is done, if not in the project's own folder. */
      worktreePath?: string | null
      again?: () => unknown
      /** The branch, commit or stash that it is done with: the same with another one is no repetition. */
      ref?: string
      /** It checks out another branch. */
      switches?: boolean
      /** Where it takes its turn, if not in the project's folder; null if it has it already. */
      turnIn?: string | null
      /** What waits for the project's remote, where the person can stop waiting. Nothing else waits for that. */
      remote?: { projectId: string; name: string }
    },
  ) => Promise<T>
}

/** What a remote was given can't be called back. */
export const STOPPED_AT_REMOTE = 'The remote may have taken it all the same. A fetch tells.'

/** In place of a title that says that something failed. */
export const withoutAnswer = (failed: string): string => failed.replace(/ failed$/, ' got no answer')

const latest = new Map<string, Toast['id']>()

/** The banner stands in the panes of the repository, none of which may be open. */
export const CONFLICTS_HINT = 'Resolve the conflicts, then continue from the banner.'

/** One toast tells how a command of a person ended. */
export function useGitOutcomeToasts(): GitOutcomeToasts {
  const store = useVelmora()
  const toasts = useToastQueue()
  const add = (
    cwd: string | undefined,
    ...[color, icon, title, description, given, reason]: Parameters<GitOutcomeToasts['tell']>
  ) => {
    const wayOut = cwd && color === 'error' ? findWayOut(store, cwd, reason) : null
    const actions = given ?? (wayOut && [{ label: wayOut.label, onClick: () => void wayOut.run() }])
    const toast: Partial<Toast> = {
      color,
      icon: `i-lucide-${icon}`,
      title,
      ...(description && { description }),
      // Over a narrow explorer the title would be cut short beside a button.
      ...(actions && { actions, ui: { title: 'whitespace-normal!' } }),
    }
    return cwd && color === 'error' ? tellFailure(cwd, toast) : toasts.add(toast)
  }
  const tell: GitOutcomeToasts['tell'] = (...told) => void add(undefined, ...told)
  const openChanges = (project: Project) => ({
    label: 'Open commit pane',
    onClick: () => void openProjectCommitPane(store, project),
  })
  return {
    tell,
    async inTurn(projectId, { title, icon, worktreePath }, work) {
      const cwd = worktreePath ?? store.getProjectById(projectId)?.path
      if (!cwd || isRepeated(cwd, title)) return null
      try {
        return await doInTurn(cwd, work, { needsAllBefore: true, what: title })
      } catch (error) {
        const { message, reason } = toFailure(error)
        add(cwd, 'error', icon, title, message, undefined, reason)
        return null
      }
    },
    tellLatest(cwd, ...told) {
      const before = latest.get(cwd)
      if (before !== undefined) toasts.remove(before)
      latest.set(cwd, add(cwd, ...told).id)
    },
    tellConflicts(projectId, name, operation, hint) {
      const project = store.getProjectById(projectId)
      const count = `${operation?.conflictedPaths.length ?? 0} file(s) need resolving.`
      const description = addAgentAtWork(projectId, hint ?? count)
      const actions = project ? [openChanges(project)] : undefined
      const told = add(undefined, 'warning', 'git-merge', `${name} paused on conflicts`, description, actions)
      // Whoever writes elsewhere would take it for done.
      toasts.update(told.id, { duration: 0 })
      const { conflictEditor } = store.state.git
      const stop = watch(
        () =>
          !store.getGitRepoSnapshot(projectId)?.summary.operation?.conflictedPaths.length ||
          // Who settles them has no use for it, and it would lie over their lines.
          (conflictEditor.open && conflictEditor.projectId === projectId),
        isKnown => {
          if (!isKnown) return
          stop()
          toasts.remove(told.id)
        },
      )
    },
    tellSwitch(before, now) {
      if (now === before) tell('neutral', 'git-branch', `Already on ${now}`)
      else tell('success', 'git-branch', `Switched to ${now}`, before ? `Was on ${before}.` : undefined)
    },
    async attempt(run, failure) {
      const { title, fallback, icon = 'git-branch', projectId, again, ref = '', remote, switches } = failure
      const { worktreePath } = failure
      let told = null as Failure | null
      const project = store.getProjectById(projectId ?? null)
      const cwd = worktreePath ?? project?.path
      const { turnIn = remote ? null : cwd } = failure
      const what = `${title} ${ref}`
      if (turnIn && isRepeated(turnIn, what)) return null as Awaited<ReturnType<typeof run>>
      const end = cwd ? followCommand(cwd, title.replace(/ failed$/, '')) : undefined
      const wait = remote && offerRemoteStop(remote.projectId, remote.name)
      async function work() {
        if (remote && cwd) await untilDone(cwd)
        // Stopped before anything was sent.
        if (wait?.isStopped()) return null as Awaited<ReturnType<typeof run>>
        wait?.begin()
        return await run({ onFailure: failure => (told ??= failure) })
      }
      const done = turnIn ? doInTurn(turnIn, work, { switches, what }) : work()
      const result = await done.finally(wait?.end)
      const isFailed = (result === null || result === false) && !wait?.isStopped()
      const { message, reason } = told ?? { message: fallback }
      const isUnanswered = reason === 'unanswered'
      // As a hook that took too long.
      const isStopped = reason === 'stopped'
      end?.(
        isFailed && !isUnanswered && !isStopped ? { message, reason } : null,
        again && [{ label: 'Try again', run: again }],
      )
      if (isFailed && isStopped)
        tell(
          'neutral',
          icon,
          title.replace(/ failed$/, ' stopped'),
          title.endsWith(' failed') ? undefined : message,
        )
      else if (isFailed && isUnanswered) tell('warning', icon, withoutAnswer(title), message)
      else if (isFailed) add(cwd, 'error', icon, title, message, undefined, reason)
      return result
    },
  }
}
