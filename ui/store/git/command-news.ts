import type { Failure, FailureReason } from '@shared/errors.ts'
import { useDebounceFn } from '@vueuse/core'
import { reactive, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { subscribeGitWorktreeChanges } from './worktree-watch.ts'

export interface CommandNews {
  cwd: string
  name: string
  /** The branch that a push, pull or sync was for. Its failure says nothing about other branches. */
  branch?: string | undefined
  failure: Failure | null
  remedies?: readonly CommandRemedy[]
  /** Whether the files that blocked the command are now committed, stashed or deleted. */
  isFree?: boolean
}
export interface CommandRemedy {
  label: string
  run: () => unknown
}

/** Git commands that are running, and failed ones until they are dismissed or succeed. */
export const commandNews = reactive<CommandNews[]>([])

const EXCHANGES = ['Push', 'Pull', 'Pull (rebase)', 'Sync']
/** Whether both commands count as the same. A later pull, push or sync replaces the failure of an earlier one. */
const isSameAction = (one: string, other: string) =>
  one === other || (EXCHANGES.includes(one) && EXCHANGES.includes(other))

export function dismissCommandNews(cwd: string, name: string): void {
  const left = commandNews.filter(news => news.cwd !== cwd || !isSameAction(news.name, name))
  if (left.length < commandNews.length) commandNews.splice(0, Infinity, ...left)
}

/** Whether changed files have blocked the command. They must be committed or stashed first. */
export const isHeldUpByFiles = (reason: FailureReason | undefined): boolean =>
  reason === 'changedFiles' || reason === 'manyChangedFiles' || isHeldUpByNewFiles(reason)
/** Whether new files have blocked the command. They should be committed or deleted, because a stash may leave them in place. */
export const isHeldUpByNewFiles = (reason: FailureReason | undefined): boolean =>
  reason === 'newFiles' || reason === 'manyNewFiles'
/** Puts a space around each file name in git's message, where commas separate them. Whole names can then be searched for. */
const asWords = (text: string) => ` ${text.replaceAll(',', ' ')} `
/** Watches the files that have blocked a command. Once they no longer do, the notice is removed. */
function followObstacle(news: CommandNews): void {
  const { cwd, name } = news
  const { message = '', reason } = news.failure ?? {}
  const look = async () => {
    const worktree = await invokeBackend('get_git_worktree', { cwd }).catch(() => null)
    if (!worktree || !commandNews.includes(news)) return
    const { staged, unstaged } = worktree
    // Loaded when it is needed, because the first window works without it.
    const { listConflicts } = await import('@/model/git/change-sections.ts')
    const isNamed = ({ path }: { path: string }) => asWords(message).includes(asWords(path))
    const changed = [...staged, ...unstaged]
    if (reason === 'manyChangedFiles' || reason === 'manyNewFiles')
      news.isFree = !changed.some(
        ({ unstagedKind }) => (unstagedKind === 'untracked') === isHeldUpByNewFiles(reason),
      )
    else if (isHeldUpByFiles(reason)) news.isFree = !changed.some(isNamed)
    else if (!listConflicts(staged, unstaged).length) dismissCommandNews(cwd, name)
  }
  // Waits for a pause, because installing packages, for example, writes thousands of files.
  const end = subscribeGitWorktreeChanges(cwd, useDebounceFn(look, 300))
  watch(() => !news.isFree && commandNews.includes(news), end, { once: true })
}
/**
 * When a command starts, removes old failures in the same folder. Refused pushes and pulls stay, and so do failures because of
 * blocking files: these still need an action.
 */
export function dismissOlderNews(cwd: string): void {
  const isOpen = ({ failure, isFree, name }: CommandNews) =>
    failure === null || EXCHANGES.includes(name) || (isHeldUpByFiles(failure.reason) && !isFree)
  const left = commandNews.filter(news => news.cwd !== cwd || isOpen(news))
  if (left.length < commandNews.length) commandNews.splice(0, Infinity, ...left)
}

/** Lists the commands of a folder that matter while the given branch is checked out there. Undefined if that isn't known yet. */
export const listCommandNews = (cwd: string, checkedOut: string | null | undefined): CommandNews[] =>
  commandNews.filter(
    ({ branch, cwd: folder, failure }) =>
      folder === cwd && (!failure || !branch || checkedOut === undefined || branch === checkedOut),
  )

export const commandUnderWay = (cwd: string): string | undefined =>
  commandNews.find(news => news.cwd === cwd && news.failure === null)?.name

/** A toast appears if a command runs longer than this, in milliseconds. Most end sooner. */
const TELL_MS = 1000
const isSignInSight = () =>
  [...(globalThis.document?.querySelectorAll('[data-at-work]') ?? [])].some(sign => sign.checkVisibility())
let count = 0
/** If a command takes long and no spinner is visible, shows a toast. Returns a function that removes it. */
function tellIfLong(name: string): () => void {
  const toasts = useToastQueue()
  const id = `under-way:${++count}`
  const told = { icon: 'i-lucide-loader-circle', color: 'neutral', ui: { icon: 'animate-spin' } } as const
  function tell(): void {
    if (!isSignInSight()) toasts.add({ id, title: `${name} is under way…`, duration: 0, ...told })
  }
  const timer = setTimeout(tell, TELL_MS)
  return () => {
    clearTimeout(timer)
    toasts.remove(id)
  }
}

/** Records a command as running. Call the returned function at its end, with the failure if there was one. */
export function followCommand(
  cwd: string,
  name: string,
  branch?: string | null,
): (failure: Failure | null, remedies?: readonly CommandRemedy[]) => void {
  dismissOlderNews(cwd)
  dismissCommandNews(cwd, name)
  commandNews.push({ cwd, name, failure: null, ...(branch && { branch }) })
  const news = commandNews.at(-1)!
  const endTelling = tellIfLong(name)
  return (failure, remedies) => {
    endTelling()
    // The command was started again meanwhile. Only the newer run reports its end.
    if (!commandNews.includes(news)) return
    if (failure === null) dismissCommandNews(cwd, name)
    else {
      Object.assign(news, { failure, remedies })
      if (isHeldUpByFiles(failure.reason) || failure.reason === 'unresolved') followObstacle(news)
    }
  }
}

const isToldInPane = (cwd: string) =>
  [...(globalThis.document?.querySelectorAll<HTMLElement>('[data-command-news]') ?? [])].some(
    list => list.dataset.commandNews === cwd && list.checkVisibility(),
  )
/** Shows a toast about a failed command. If no visible pane lists the failure, the toast stays until it is resolved. */
export function tellFailure(cwd: string, toast: Partial<Toast>): Toast {
  const toasts = useToastQueue()
  const news = commandNews.find(
    ({ cwd: folder, failure, name }) =>
      folder === cwd && failure !== null && toast.title === `${name} failed`,
  )
  if (!news) return toasts.add(toast)
  const told = toasts.add(isToldInPane(cwd) ? toast : { ...toast, duration: 0 })
  watch(
    () => !news.isFree && commandNews.includes(news),
    () => toasts.remove(told.id),
    { once: true },
  )
  return told
}
