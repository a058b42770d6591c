/*
 * Adds and changes the comments in a task's timeline. Both methods find the project through the
 * task, because records are edited per project. A change replaces the whole text, so it is first
 * compared with the text that the caller started from.
 */
import type { TaskTimelineAuthor, TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { TaskRecords } from './task-records.ts'

/** Throws if a text was changed by somebody else since the caller read it, because saving would replace that change. */
export function requireSeen(stands: string, over: string | undefined, text: string | undefined): void {
  // Without `over` nothing is compared. If "a" became "b" meanwhile, saving "c" over "a" throws,
  // but saving "b" passes, because nothing would be lost.
  if (over !== undefined && stands !== over && stands !== text)
    throw new Error('Somebody else changed it meanwhile. Save again to see what stands there now.')
}

export class TaskComments {
  constructor(private readonly records: TaskRecords) {}

  add(
    taskId: string,
    body: string,
    attachments: string[],
    author: TaskTimelineAuthor = 'user',
  ): TaskTimelineEntry {
    if (!body.trim() && !attachments.length) throw new Error('Write something first.')
    return this.records.edit(this.records.get(taskId).projectId, edit => {
      edit.get(taskId)
      return edit.entry(taskId, author, { kind: 'comment', body, attachments })
    })
  }
  edit(entryId: string, body: string, attachments?: string[], over?: string): TaskTimelineEntry {
    const found = this.records.store.findPart('entry', entryId)
    if (!found || found.isDeleted || found.part.kind !== 'comment')
      throw new Error('This comment no longer exists.')
    requireSeen(found.part.body ?? '', over, body)
    // Without `attachments` the comment keeps those it has, while an empty list removes them.
    const entry = { ...found.part, body, ...(attachments && { attachments }), editedAt: Date.now() }
    this.records.edit(this.records.get(found.taskId).projectId, edit => edit.putEntry(entry))
    return entry
  }
}
