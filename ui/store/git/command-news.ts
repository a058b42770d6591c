import type { Failure, FailureReason } from '@shared/errors.ts'
import { useDebounceFn } from '@vueuse/core'
import { reactive, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { type Toast, useToastQueue } from '@/platform/toast-queue.ts'
import { subscribeGitWorktreeChanges } from './worktree-watch.ts'

/** What became of a command that a person gave in a folder, who may have gone on before its end. */
export interface CommandNews {
  cwd: string
  name: string
  /** Why it failed; null while it runs. */
  failure: Failure | null
  remedies?: readonly CommandRemedy[]
  /** The files that held it up are out of its way by now. */
  isFree?: boolean
}
export interface CommandRemedy {
  label: string
  run: () => unknown
}

/** What runs, and what failed until it is seen or done again. */
export const commandNews = reactive<CommandNews[]>([])

const EXCHANGES = ['Push', 'Pull', 'Pull (rebase)', 'Sync']
/** Whoever pulls after a refused push knows of it. */
const isSameDeed = (one: string, other: string) =>
  one === other || (EXCHANGES.includes(one) && EXCHANGES.includes(other))

export function dismissCommandNews(cwd: string, name: string): void {
  const left = commandNews.filter(news => news.cwd !== cwd || !isSameDeed(news.name, name))
  if (left.length < commandNews.length) commandNews.splice(0, Infinity, ...left)
}

/** Such as a checkout: who commits or stashes these files does it for that. */
export const isHeldUpByFiles = (reason: FailureReason | undefined): boolean =>
  reason === 'changedFiles' || reason === 'manyChangedFiles' || isHeldUpByNewFiles(reason)
/** A stash may leave these where they are. */
export const isHeldUpByNewFiles = (reason: FailureReason | undefined): boolean =>
  reason === 'newFiles' || reason === 'manyNewFiles'
/** Several files are told with commas between them. */
const asWords = (text: string) => ` ${text.replaceAll(',', ' ')} `
/** Nobody shall read on what is in the way once it isn't. */
function followObstacle(news: CommandNews): void {
  const { cwd, name } = news
  const { message = '', reason } = news.failure ?? {}
  const look = async () => {
    const worktree = await invokeBackend('get_git_worktree', { cwd }).catch(() => null)
    if (!worktree || !commandNews.includes(news)) return
    const { staged, unstaged } = worktree
    // The first window does without it.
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
  // Once for all that an installation writes, say.
  const end = subscribeGitWorktreeChanges(cwd, useDebounceFn(look, 300))
  watch(() => !news.isFree && commandNews.includes(news), end, { once: true })
}
/** Forgets what failed in a folder where the next command is given, but for pushes, pulls and files in the way: those still need work. */
export function dismissOlderNews(cwd: string): void {
  const isOpen = ({ failure, isFree, name }: CommandNews) =>
    failure === null || EXCHANGES.includes(name) || (isHeldUpByFiles(failure.reason) && !isFree)
  const left = commandNews.filter(news => news.cwd !== cwd || isOpen(news))
  if (left.length < commandNews.length) commandNews.splice(0, Infinity, ...left)
}

/** What a person's command does in a folder now. */
export const commandUnderWay = (cwd: string): string | undefined =>
  commandNews.find(news => news.cwd === cwd && news.failure === null)?.name

/** Most commands have ended by then, and need no word. */
const TELL_MS = 1000
const isSignInSight = () =>
  [...(globalThis.document?.querySelectorAll('[data-at-work]') ?? [])].some(sign => sign.checkVisibility())
let count = 0
/** Says that it is under way, unless a row, a button or a pane in sight does; gives the end of it. */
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

/** Gives what is to be called at the end, with the reason if it failed. */
export function followCommand(
  cwd: string,
  name: string,
): (failure: Failure | null, remedies?: readonly CommandRemedy[]) => void {
  dismissOlderNews(cwd)
  dismissCommandNews(cwd, name)
  commandNews.push({ cwd, name, failure: null })
  const news = commandNews.at(-1)!
  const endTelling = tellIfLong(name)
  return (failure, remedies) => {
    endTelling()
    // The same was begun again meanwhile, which tells its own end.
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
/** Whoever writes elsewhere would miss it: where no pane in sight keeps a failure, its toast stays until it is settled. */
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
