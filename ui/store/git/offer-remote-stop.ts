import { useVelmora } from '../useVelmora.ts'
import { hasOrders } from './orders-in-turn.ts'
import { offerStop, REMOTE_TITLE, type SlowWork } from './slow-work.ts'

export function offerRemoteStop(
  projectId: string,
  name: string,
  placeIn: (folder: string) => string = folder => folder,
): SlowWork {
  const project = useVelmora().getProjectById(projectId)
  if (!project) return { begin() {}, end() {}, isStopped: () => false }
  const place = placeIn(project.path)
  let waits = hasOrders(place)
  const tell = () => ({
    id: `slow-remote:${place}:${name}`,
    ...(waits
      ? {
          title: `${name} waits for its turn`,
          description: `${project.name}: it begins after what you asked for before.`,
        }
      : { title: REMOTE_TITLE, description: `${project.name}: ${name} still waits for an answer.` }),
  })
  // Closing the window warns about running pushes and pulls, but not about a fetch, which loses nothing if it is cut off.
  const sent = name === 'Fetch' ? undefined : `${name} · ${project.name}`
  const work = offerStop({ name, place, sent }, tell)
  return {
    ...work,
    begin() {
      waits = false
      work.begin()
    },
  }
}
