import { until } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, type Ref, type WritableComputedRef } from 'vue'
import { listConflicts } from '@/model/git/change-sections.ts'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { announce } from '@/platform/announcer.ts'
import { dismissOlderNews, tellUnderWay } from '@/store/git/command-news.ts'
import { doInTurn, hasOrders, willSwitch } from '@/store/git/orders-in-turn.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useCommitMessageDraft } from '../useCommitMessageDraft.ts'
import { useLateCommit } from './useLateCommit.ts'
import { useOwnCommands } from './useOwnCommands.ts'
import { useSeenChanges, useSeenState } from './useSeenChanges.ts'

interface Checkout {
  projectId: string
  /** Null in the project's own folder. */
  worktreePath: string | null
  cwd: string
}

/**
 * Commits are made with the message and the files they were asked for with, however long they have to wait for their turn: what
 * somebody types, stages or asks for from then on is for the next one.
 */
export function useCommitOrders(of: {
  checkout: () => Checkout | null
  /** An agent writes the message. */
  isWritten: Readonly<Ref<boolean>>
  /** Belongs to the button that shows how a commit goes. */
  isCommitting: Readonly<Ref<boolean>>
  button: () => { run: (work: () => unknown) => Promise<void> } | null
}): {
  draftKey: ComputedRef<string>
  message: WritableComputedRef<string>
  /** A merge can be committed also where it changes nothing. */
  hasAny: ComputedRef<boolean>
  /** For the button; gives false when there was nothing to commit. */
  commit: (options?: { noVerify?: boolean }) => Promise<boolean>
  /** May be called again before the one before has ended. */
  commitByKey: (options?: { noVerify?: boolean }) => Promise<boolean>
} {
  const store = useVelmora()
  const { git } = store.state
  const { key: draftKey, message, send } = useCommitMessageDraft(of.checkout)
  const { catchUp, isOwnCommand } = useOwnCommands(of.checkout)

  function read({ projectId, worktreePath }: Checkout) {
    const snapshot = worktreePath
      ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath)
      : store.getGitWorktree(projectId)
    return { staged: snapshot?.staged ?? [], unstaged: snapshot?.unstaged ?? [] }
  }
  const changes = computed(() => {
    const checkout = of.checkout()
    return checkout ? read(checkout) : { staged: [], unstaged: [] }
  })
  const summary = computed(() => {
    const { projectId, worktreePath } = of.checkout() ?? {}
    if (!projectId) return null
    const snapshot = worktreePath
      ? store.getGitLinkedWorktreeSnapshot(projectId, worktreePath)
      : store.getGitRepoSnapshot(projectId)
    return snapshot?.summary ?? null
  })
  const hasAny = computed(
    () =>
      changes.value.staged.length + changes.value.unstaged.length > 0 ||
      summary.value?.operation?.kind === 'merge',
  )
  const folder = () => of.checkout()?.cwd ?? ''
  const seenState = <T>(state: () => T) =>
    useSeenState({
      folder,
      state,
      isOwnChange: () =>
        hasOrders(folder()) ||
        git.mutatingBranchProjectIds.has(of.checkout()?.projectId ?? '') ||
        isOwnCommand(),
    })
  const seenCommitAll = seenState(() => !changes.value.staged.length)
  const seenBranch = seenState(() => summary.value?.branch)
  const seenChanges = useSeenChanges(
    () => changes.value.unstaged,
    () => hasOrders(folder()) || isOwnCommand(),
  )
  const noteCommit = useLateCommit({
    draftKey: () => draftKey.value,
    cwd: folder,
    head: () => summary.value?.headSha ?? null,
    isCommitting: () => of.isCommitting.value,
    drop: text => (message.value = withoutSent(message.value, text.trimEnd())),
  })

  /** What the person reads as they press; null when there is nothing to commit. */
  function look() {
    const { staged, unstaged } = changes.value
    const pressedAt = performance.now()
    return {
      commitsAll: seenCommitAll(pressedAt),
      branch: seenBranch(pressedAt),
      // Those that are just being unstaged, too.
      only: [...new Set([...seenChanges(pressedAt), ...staged.map(({ path }) => path)])],
      hasAny: hasAny.value,
      hasFiles: staged.length + unstaged.length > 0,
      hasConflicts: listConflicts(staged, unstaged).length > 0,
    }
  }
  async function order({ noVerify = false } = {}): Promise<boolean> {
    const text = message.value
    if (of.isWritten.value) await until(of.isWritten).toBe(false, { flush: 'post' })
    const checkout = of.checkout()
    const isBehindOthers = hasOrders(folder())
    const isAfterSwitch = willSwitch(folder())
    const isAfterCommand = isOwnCommand()
    let seen = look()
    if (!checkout) return false
    if (!text.trim()) {
      // An undone commit is still to give its message back.
      tellUnderWay()
      return false
    }
    if (message.value !== text) throw new Error('The message has changed since. Read it first.')
    if (seen.hasConflicts) throw new Error('Resolve the conflicts first.')
    if (!seen.hasAny && !isBehindOthers && !isAfterCommand) throw new Error('There is nothing to commit.')
    const { cwd, projectId, worktreePath } = checkout
    const settle = send()
    let isDone = false
    try {
      isDone = await doInTurn(
        cwd,
        async () => {
          if (isAfterCommand) {
            await catchUp()
            seen = look()
          }
          const { staged, unstaged } = read(checkout)
          const isMerge = seen.hasAny && !seen.hasFiles
          if (!staged.length && !unstaged.length && !isMerge)
            throw new Error('There is nothing left to commit.')
          const commitsAll = isBehindOthers ? !staged.length : seen.commitsAll
          const { only } = seen
          const branch = isAfterSwitch ? undefined : seen.branch
          const options = {
            autoStageAll: commitsAll && unstaged.length > 0,
            only,
            branch,
            noVerify,
            rethrow: true,
          }
          dismissOlderNews(cwd)
          const endCommit = noteCommit(text)
          const isMade = await (worktreePath
            ? store.commitGitChangesByCwd(projectId, worktreePath, text, options)
            : store.commitGitChanges(projectId, text, options))
          if (isMade) endCommit()
          return isMade
        },
        { needsAllBefore: true },
      )
    } finally {
      settle(isDone)
    }
    if (isDone) announce(`Committed: ${text.trim().split('\n')[0]}`)
    return isDone
  }

  let shown: Promise<unknown> = Promise.resolve()
  async function show(made: Promise<boolean>, button = of.button()): Promise<void> {
    await until(of.isCommitting).toBe(false)
    // By then the button knows of it, too.
    await nextTick()
    await button?.run(() => made)
  }
  return {
    draftKey,
    message,
    hasAny,
    commit: order,
    commitByKey(options) {
      const made = order(options)
      // The button shows one after the other.
      shown = shown.then(() => show(made))
      return made.catch(() => false)
    },
  }
}
