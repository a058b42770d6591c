/*
 * Changes, repeats or moves between commits and edits tags, then reports the outcome in a toast.
 * An action typically reads the store's snapshot, asks where work or published history is at
 * stake, and sends a store command through attempt, which receives the texts for a failure. A
 * declined question or a failed command ends the action without a success toast. Undo and amend
 * share changeLast, which waits its turn and reads the last commit again before touching it.
 * Amending also lists the staged files when it is ordered, so later staging does not slip in
 * during the wait.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { GitLogCommit, GitOperation, GitOperationResult, GitRepoSummary } from '@shared/contract/git.ts'
import type { Failure } from '@shared/errors.ts'
import { watch } from 'vue'
import { listSeen, listSeenStaged, type SeenFiles, type SeenStaged } from '@/model/git/change-sections.ts'
import { describeGitOperation } from '@/model/git/operation-texts.ts'
import { linkedWorktreeKey } from '@/model/git/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation, type ConfirmationOptions } from '../app/confirmation.ts'
import { useVelmora } from '../useVelmora.ts'
import {
  addAgentAtWork,
  describeAgentAtWork,
  describeCommitsLeft,
  foreseeChange,
  mayMoveCheckout,
} from './agent-at-work.ts'
import { areChangesShown } from './active-resources.ts'
import { CONFLICTS_HINT, RESOLVED_HINT, useGitOutcomeToasts } from './git-action-outcome.ts'
import type { GitActionOptions } from './git-mutations.ts'
import { nameMainRemote } from './main-remote.ts'
import { hasOrders, untilDone } from './orders-in-turn.ts'
import { isSending } from './slow-work.ts'

/**
 * The hash to act on, plus the two fields that name the commit in questions and toasts.
 */
type NamedCommit = Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>
/**
 * Resolves to false if the command fails or conflicts remain, and also if the person declines
 * where a question is asked.
 */
type ControlOperation = (projectId: string, cwd: string) => Promise<boolean>
/**
 * Resolves to true once the tag command has succeeded. Pushing asks nothing, while both ways of
 * deleting ask first.
 */
type ChangeTag = (projectId: string, name: string) => Promise<boolean>

export interface GitCommitActions {
  /**
   * Continues a merge, rebase or similar operation after its conflicts are resolved. Resolves to true if there are no further
   * conflicts.
   */
  continueOperation: ControlOperation
  skipOperation: ControlOperation
  /** Aborts the operation, after asking for confirmation. */
  abortOperation: ControlOperation
  /**
   * Without `worktreePath` this acts in the project's own folder. The promise carries no result:
   * the person learns the outcome from a toast.
   */
  undoLastCommit: (projectId: string, worktreePath?: string | null) => Promise<void>
  /**
   * Folds the staged changes into the last commit and keeps its message. With nothing staged, it
   * only shows a hint.
   */
  amendLastCommit: (projectId: string, worktreePath?: string | null) => Promise<void>
  /** Resolves to true if the commit was applied without conflicts. */
  cherryPickCommit: (projectId: string, sha: string, branch?: string | null) => Promise<boolean>
  /** Opens the dialog for the last commit's message. If there is no commit, shows a toast instead. */
  openAmendMessageDialog: (projectId: string, worktreePath?: string | null) => Promise<void>
  /**
   * The worktree is taken from the open dialog's state, not from a parameter. `onFailure` lets the
   * caller handle the failure as well. Blank text resolves to false without sending anything.
   */
  submitAmendMessage: (
    projectId: string,
    text: string,
    onFailure?: (failure: Failure) => void,
  ) => Promise<boolean>
  revertCommit: (projectId: string, commit: NamedCommit) => Promise<boolean>
  /** Resets the branch to a commit. A hard reset only opens a dialog, which offers to stash uncommitted changes first. */
  resetToCommit: (
    projectId: string,
    commit: NamedCommit,
    mode: 'soft' | 'mixed' | 'hard',
    branch?: string | null,
  ) => Promise<boolean>
  /** Checks out a commit. `label` names it in messages, in place of its short hash. */
  checkoutCommit: (
    projectId: string,
    commit: Pick<NamedCommit, 'sha' | 'shortSha'>,
    options?: { label?: string },
  ) => Promise<boolean>
  /**
   * The project and the remote's name come from the tag dialog's state, so that dialog has to be
   * set up before this is called.
   */
  createTagFromDialog: (input: { name: string; message?: string; push: boolean }) => Promise<boolean>
  pushTag: ChangeTag
  deleteTag: ChangeTag
  deleteRemoteTag: ChangeTag
}

export function useGitCommitActions(): GitCommitActions {
  const store = useVelmora()
  const { tell, tellOperation, attempt, inTurn } = useGitOutcomeToasts()
  // Colours the button as an error unless the question brings its own colour. Only an answer of
  // exactly true counts as consent.
  const ask = async (question: ConfirmationOptions) =>
    (await askConfirmation({ confirmColor: 'error', ...question })) === true

  const nameOf = (id: string) => store.getProjectById(id)?.name ?? 'project'
  const pathOf = (id: string) => store.getProjectById(id)?.path
  // Undefined while the project has no snapshot, which is why the callers below use optional
  // access or a fallback.
  const summaryOf = (id: string) => store.getGitRepoSnapshot(id)?.summary
  const branchOf = (id: string) => summaryOf(id)?.branch
  // Looks for a linked worktree at `cwd` first. If there is none, the folder is taken to be the
  // project's own and the project's snapshot answers.
  const summaryIn = (projectId: string, cwd: string) =>
    (store.getGitLinkedWorktreeSnapshot(projectId, cwd) ?? store.getGitRepoSnapshot(projectId))?.summary
  const operationIn = (...place: Parameters<typeof summaryIn>) => summaryIn(...place)?.operation

  // Shared path of continue, skip and abort: notes the running operation, sends the command and
  // turns its result into a toast. `asked` is the operation that was read for the question, and is
  // handed on with the command. Continue asks nothing and leaves it out.
  async function control(
    verb: 'continue' | 'skip' | 'abort',
    run: typeof store.continueGitOperation,
    place: [projectId: string, cwd: string],
    asked?: GitOperation | null,
  ): Promise<boolean> {
    // Has to be read before the command. A finished operation may be gone from the snapshot
    // afterwards, and the success toast still names it.
    const before = operationIn(...place)
    const send = (options: GitActionOptions) => run(...place, { asked, ...options })
    const result: GitOperationResult | null = await attempt(send, {
      title: `Could not ${verb} the operation`,
      fallback: 'Git refused the command.',
      turnIn: place[1],
    })
    // Null means the command failed. The texts for that case were already given to attempt, so no
    // other toast is added here.
    if (!result) return false
    const { status, operation, stashed } = result
    // A single stashed file is named by its path, while several are only counted.
    const where = stashed?.length === 1 ? stashed[0] : pluralizeCount(stashed?.length ?? 0, 'file')
    // With nothing stashed this is undefined or 0, which filter(Boolean) removes from the texts
    // below.
    const kept = stashed?.length && `Changes in ${where} are in the latest stash.`
    if (status === 'conflicts' && operation) {
      const title = `${describeGitOperation(operation)} — conflicts remain`
      // Conflicts can be reported although no path is listed any more. Two paths give "2 file(s)
      // still need resolving.", none gives the hint for resolved files.
      const { length } = operation.conflictedPaths
      const open = length ? `${length} file(s) still need resolving.` : RESOLVED_HINT
      tell('warning', 'git-merge', title, [open, kept].filter(Boolean).join(' '))
      return false
    }
    // The message names the operation, but not its step number, because the operation has ended.
    const which = before && describeGitOperation(verb === 'abort' ? before : { ...before, step: undefined })
    // If the operation was started by a sync, its commits still have to be pushed.
    const left = verb === 'continue' && summaryIn(...place)?.upstream && 'Not pushed yet.'
    // Skip shares its title with continue, because in both cases the operation has run to its end.
    const title = verb === 'abort' ? 'Operation aborted' : 'Operation finished'
    tell('success', 'git-merge', title, [which, left, kept].filter(Boolean).join(' · '))
    return true
  }
  /** Reads the last commit again, because somebody may have committed in a terminal. */
  async function readLast(id: string, worktreePath: string | null) {
    // Only the newest commit and the summary are needed, so the refresh leaves out branches and
    // worktrees.
    const left = { includeBranches: false, includeWorktrees: false }
    const snapshot = await (worktreePath
      ? invokeBackend('get_git_repo_snapshot', { cwd: worktreePath, limit: 1 }).catch(() => null)
      : store.refreshGitProject(id, left))
    // Both fields are undefined if there is no snapshot, and `commit` is also undefined if the
    // list is empty. Callers must check it before use.
    return { commit: snapshot?.recentCommits[0], summary: snapshot?.summary }
  }

  /** Undoing a commit restores its message. Notes whether the person types another message meanwhile. */
  function followNextMessage(draftKey: string): { isBegun: boolean; stop: () => void } {
    // The caller keeps this same object, so it sees `isBegun` change later. `stop` does nothing
    // until the watcher exists and replaces it.
    const message = { isBegun: false, stop: () => {} }
    // Only growth counts as typing: a draft going from 0 to 1 characters sets the flag, while
    // clearing it from 12 to 0 does not. Once set, the flag stays set. The sync flush records a
    // keystroke at once, so that the check after the undo cannot miss it.
    message.stop = watch(
      () => store.state.git.commitMessageDrafts[draftKey]?.length ?? 0,
      (now, before) => (message.isBegun ||= now > before),
      { flush: 'sync' },
    )
    return message
  }

  /** If the last commit is already pushed, asks before it is changed. */
  async function mayRewrite(
    [id, worktreePath]: readonly [projectId: string, worktreePath: string | null],
    summary: GitRepoSummary | undefined,
    subject: string,
    confirmLabel: string,
  ): Promise<boolean> {
    // An upstream with nothing ahead means that the last commit is published. With `ahead` at 2,
    // the last commit is still local. Without a summary there is no upstream, so the commit does
    // not count as published.
    const { ahead = 0, upstream } = summary ?? {}
    const isThere = upstream && !ahead
    // Remote work is tracked in two sets: by project id for the project's own folder, and by a
    // combined key for a linked worktree.
    const { loadingRemoteProjectIds, remoteWorktreeKeys } = store.state.git
    const isAtRemote = worktreePath
      ? remoteWorktreeKeys.has(linkedWorktreeKey(id, worktreePath))
      : loadingRemoteProjectIds.has(id)
    // If a push is running, it may be transferring the last commit right now.
    if (!isThere && !(isAtRemote && isSending(worktreePath ?? pathOf(id) ?? ''))) return true
    // The wording follows the evidence: certain if the upstream has the commit, cautious if a push
    // is merely running.
    const where = isThere ? `is on ${upstream} already` : 'may be on its way to the remote right now'
    const description = `"${subject}" ${where}. Without it, or with another in its place, a push would be refused.`
    return await ask({ title: 'Change a published commit?', description, confirmLabel })
  }

  /**
   * Lists the changes that are staged when the person orders the commit. It may have to wait for others or for an answer, and an agent
   * in the same folder may stage more meanwhile.
   */
  async function listStaged(
    id: string,
    worktreePath: string | null,
  ): Promise<Partial<SeenFiles & SeenStaged>> {
    // A file that is just being staged is still listed as unstaged.
    const cwd = worktreePath ?? pathOf(id) ?? ''
    // Taken before the first await, so that it describes the moment of the order. The queue may
    // have emptied by the time a read returns.
    const isStaging = hasOrders(cwd)
    const known = worktreePath
      ? store.getGitLinkedWorktreeSnapshot(id, worktreePath)
      : store.getGitWorktree(id)
    // Kept as a function so that nothing is refreshed when the list on screen can be used.
    const read = () =>
      worktreePath
        ? store.refreshGitLinkedWorktree(id, worktreePath)
        : store.refreshGitWorktree(id, { silent: true })
    // Staged files aren't read again here: the person hasn't seen what was staged since the pane was drawn.
    const changes = known && areChangesShown(cwd) ? known : await read()
    // Spreading an empty object adds nothing, so the command then goes out without a list of
    // files.
    if (!changes) return {}
    // While staging is under way, the unstaged files are passed along too, because a file on its
    // way is still among them. Otherwise the staged ones are enough.
    return isStaging ? listSeen(changes.staged, changes.unstaged) : listSeenStaged(changes.staged)
  }

  // Message drafts and pending restores are stored under this key. Each worktree has its own, so a
  // message typed in one does not appear in another.
  const draftKeyOf = (id: string, worktreePath: string | null) =>
    worktreePath ? linkedWorktreeKey(id, worktreePath) : id
  const tellNone = (id: string, verb: string, icon: string) =>
    tell('warning', icon, `Nothing to ${verb}`, `${nameOf(id)} has no commits yet.`)
  /** Changes the last commit once all queued commands are done, because any of them may add a commit. */
  const changeLast = (
    projectId: string,
    worktreePath: string | null,
    [name, icon]: [name: 'Undo' | 'Amend', icon: string],
    change: typeof store.undoLastGitCommit,
    tellDone: (commit: GitLogCommit, stagedCount: number) => void,
  ) =>
    inTurn(projectId, { title: `${name} failed`, icon, worktreePath }, async () => {
      // This read must stay inside the turn. A hash read earlier could belong to a commit that a
      // queued command has since replaced or built upon.
      const { commit, summary } = await readLast(projectId, worktreePath)
      const staged = summary?.stagedCount ?? 0
      const verb = name.toLowerCase()
      if (!commit) {
        tellNone(projectId, verb, icon)
        return false
      }
      // Undo needs nothing staged, so only amend stops here.
      if (name === 'Amend' && !staged) {
        const hint = 'Stage some changes first, then amend to fold them into the last commit.'
        tell('warning', icon, 'No staged changes', hint)
        return false
      }
      const place = [projectId, worktreePath] as const
      if (!(await mayRewrite(place, summary, commit.subject, `${name} commit`))) return false
      // Ties the command to the commit that was just read and asked about. It is spread last, so
      // options from attempt cannot replace it.
      const of = { sha: commit.sha, worktreePath }
      // `turnIn` is null because this already runs inside the turn that inTurn gave it, and must
      // not queue for a second one.
      const isDone = await attempt(options => change(projectId, { ...options, ...of }), {
        title: `${name} failed`,
        projectId,
        worktreePath,
        turnIn: null,
        fallback: `The ${verb} could not be completed.`,
        icon,
      })
      // Passes the count from before the change, as amending uses up the staged files.
      if (isDone) tellDone(commit, staged)
      return isDone
    })
  return {
    // Continuing discards nothing, so it goes straight to the command without a question.
    continueOperation: (...place) => control('continue', store.continueGitOperation, place),
    async skipOperation(projectId, cwd) {
      // Read once and used for both the question and the command, so that both refer to the same
      // step even if the snapshot changes while the dialog is open.
      const operation = operationIn(projectId, cwd)
      // Only a rebase loses the skipped commit, so only then the person is asked.
      if (operation?.kind === 'rebase') {
        // An operation without a known head name still gets a readable question.
        const from = operation.headName ?? 'the branch'
        const isSure = await ask({
          title: 'Skip this commit?',
          description: `${describeGitOperation(operation)}: your commit and what it changes will be gone from ${from}.`,
          confirmLabel: 'Skip commit',
        })
        if (!isSure) return false
      }
      return control('skip', store.skipGitOperation, [projectId, cwd], operation)
    },
    async abortOperation(projectId, cwd) {
      // Undefined when `cwd` is the project's own folder. The `worktree && cwd` below then passes
      // no worktree path.
      const worktree = store.getGitLinkedWorktreeSnapshot(projectId, cwd)
      const operation = operationIn(projectId, cwd)
      const name = operation ? describeGitOperation(operation) : 'The operation'
      const what = `${name} will be undone and the repository restored to where it started.`
      // A merge in a worktree commits the uncommitted changes first. Aborting it keeps these commits.
      const kept = worktree && operation?.kind === 'merge' && 'Commits from before the merge stay.'
      const atWork = describeAgentAtWork(projectId, 'with the restored files', worktree && cwd)
      // A bisect ends where it began, and a repair that was committed at the faulty commit stays behind.
      const left = operation?.kind === 'bisect' && (await describeCommitsLeft(projectId, worktree && cwd))
      // The sentences about the abort form one paragraph. The commits left behind follow after a
      // blank line, and absent parts leave no gap.
      const isSure = await ask({
        title: 'Abort operation?',
        description: [[what, kept, atWork].filter(Boolean).join(' '), left].filter(Boolean).join('\n\n'),
        confirmLabel: 'Abort',
      })
      return isSure && (await control('abort', store.abortGitOperation, [projectId, cwd], operation))
    },
    async undoLastCommit(projectId, worktreePath = null) {
      const draftKey = draftKeyOf(projectId, worktreePath)
      // Starts before the undo queues, so that text typed during the wait counts as well.
      const nextMessage = followNextMessage(draftKey)
      const undone = changeLast(
        projectId,
        worktreePath,
        ['Undo', 'undo-2'],
        store.undoLastGitCommit,
        commit => {
          // Uses the subject if the full message is not known. The same function serves the
          // automatic restore and the toast's button.
          const restore = () => {
            store.state.git.pendingCommitMessageRestores[draftKey] = commit.message ?? commit.subject
          }
          // A message that the person has begun is not overwritten. The toast then offers the old
          // one on a button instead.
          if (!nextMessage.isBegun) restore()
          tell(
            'success',
            'undo-2',
            'Undid last commit',
            `"${commit.subject}" was rewound — its changes are now staged.`,
            nextMessage.isBegun
              ? [{ label: 'Use its message', color: 'neutral', onClick: restore }]
              : undefined,
          )
        },
      )
      // Stops the watcher on success, refusal and error alike. Otherwise it would go on running
      // after every undo.
      await undone.finally(nextMessage.stop)
    },
    async amendLastCommit(projectId, worktreePath = null) {
      // Started now but deliberately not awaited: it captures what is staged at the moment of the
      // order, before the wait for the queue. Awaiting it only inside `amend` lets changeLast take
      // its place in the queue at once.
      const staging = listStaged(projectId, worktreePath)
      // Has the same shape as the store's command, so changeLast can run it like the undo. The
      // staged list is added on top of the options, which already carry the hash.
      const amend: typeof store.amendLastGitCommit = async (id, options) =>
        await store.amendLastGitCommit(id, { ...options, ...(await staging) })
      await changeLast(projectId, worktreePath, ['Amend', 'edit-3'], amend, ({ subject }, staged) => {
        const folded = `Folded ${pluralizeCount(staged, 'file')} into "${subject}".`
        // A draft of nothing but spaces does not count as written.
        const isWritten = store.state.git.commitMessageDrafts[draftKeyOf(projectId, worktreePath)]?.trim()
        const description = isWritten
          ? `${folded} It keeps that message; yours is for the next commit.`
          : folded
        tell('success', 'edit-3', 'Amended last commit', description)
      })
    },
    // The default applies only if `branch` is left out. An explicit null stays null, and the texts
    // then say HEAD.
    async cherryPickCommit(projectId, sha, branch = branchOf(projectId)) {
      // Picking the commit that is already at the tip would add nothing, so this ends before any
      // question.
      if (summaryOf(projectId)?.headSha === sha) {
        const text = 'The selected commit is already checked out at the branch tip.'
        tell('neutral', 'git-merge', 'Already at HEAD', text)
        return false
      }
      const isSure = await mayMoveCheckout(projectId, {
        title: `Cherry-pick ${sha.slice(0, 7)} onto ${branch ?? 'HEAD'}?`,
        goesOn: 'with the changed files',
        confirmLabel: 'Cherry pick',
        foresee: foreseeChange(projectId, { by: 'cherryPick', name: sha }),
      })
      if (!isSure) return false
      const pick = (options: GitActionOptions) =>
        store.cherryPickGitCommit(projectId, sha, { branch, ...options })
      const result = await attempt(pick, {
        title: 'Cherry-pick failed',
        fallback: 'The commit could not be cherry-picked.',
        ref: sha,
        projectId,
        icon: 'git-merge',
      })
      // Built after the command has returned, so that it reflects whether an agent is at work by
      // then.
      const text = addAgentAtWork(projectId, `${sha.slice(0, 7)} was applied onto ${branch ?? 'HEAD'}.`)
      const done = ['git-merge', 'Cherry-picked commit', text] as const
      // Gets both the success toast and the hint for conflicts, because a pick can end either way.
      return tellOperation(projectId, 'Cherry-pick', result, done, CONFLICTS_HINT)
    },
    async openAmendMessageDialog(projectId, worktreePath = null) {
      const tellNoCommit = () => tellNone(projectId, 'amend', 'message-square-text')
      if (worktreePath) {
        // A queued command may be about to add a commit, so the wait comes before the read. In a
        // worktree the dialog opens only after both, with the commit handed to it.
        await untilDone(worktreePath)
        const { commit } = await readLast(projectId, worktreePath)
        return commit ? store.openGitAmendMessageDialog(projectId, { commit, worktreePath }) : tellNoCommit()
      }
      // Opens the dialog immediately, so that the person can type. If a commit is added meanwhile, the dialog then shows that
      // one.
      const isKnown = !!store.getGitRepoSnapshot(projectId)?.recentCommits.length
      // Decided before the wait and remembered, so that the dialog is not opened a second time
      // further down.
      if (isKnown) store.openGitAmendMessageDialog(projectId)
      await untilDone(pathOf(projectId) ?? '')
      // Runs even if the dialog is already open, because this refresh brings a newer commit into
      // the snapshot.
      const { commit } = await readLast(projectId, null)
      if (isKnown) return
      if (commit) store.openGitAmendMessageDialog(projectId)
      else tellNoCommit()
    },
    async submitAmendMessage(projectId, given, tellFailure) {
      const text = given.trim()
      if (!text) return false
      // Keeps hold of this particular dialog, since the awaits below leave time for it to be
      // closed or replaced.
      const dialog = store.state.git.amendMessageDialog
      const { worktreePath } = dialog
      // Listed before the question about a published commit, so that files staged while the person
      // decides are not mistaken for ones they had seen.
      const staged = await listStaged(projectId, worktreePath)
      // A function because the subject is needed twice: once before the command, and again after
      // it to see what changed.
      const subjectOf = () =>
        (dialog.commit ?? store.getGitRepoSnapshot(projectId)?.recentCommits[0])?.subject
      const before = subjectOf()
      const summary = worktreePath
        ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath)?.summary
        : summaryOf(projectId)
      const place = [projectId, worktreePath] as const
      if (!(await mayRewrite(place, summary, before ?? 'The last commit', 'Amend message'))) return false
      const of = { sha: dialog.sha ?? undefined, worktreePath, ...staged }
      const amend = store.amendLastGitCommitMessage
      // Closes the dialog only if it is still the same one. A dialog opened in the meantime stays
      // open with its text.
      const onDone = () => store.state.git.amendMessageDialog === dialog && store.closeGitAmendMessageDialog()
      const send = (options: Required<Pick<GitActionOptions, 'onFailure'>>) => {
        // The caller hears of the failure first, then attempt's own handler. Leaving out the
        // second call would keep the failure from attempt.
        const onFailure = (failure: Failure) => {
          tellFailure?.(failure)
          options.onFailure(failure)
        }
        return amend(projectId, text, { onFailure, onDone, ...of })
      }
      const isDone = await attempt(send, {
        turnIn: worktreePath ?? pathOf(projectId),
        title: 'Amend message failed',
        fallback: 'The amend could not be completed.',
        icon: 'message-square-text',
      })
      if (!isDone) return false
      // An unchanged subject may mean that the list is not refreshed yet, or that only the body
      // was edited. The first typed line is right in both cases: "Fix login", a blank line and
      // "Details" give "Fix login".
      const read = subjectOf()
      // Other commands may delay the refresh of the commits. The new subject then comes from the typed text.
      const now = read && read !== before ? read : text.split('\n')[0]
      const change = before ? `"${before}" → "${now}".` : `New message: "${now}".`
      tell('success', 'message-square-text', 'Amended commit message', change)
      return true
    },
    async revertCommit(projectId, { sha, shortSha, subject }) {
      // Read before the question, so the command names the branch that was current when the person
      // was asked, even if the checkout moves meanwhile.
      const branch = branchOf(projectId)
      const atWork = describeAgentAtWork(projectId, 'with the reverted files')
      const what = `A new commit undoing "${subject}" (${shortSha}) will be created.`
      const isSure = await ask({
        title: 'Revert commit?',
        description: [what, atWork].filter(Boolean).join(' '),
        confirmLabel: 'Revert',
      })
      if (!isSure) return false
      const result = await attempt(options => store.revertGitCommit(projectId, sha, { branch, ...options }), {
        title: 'Revert failed',
        fallback: 'The commit could not be reverted.',
        ref: sha,
        projectId,
      })
      const done = ['undo-2', 'Reverted commit', `${shortSha} was reverted.`] as const
      return tellOperation(projectId, 'Revert', result, done, CONFLICTS_HINT)
    },
    async resetToCommit(projectId, commit, mode, branch = branchOf(projectId)) {
      // Returns false because nothing has been reset yet: the dialog carries on from here.
      if (mode === 'hard') {
        store.openGitResetConfirm(projectId, commit)
        return false
      }
      const { sha, shortSha } = commit
      // Soft and mixed resets leave the files in the folder as they are, so they run without a
      // question.
      const reset = (options: GitActionOptions) =>
        store.resetGitBranch(projectId, sha, mode, { branch, shortSha, ...options })
      // The mode is part of `ref`, which keeps a soft and a mixed reset to the same commit apart.
      // Success shows no toast here.
      return await attempt(reset, {
        title: 'Reset failed',
        fallback: 'The branch could not be reset.',
        ref: `${mode} ${sha}`,
        projectId,
      })
    },
    // Both the options and their label may be left out, in which case the short hash names the
    // commit.
    async checkoutCommit(projectId, { sha, shortSha }, { label = shortSha } = {}) {
      // Collected before the question, since commits that no branch holds are hard to find again
      // after the move.
      const left = await describeCommitsLeft(projectId)
      const detached = 'The repository will not be on a branch until you check one out again.'
      const isSure = await mayMoveCheckout(projectId, {
        title: `Detach HEAD at ${label}?`,
        reason: [left, detached].filter(Boolean).join('\n\n'),
        goesOn: `at ${label}`,
        switches: true,
        confirmLabel: 'Checkout',
        foresee: foreseeChange(projectId, { by: 'switch', name: sha, kind: 'commit' }),
      })
      if (!isSure) return false
      const isDone = await attempt(options => store.checkoutGitCommit(projectId, sha, options), {
        title: 'Checkout failed',
        fallback: 'The commit could not be checked out.',
        switches: true,
        ref: sha,
        projectId,
      })
      if (isDone) tell('success', 'git-commit-vertical', `Checked out ${label}`, 'HEAD is detached.')
      return isDone
    },
    async createTagFromDialog(input) {
      // Read before the command, so that the success text does not depend on what happens to the
      // dialog afterwards.
      const { projectId, remote } = store.state.git.tagDialog
      // The remote details are added only if the tag is also to be pushed. Otherwise the spread
      // adds nothing and the tag stays local.
      const result = await attempt(options => store.submitGitTagDialog(input, options), {
        title: 'Could not create tag',
        fallback: 'Git refused the tag name.',
        ...(projectId && input.push && { remote: { projectId, name: 'Push' } }),
      })
      if (!result) return false
      // Follows the result, not the request: the push is mentioned only if it took place.
      const description = result.isPushed ? `Pushed to ${remote}.` : undefined
      tell('success', 'tag', `Created ${input.name.trim()}`, description)
      return true
    },
    async pushTag(projectId, name) {
      const isDone = await attempt(options => store.pushGitTag(projectId, name, options), {
        title: 'Push failed',
        fallback: `${name} could not be pushed.`,
        remote: { projectId, name: 'Push' },
      })
      if (isDone) tell('success', 'tag', `Pushed ${name}`)
      return isDone
    },
    async deleteTag(projectId, name) {
      const isSure = await ask({
        title: 'Delete tag?',
        description: `This will delete "${name}" from this repository. The tag stays on any remote that already has it, and comes back from there with the next fetch.`,
        confirmLabel: 'Delete',
      })
      if (!isSure) return false
      const tags = await attempt(options => store.deleteGitTag(projectId, name, options), {
        title: 'Delete failed',
        fallback: `${name} could not be deleted.`,
      })
      if (tags) tell('success', 'tag', `Deleted ${name}`)
      // The command yields a list, so success is anything but null. An empty list after the last
      // tag is deleted also counts.
      return tags !== null
    },
    async deleteRemoteTag(projectId, name) {
      // Looked up first because the name appears in the question, the button and the toasts. If it
      // is unknown, a general phrase fills all of them.
      const remote = (await nameMainRemote(store.getProjectById(projectId)?.path)) ?? 'the remote'
      const isSure = await ask({
        title: `Delete tag on ${remote}?`,
        description: `This will delete "${name}" from the remote for everybody. This cannot be undone.`,
        confirmLabel: `Delete on ${remote}`,
      })
      if (!isSure) return false
      const isDone = await attempt(options => store.deleteGitRemoteTag(projectId, name, options), {
        title: 'Delete failed',
        fallback: `${name} could not be deleted on ${remote}.`,
        remote: { projectId, name: 'Delete' },
      })
      if (isDone) tell('success', 'tag', `Deleted ${name} on ${remote}`)
      return isDone
    },
  }
}
