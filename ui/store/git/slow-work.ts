import { commitPlace } from '@shared/remote-places.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

/** After this a person wonders whether anything happens at all. */
const SLOW_MS = 8000
/** Who waits for something else's end wonders sooner. */
const WAITING_MS = 1000

export const REMOTE_TITLE = 'The remote takes its time'

export interface SlowWork {
  /** Called when what it had to wait for is done: its own time counts from here. */
  begin: () => void
  end: () => void
  isStopped: () => boolean
}
interface Told {
  id: string
  title: string
  description: string
}
/** What is under way, and says so after this time; `sent` names what would be cut off with the window. */
const underWay = new Set<{ place: string; sent?: string; offerAfter: (ms: number) => void }>()
export const listUnsent = (): string[] => [...underWay].flatMap(({ sent }) => sent ?? [])
/** Whether a folder's commits may be on their way to a remote: a pull only brings some. */
export const isSending = (cwd: string): boolean =>
  [...underWay].some(({ place, sent = '' }) => place === cwd && /^(?:Push|Publish|Sync)\b/.test(sent))

/** Offers to stop what takes long, unless `end` comes soon. What is told is asked for by then. */
export function offerStop(place: string, tell: () => Told, sent?: string): SlowWork {
  let isStopped = false
  let isOffered = false
  let hasEnded = false
  let timer: ReturnType<typeof setTimeout>
  const { id } = tell()
  function withdraw(): void {
    if (isOffered) useToastQueue().remove(id)
    isOffered = false
  }
  function stop(): void {
    isStopped = true
    withdraw()
    invokeBackend('stop_git_remote', { place }).catch(() => {})
  }
  async function offer(): Promise<void> {
    // Nobody knows how far it is, nor can stop it, while the backend is out of reach.
    const isReached = await invokeBackend('health_check').then(
      () => true,
      () => false,
    )
    if (hasEnded || isStopped) return
    if (!isReached) return offerAfter(SLOW_MS)
    isOffered = true
    useToastQueue().add({
      ...tell(),
      icon: 'i-lucide-hourglass',
      duration: 0,
      ui: { title: 'whitespace-normal!' },
      actions: [{ label: 'Stop', color: 'neutral', variant: 'outline', onClick: stop }],
    })
  }
  function offerAfter(ms: number): void {
    clearTimeout(timer)
    if (!isStopped) timer = setTimeout(offer, ms)
  }
  offerAfter(SLOW_MS)
  const own = { place, sent, offerAfter }
  underWay.add(own)
  return {
    begin() {
      withdraw()
      offerAfter(SLOW_MS)
    },
    end() {
      hasEnded = true
      clearTimeout(timer)
      underWay.delete(own)
      withdraw()
    },
    isStopped: () => isStopped,
  }
}

async function whileOffered<T>(place: string, told: Told, run: () => Promise<T>, sent?: string): Promise<T> {
  const { end } = offerStop(place, () => told, sent)
  try {
    return await run()
  } finally {
    end()
  }
}
const folderName = (cwd: string) => cwd.split(/[\\/]/).pop()
/** What runs hooks, as a person calls it. */
export type HookedWork = 'checkout' | 'cherry-pick' | 'commit' | 'merge' | 'operation' | 'rebase' | 'revert'
/** Hooks may test or install for minutes, and nothing else changes the folder meanwhile. */
export const whileCommitting = <T>(
  cwd: string,
  commit: () => Promise<T>,
  what: HookedWork = 'commit',
): Promise<T> => {
  const description = `${folderName(cwd)}: a hook may still be at work. Other changes wait for it.`
  const told = { id: `slow-commit:${cwd}`, title: `The ${what} takes its time`, description }
  return whileOffered(commitPlace(cwd), told, commit)
}
/** For what a worktree exchanges with its remote. */
export const whileAtRemote = <T>(cwd: string, what: 'Push' | 'Pull', run: () => Promise<T>): Promise<T> => {
  const description = `${folderName(cwd)}: ${what} still waits for an answer.`
  return whileOffered(
    cwd,
    { id: `slow-remote:${cwd}:${what}`, title: REMOTE_TITLE, description },
    run,
    `${what} · ${folderName(cwd)}`,
  )
}

const tellSoon = (wanted: string, ms: number): void =>
  underWay.forEach(({ place, offerAfter }) => place === wanted && offerAfter(ms))
/** To be called by what has to wait for a commit there. */
export const tellCommitFirst = (cwd: string): void => tellSoon(commitPlace(cwd), WAITING_MS)
/** To be called by what isn't sent, as the remote has yet to answer something else. */
export const tellRemoteFirst = (cwd: string): void => tellSoon(cwd, 0)
