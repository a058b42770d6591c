import { type Failure, toFailure } from '@shared/errors.ts'
import type { GitOperation, GitOperationResult } from '@shared/contract/git.ts'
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
    /** The failed command's error. If no `actions` are given, the toast gets a button that resolves its cause. */
    failure?: Pick<Failure, 'reason' | 'transcript'>,
  ) => void
  /** Shows a toast that replaces the previous one for the same folder. For commands that are often repeated. */
  tellLatest: (cwd: string, ...told: Parameters<GitOutcomeToasts['tell']>) => void
  tellConflicts: (
    projectId: string,
    name: string,
    operation: GitOperation | null | undefined,
    /** Text to show instead of the number of files with conflicts. */
    hint?: string,
  ) => void
  /** Shows the result of a merge, rebase, cherry-pick or revert. Returns true if there were no conflicts. */
  tellOperation: (
    projectId: string,
    name: string,
    result: GitOperationResult | null,
    done: readonly [icon: string, title: string, description?: string],
    hint?: string,
  ) => boolean
  /** Reports a checkout. If `before` is the same branch, the toast says so. */
  tellSwitch: (before: string | null, now: string) => void
  /**
   * Runs a command on the last commit or stash after all queued commands. If one of those fails, the command isn't run, because
   * it would act on another commit.
   */
  inTurn: <T>(
    projectId: string,
    failure: { title: string; icon: string; worktreePath?: string | null },
    work: () => Promise<T>,
  ) => Promise<T | null>
  /**
   * Runs a git command after those that are already waiting, and shows an error if it fails. It then resolves to null or false.
   */
  attempt: <T>(
    run: (options: Required<Pick<GitActionOptions, 'onFailure'>>) => Promise<T>,
    failure: {
      title: string
      fallback: string
      icon?: string
      /** The project whose git pane lists the failure. `again` is called if the person wants to retry. */
      projectId?: string
      worktreePath?: string | null
      again?: () => unknown
      /** The branch, commit or stash on which the command acts. Pressing the same button again for another one isn't ignored. */
      ref?: string
      switches?: boolean
      /** The folder in whose queue the command waits, if it isn't the project's. Null if the caller has queued it already. */
      turnIn?: string | null
      /**
       * Set for commands that contact a remote. They may take long, so other commands don't wait for them, and the person can
       * stop them.
       */
      remote?: { projectId: string; name: string }
    },
  ) => Promise<T>
}

export const withoutAnswer = (failed: string): string => failed.replace(/ failed$/, ' got no answer')

const latest = new Map<string, Toast['id']>()

/**
 * Message about a merge with conflicts. It mentions the banner because the repository's panes, which show it, may all be closed.
 */
export const CONFLICTS_HINT = 'Resolve the conflicts, then continue from the banner.'
/** Shown when git has resolved all conflicts itself, as the setting `rerere.autoUpdate` tells it to. */
export const RESOLVED_HINT =
  'Git has resolved them as you did before. Look at the files, then continue from the banner.'

export function useGitOutcomeToasts(): GitOutcomeToasts {
  const store = useVelmora()
  const toasts = useToastQueue()
  const add = (
    cwd: string | undefined,
    ...[color, icon, title, description, given, failure]: Parameters<GitOutcomeToasts['tell']>
  ) => {
    const wayOut = cwd && color === 'error' ? findWayOut(store, cwd, failure?.reason) : null
    const actions = given ?? (wayOut && [{ label: wayOut.label, onClick: () => void wayOut.run() }])
    const toast: Partial<Toast> = {
      color,
      icon: `i-lucide-${icon}`,
      title,
      ...(description && { description }),
      transcript: failure?.transcript,
      // The toast is narrow. Beside a button, its title would be truncated, so the title may wrap.
      ...(actions && { actions, ui: { title: 'whitespace-normal!' } }),
    }
    return cwd && color === 'error' ? tellFailure(cwd, toast) : toasts.add(toast)
  }
  const tell: GitOutcomeToasts['tell'] = (...told) => void add(undefined, ...told)
  const openChanges = (project: Project) => ({
    label: 'Open commit pane',
    onClick: () => void openProjectCommitPane(store, project),
  })
  const outcome: GitOutcomeToasts = {
    tell,
    async inTurn(projectId, { title, icon, worktreePath }, work) {
      const cwd = worktreePath ?? store.getProjectById(projectId)?.path
      if (!cwd || isRepeated(cwd, title)) return null
      try {
        return await doInTurn(cwd, work, { needsAllBefore: true, what: title })
      } catch (error) {
        const failed = toFailure(error)
        add(cwd, 'error', icon, title, failed.message, undefined, failed)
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
      const count = operation?.conflictedPaths.length ?? 0
      const open = count ? (hint ?? `${count} file(s) need resolving.`) : RESOLVED_HINT
      const description = addAgentAtWork(projectId, open)
      const actions = project ? [openChanges(project)] : undefined
      const told = add(undefined, 'warning', 'git-merge', `${name} paused on conflicts`, description, actions)
      // The toast doesn't disappear by itself. A person busy in another pane would otherwise think that the command is done.
      toasts.update(told.id, { duration: 0 })
      const { conflictEditor } = store.state.git
      const isSettled = () => {
        const now = store.getGitRepoSnapshot(projectId)?.summary.operation
        return count ? !now?.conflictedPaths.length : !now
      }
      const stop = watch(
        () =>
          isSettled() ||
          // If the person has opened the conflict editor, the toast isn't needed, and would cover the text.
          (conflictEditor.open && conflictEditor.projectId === projectId),
        isKnown => {
          if (!isKnown) return
          stop()
          toasts.remove(told.id)
        },
      )
    },
    tellOperation(projectId, name, result, done, hint) {
      if (result?.status === 'done') tell('success', ...done)
      else if (result) outcome.tellConflicts(projectId, name, result.operation, hint)
      return result?.status === 'done'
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
        // The person stopped the command before it was sent.
        if (wait?.isStopped()) return null as Awaited<ReturnType<typeof run>>
        wait?.begin()
        return await run({ onFailure: failure => (told ??= failure) })
      }
      const done = turnIn ? doInTurn(turnIn, work, { switches, what }) : work()
      const result = await done.finally(wait?.end)
      const isFailed = (result === null || result === false) && !wait?.isStopped()
      const failed: Failure = told ?? { message: fallback }
      const { message, reason } = failed
      const isUnanswered = reason === 'unanswered'
      // The person stopped the command, for example because a hook took too long.
      const isStopped = reason === 'stopped'
      end?.(
        isFailed && !isUnanswered && !isStopped ? failed : null,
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
      else if (isFailed) add(cwd, 'error', icon, title, message, undefined, failed)
      return result
    },
  }
  return outcome
}
