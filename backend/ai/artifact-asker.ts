import type { ArtifactAsker } from '../library/artifact-tools.ts'
import type { Database } from '../storage/database.ts'
import { listProjects } from '../workspace/app-data.ts'
import { threadTitle } from './read-view.ts'
import type { Threads } from './threads.ts'

/** Returns the project whose artifacts a thread's agent may use, and the origin that is recorded with artifacts it creates. */
export function describeArtifactAsker(
  threads: Threads,
  { documents }: Database,
  threadId: string,
): ArtifactAsker {
  const { details, view } = threads.get(threadId).record
  const { cwd, link, projectRootPath, provider } = view
  const root = projectRootPath ?? cwd
  const projectId = listProjects(documents).find(({ path }) => path === root)?.id ?? null
  if (link?.kind === 'task' && typeof link.taskId === 'string') {
    const [linked, number] = [link.projectId, link.taskNumber]
    if (typeof linked === 'string' && typeof number === 'number')
      return { projectId, origin: { kind: 'task', projectId: linked, taskId: link.taskId, number } }
  }
  const label = threadTitle(view, details)
  return { projectId, origin: { kind: 'aiThread', threadId, provider, cwd, projectRootPath, label } }
}
