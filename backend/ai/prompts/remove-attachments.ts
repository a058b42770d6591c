import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as letOthersRun } from 'node:timers/promises'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { removeFileSync } from '@system/files.ts'
import type { Backend } from '../../service.ts'

/** Name that `storeAttachments` gives to a file. */
const STORED = /\b[0-9a-f]{64}(?:\.\w{1,10})?/g

/**
 * Returns a function that deletes the stored attachments of a thread, except those that another thread or draft uses, too. Called
 * before the thread is deleted.
 */
export async function prepareAttachmentRemoval(
  { database, folder }: Backend,
  view: AiSessionView,
): Promise<() => void> {
  const place = (name: string) => join(folder, 'ai-attachments', name)
  const own = new Set(
    JSON.stringify(view)
      .match(STORED)
      ?.filter(name => existsSync(place(name))),
  )
  if (!own.size) return () => {}
  const { sql } = database
  const spare = (texts: unknown[]) => {
    for (const text of texts as string[]) for (const name of own) if (text.includes(name)) own.delete(name)
  }
  spare(sql.prepare('SELECT body FROM doc').pluck().all())
  const readThread = sql
    .prepare(
      `SELECT fields FROM ai_thread WHERE id = :id UNION ALL SELECT ops FROM ai_patch WHERE thread = :id
        UNION ALL SELECT body FROM ai_turn WHERE thread = :id UNION ALL SELECT body FROM ai_turn_before WHERE thread = :id`,
    )
    .pluck()
  for (const id of sql.prepare('SELECT id FROM ai_thread WHERE id != ?').pluck().all(view.threadId)) {
    if (!own.size) break
    spare(readThread.all({ id }))
    // The threads may have hundreds of megabytes.
    await letOthersRun()
  }
  return () => own.forEach(name => removeFileSync(place(name)))
}
