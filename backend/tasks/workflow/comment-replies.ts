import { randomUUID } from 'node:crypto'
import type { TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { shortenTitle } from '../../agents/tool-texts.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import type { TaskRecords } from '../task-records.ts'
import { briefOf, discussPrompt } from './step-prompts.ts'
import type { TaskPlaces } from './task-places.ts'

/** Lets an agent reply to a comment on a task. It may read files, but change nothing. */
export async function replyToComment(
  {
    records,
    places,
    work,
    settingsOf,
  }: {
    records: TaskRecords
    places: TaskPlaces
    work: AgentWork
    settingsOf: (task: Task) => EffectiveTaskSettings
  },
  entryId: string,
): Promise<TaskTimelineEntry> {
  const found = records.store.findPart('entry', entryId)
  if (!found || found.isDeleted) throw new Error('This comment no longer exists.')
  const task = records.get(found.taskId)
  const { agentId, model, effort, speed } = settingsOf(task).effective.ai.planning
  const [asked] = (found.part.body ?? '').trim().split('\n', 1)
  const comments = records.store.listParts('entry', task.id).filter(({ kind }) => kind === 'comment')
  const brief = briefOf(task, comments)
  const end = await work.run(
    {
      // The beginning of the id tells the page that the thread is a discussion.
      threadId: `task-discussion-${entryId}-${randomUUID()}`,
      // The title contains the beginning of the comment, because a task may have several discussions.
      title: `#${task.number} Discussion: ${shortenTitle(asked) || task.title}`,
      ...(await places.prepare(task.id, false, false)),
      agent: { agentId: agentId.value, model: model.value, effort: effort.value, speed: speed.value },
      readOnly: true,
      permissionMode: null,
      pictureIds: brief.pictureIds,
      link: { kind: 'task', projectId: task.projectId, taskId: task.id, taskNumber: task.number },
      source: { kind: 'taskStep', taskRef: `#${task.number} ${task.title}` },
    },
    discussPrompt(brief, found.part.body ?? ''),
  )
  if (end.outcome !== 'done') throw new Error(end.error ?? 'The agent was stopped.')
  const body = end.answer.trim()
  if (!body) throw new Error('The agent had no answer.')
  return records.edit(task.projectId, edit => {
    edit.get(task.id)
    return edit.entry(task.id, 'ai', { kind: 'comment', body, attachments: [] })
  })
}
