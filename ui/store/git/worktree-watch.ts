/*
 * Keeps backend watches alive for the folders that have listeners and passes change notices on to
 * them. The first subscription of a folder starts its watch, and one shared interval requests all
 * watches again every 30 seconds. When the last listener leaves, the unwatch is delayed by 45
 * seconds, and a new subscription in that time cancels it.
 */
import type { EventPayload } from '@shared/contract/index.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { markGitWorktreeChanged } from './cwd-revisions.ts'

const RENEW_MS = 30_000
/** How long a folder is still watched after its last listener is gone. Panes are often shown again soon. */
const LINGER_MS = 45_000

export type GitWorktreeChangedNotice = EventPayload<'git:worktree-changed'>
type Listener = (notice: GitWorktreeChangedNotice) => void

const leaseId = crypto.randomUUID()
const watched = new Map<string, Set<Listener>>()
const ending = new Map<string, ReturnType<typeof setTimeout>>()
let renewal: ReturnType<typeof setInterval> | undefined

async function send(command: 'watch_git_worktree' | 'unwatch_git_worktree', cwd: string): Promise<void> {
  if (!hasBackend()) return
  await invokeBackend(command, { cwd, leaseId }).catch(error =>
    console.warn(`[git] ${command} failed`, error),
  )
}

export function handleGitWorktreeChanged(notice: GitWorktreeChangedNotice): void {
  markGitWorktreeChanged(notice.cwd)
  watched.get(notice.cwd)?.forEach(listener => listener(notice))
}

export function subscribeGitWorktreeChanges(cwd: string, listener: Listener): () => void {
  // A wrapper for each subscription, so that the same function subscribed twice has two entries in
  // the set and each unsubscribe removes only its own.
  const own: Listener = notice => listener(notice)
  let listeners = watched.get(cwd)
  if (!listeners) {
    watched.set(cwd, (listeners = new Set()))
    clearTimeout(ending.get(cwd))
    ending.delete(cwd)
    renewal ??= setInterval(() => {
      for (const path of watched.keys()) void send('watch_git_worktree', path)
    }, RENEW_MS)
    void send('watch_git_worktree', cwd)
  }
  listeners.add(own)

  return () => {
    // A second call of the same unsubscribe finds nothing to delete and stops here, so it can't
    // end a watch that a later subscriber has started.
    if (!listeners.delete(own) || listeners.size || watched.get(cwd) !== listeners) return
    watched.delete(cwd)
    const end = () => {
      ending.delete(cwd)
      void send('unwatch_git_worktree', cwd)
    }
    ending.set(cwd, setTimeout(end, LINGER_MS))
    if (watched.size) return
    clearInterval(renewal)
    renewal = undefined
  }
}

/**
 * The backend forgets its watches when it restarts, so they are requested again. Listeners are notified, too, unless `refresh` is
 * false.
 */
export async function rewatchGitWorktrees({ refresh = true } = {}): Promise<void> {
  await Promise.all([...watched.keys()].map(cwd => send('watch_git_worktree', cwd)))
  if (refresh) watched.forEach((_, cwd) => handleGitWorktreeChanged({ cwd }))
}
