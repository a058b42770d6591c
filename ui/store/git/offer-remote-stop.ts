import { useVelmora } from '../useVelmora.ts'
import { offerStop, REMOTE_TITLE, type SlowWork } from './slow-work.ts'

/** Offers to stop what waits for a remote, unless `end` comes soon. `name` is what the person called for. */
export function offerRemoteStop(
  projectId: string,
  name: string,
  placeIn: (folder: string) => string = folder => folder,
): SlowWork {
  const project = useVelmora().getProjectById(projectId)
  if (!project) return { end() {}, isStopped: () => false }
  const place = placeIn(project.path)
  const description = `${project.name}: ${name} still waits for an answer.`
  return offerStop(
    place,
    { id: `slow-remote:${place}:${name}`, title: REMOTE_TITLE, description },
    // What is only read is read again.
    name === 'Fetch' ? undefined : `${name} · ${project.name}`,
  )
}
