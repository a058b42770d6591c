import type { ActivityItem } from '@shared/contract/app.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { threadTitle } from './read-view.ts'
import type { Thread } from './thread.ts'

function linkedTask({ link }: Thread['record']['view']): ActivityItem['task'] {
  if (link?.kind !== 'task' || !link.taskNumber) return undefined
  return { projectId: String(link.projectId), taskId: String(link.taskId), number: Number(link.taskNumber) }
}
/**
 * Describes a thread for the list of everything that is running. Null if its agent doesn't run and everything is stored, or if the
 * thread belongs to another agent's turn.
 */
export function describeThread({ agent, record, isWorking }: Thread): ActivityItem | null {
  const { view, details } = record
  // The assistant's work for another agent is part of that agent's turn.
  if ((!isWorking && !agent.session && !record.isUnsaved) || view.purpose === 'orvoCompanion') return null
  const task = linkedTask(view)
  const label = threadTitle(view, details)
  const { cwd, projectRootPath, provider, threadId } = view
  return {
    key: `ai:${threadId}`,
    kind: 'aiThread',
    label,
    binding: createAiBinding(provider, cwd, label, threadId, { projectRootPath }),
    cwd: projectRootPath ?? cwd,
    displayStatus: isWorking ? 'running' : 'idle',
    live: isWorking || agent.isServing,
    ...((isWorking || agent.session) && { stop: isWorking ? 'aiTurn' : 'aiAgentProcess' }),
    ...(record.isUnsaved && { isUnsaved: true }),
    threadId,
    ...(task && { task }),
  }
}
