import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useVelmora } from '../useVelmora.ts'

/** After this a person wonders whether the remote answers at all. */
const SLOW_MS = 8000

/** Offers to stop what waits for a remote, unless `end` comes soon. `name` is what the person called for. */
export function offerRemoteStop(
  projectId: string,
  name: string,
  placeIn: (folder: string) => string = folder => folder,
): { end: () => void; isStopped: () => boolean } {
  const project = useVelmora().getProjectById(projectId)
  if (!project) return { end() {}, isStopped: () => false }
  const place = placeIn(project.path)
  const id = `slow-remote:${place}:${name}`
  let isStopped = false
  let isOffered = false
  function withdraw(): void {
    if (isOffered) useToastQueue().remove(id)
  }
  function stop(): void {
    isStopped = true
    withdraw()
    invokeBackend('stop_git_remote', { place }).catch(() => {})
  }
  const timer = setTimeout(() => {
    isOffered = true
    useToastQueue().add({
      id,
      title: 'The remote takes its time',
      description: `${project.name}: ${name} still waits for an answer.`,
      icon: 'i-lucide-hourglass',
      duration: 0,
      ui: { title: 'whitespace-normal!' },
      actions: [{ label: 'Stop', color: 'neutral', variant: 'outline', onClick: stop }],
    })
  }, SLOW_MS)
  return {
    end() {
      clearTimeout(timer)
      withdraw()
    },
    isStopped: () => isStopped,
  }
}
