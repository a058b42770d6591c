import { until } from '@vueuse/core'
import { type Failure, toFailure } from '@shared/errors.ts'
import { computed, type ComputedRef, nextTick, reactive, type Ref, type WritableComputedRef } from 'vue'
import { listConflicts, listSeen, listSeenStaged } from '@/model/git/change-sections.ts'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'
import { announce } from '@/platform/announcer.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { dismissOlderNews } from '@/store/git/command-news.ts'
import { doInTurn, hasOrders, willSwitch } from '@/store/git/orders-in-turn.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type Checkout, useCommitMessageDraft } from '../useCommitMessageDraft.ts'
import { commitErrorId, useLateCommit } from './useLateCommit.ts'

interface RefusedCommit {
  failure: Failure
  /** The commit's message, branch and changes, as `describeCommit` returns them. */
  asked: string
  noVerify: boolean
}
/** Refused commits by draft key. They are kept here, because the pane may be closed and opened again. */
const refusals = reactive(new Map<string, RefusedCommit>())

/** Queues commits. Each gets the message and files of the moment when it was requested, not later changes. */
export function useCommitOrders(of: {
  checkout: () => (Checkout & { cwd: string }) | null
  /** Stops the agent that writes a commit message. Called when the person commits with a message of their own. */
  stopGenerating: () => void
  isCommitting: Readonly<Ref<boolean>>
  button: () => { run: (work: () => unknown) => Promise<void> } | null
}): {
  draftKey: ComputedRef<string>
  message: WritableComputedRef<string>
  /** Whether there is anything to commit. A merge can be committed without changes. */
  hasAny: ComputedRef<boolean>
  /** Commits for the button, which shows the progress. Returns false if there was nothing to commit. */
  commit: (options?: { noVerify?: boolean }) => Promise<boolean>
  /** Why the last commit was refused. Shown beside its message until the next one. */
  refusal: ComputedRef<Failure | null>
  dismissRefusal: () => void
  /**
   * Makes the refused commit after its cause was resolved in another pane. If its message or files have changed since, the person has
   * to press the button. Resolves to whether the commit was made.
   */
  commitRefused: () => Promise<boolean>
  /** Commits for the shortcut, which can be pressed again before the previous commit has ended. */
  commitByKey: (options?: { noVerify?: boolean }) => Promise<boolean>
} {
  const store = useVelmora()
  const toasts = useToastQueue()
  const { key: draftKey, message, send } = useCommitMessageDraft(of.checkout)
  const refusal = computed(() => refusals.get(draftKey.value)?.failure ?? null)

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
  function describeCommit(): string {
    const { staged, unstaged } = changes.value
    const files = staged.length ? listSeenStaged(staged) : listSeen(unstaged)
    return JSON.stringify([message.value.trim(), summary.value?.branch, files])
  }
  const folder = () => of.checkout()?.cwd ?? ''
  const noteCommit = useLateCommit({
    draftKey: () => draftKey.value,
    cwd: folder,
    head: () => summary.value?.headSha ?? null,
    isCommitting: () => of.isCommitting.value,
    drop: text => (message.value = withoutSent(message.value, text.trimEnd())),
  })

  async function order({ noVerify = false } = {}): Promise<boolean> {
    const text = message.value
    const checkout = of.checkout()
    const isBehindOthers = hasOrders(folder())
    const branch = willSwitch(folder()) ? undefined : summary.value?.branch
    const seen = changes.value
    const isMerge = hasAny.value && !seen.staged.length && !seen.unstaged.length
    if (!checkout || !text.trim()) return false
    of.stopGenerating()
    if (listConflicts(seen.staged, seen.unstaged).length) throw new Error('Resolve the conflicts first.')
    if (!hasAny.value && !isBehindOthers) throw new Error('There is nothing to commit.')
    const { cwd, projectId, worktreePath } = checkout
    const asked = describeCommit()
    const settle = send()
    const { value: key } = draftKey
    let isDone = false
    try {
      isDone = await doInTurn(
        cwd,
        async () => {
          const { staged, unstaged } = read(checkout)
          if (!staged.length && !unstaged.length && !isMerge)
            throw new Error('There is nothing left to commit.')
          const commitsAll = !(isBehindOthers ? staged : seen.staged).length
          const options = {
            autoStageAll: commitsAll && unstaged.length > 0,
            // A file that is being staged or unstaged may be in either list.
            ...(commitsAll || isBehindOthers
              ? listSeen(seen.staged, seen.unstaged)
              : listSeenStaged(seen.staged)),
            branch,
            noVerify,
            rethrow: true,
          }
          dismissOlderNews(cwd)
          refusals.delete(key)
          const endCommit = noteCommit(text)
          const made = worktreePath
            ? store.commitGitChangesByCwd(projectId, worktreePath, text, options)
            : store.commitGitChanges(projectId, text, options)
          const isMade = await made.catch((error: unknown) => {
            const failure = toFailure(error)
            if (failure.reason !== 'stopped' && failure.reason !== 'unanswered')
              refusals.set(key, { failure, asked, noVerify })
            throw error
          })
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
    // The button notices the change of `isCommitting` only in the next tick.
    await nextTick()
    await button?.run(() => made)
  }
  function commitByKey(options?: { noVerify?: boolean }): Promise<boolean> {
    const made = order(options)
    // The button can show only one commit at a time.
    shown = shown.then(() => show(made))
    return made.catch(() => false)
  }
  async function commitRefused(): Promise<boolean> {
    const { value: key } = draftKey
    const refused = refusals.get(key)
    const { projectId, worktreePath } = of.checkout() ?? {}
    if (!refused || !projectId) return false
    await (worktreePath
      ? store.refreshGitLinkedWorktree(projectId, worktreePath)
      : store.refreshGitWorktree(projectId, { silent: true }))
    // The person may have committed or dismissed the refusal meanwhile, or the pane shows another folder.
    if (refusals.get(key) !== refused || draftKey.value !== key) return false
    const id = commitErrorId(key)
    if (describeCommit() !== refused.asked) {
      const description = 'The message or the files have changed since. Look at them, then commit.'
      toasts.add({
        id,
        title: 'Your commit waits',
        description,
        icon: 'i-lucide-git-commit-horizontal',
        color: 'warning',
      })
      return false
    }
    const [subject] = message.value.trim().split('\n')
    const isMade = await commitByKey({ noVerify: refused.noVerify })
    // The person looks at another pane, so the form's own signs aren't enough.
    if (isMade)
      toasts.add({ id, title: 'Committed', description: subject, icon: 'i-lucide-check', color: 'success' })
    else {
      const description = refusals.get(key)?.failure.message
      toasts.add({ id, title: 'Could not commit', description, color: 'error' })
    }
    return isMade
  }
  return {
    draftKey,
    message,
    hasAny,
    refusal,
    dismissRefusal: () => void refusals.delete(draftKey.value),
    commit: order,
    commitByKey,
    commitRefused,
  }
}
