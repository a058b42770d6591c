import { commitPlace } from '@shared/remote-places.ts'
import { shallowReactive } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

/** After this time, in milliseconds, a toast offers to stop the command. */
const SLOW_MS = 8000
/** If another command has to wait for this one, the toast with the stop button appears after this time already. */
const WAITING_MS = 1000

export const REMOTE_TITLE = 'The remote takes its time'

export interface SlowWork {
  /** Call when the command begins after it has waited for others. The time until it counts as slow then starts anew. */
  begin: () => void
  end: () => void
  isStopped: () => boolean
}
interface Told {
  id: string
  title: string
  description: string
}
interface Stoppable {
  place: string
  /** The command, such as "Push" or "merge". */
  name: string
  /** Names the command if closing the window would cut it off. */
  sent?: string
  offerAfter: (ms: number) => void
  stop: () => void
}
/** Running commands that can be stopped. */
const underWay = shallowReactive(new Set<Stoppable>())
/** Returns a function that stops a running command of a folder, which is listed there as `shown`. */
export const findStop = (cwd: string, shown: string): (() => void) | undefined =>
  [...underWay].find(
    ({ name, place }) =>
      [cwd, commitPlace(cwd)].includes(place) && shown.toLowerCase().includes(name.toLowerCase()),
  )?.stop
export const listUnsentWork = (): string[] => [...underWay].flatMap(({ sent }) => sent ?? [])
/** Whether commits of this folder may be on their way to a remote right now. A pull doesn't count. */
export const isSending = (cwd: string): boolean =>
  [...underWay].some(({ place, sent = '' }) => place === cwd && /^(?:Push|Publish|Sync)\b/.test(sent))

/** Shows a toast that offers to stop a command, unless `end` is called soon. `tell` returns the toast's text. */
export function offerStop(
  { name, place, sent }: Pick<Stoppable, 'name' | 'place' | 'sent'>,
  tell: () => Told,
): SlowWork {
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
    // Without a connection the backend can't stop the command.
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
  const own = { name, place, sent, offerAfter, stop }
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

async function whileOffered<T>(
  work: Parameters<typeof offerStop>[0],
  told: Told,
  run: () => Promise<T>,
): Promise<T> {
  const { end } = offerStop(work, () => told)
  try {
    return await run()
  } finally {
    end()
  }
}
const folderName = (cwd: string) => cwd.split(/[\\/]/).pop()
/** Commands that run git hooks. The names appear in messages. */
export type HookedWork = 'checkout' | 'cherry-pick' | 'commit' | 'merge' | 'operation' | 'rebase' | 'revert'
/** Runs a commit with a button to stop it. Its hooks may run tests for minutes, while all other changes in the folder wait. */
export const whileCommitting = <T>(
  cwd: string,
  commit: () => Promise<T>,
  what: HookedWork = 'commit',
): Promise<T> => {
  const description = `${folderName(cwd)}: a hook may still be at work. Other changes wait for it.`
  const told = { id: `slow-commit:${cwd}`, title: `The ${what} takes its time`, description }
  return whileOffered({ name: what, place: commitPlace(cwd) }, told, commit)
}

const tellSoon = (wanted: string, ms: number): void =>
  underWay.forEach(({ place, offerAfter }) => place === wanted && offerAfter(ms))
/** Call when a command has to wait for a commit. The commit's stop button then appears sooner. */
export const tellCommitFirst = (cwd: string): void => tellSoon(commitPlace(cwd), WAITING_MS)
/** Call when a command isn't sent because another one uses the remote. A button to stop that one then appears immediately. */
export const tellRemoteFirst = (cwd: string): void => tellSoon(cwd, 0)
