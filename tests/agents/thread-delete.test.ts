/*
 * Stores recognizable words in a thread's prompt and pictures, deletes the thread, and searches
 * the raw bytes of the data folder for them. A second thread shares one picture, so that word has
 * to survive the deletion and a restart while the others vanish.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { backend, folder, project, restart } from '../support/agent-project.ts'
import { ThreadClient } from '../support/thread-client.ts'

/** Returns which of the words can be read in any stored file. */
function findReadable(words: readonly string[]): string[] {
  const files = readdirSync(join(folder, 'data'), { recursive: true, withFileTypes: true })
  const texts = files
    .filter(file => file.isFile())
    .map(file => readFileSync(join(file.parentPath, file.name)))
  // The words are compared as plain bytes, so one stored in an encoded form would go unnoticed.
  // The check before the deletion rules that out by finding all three.
  return words.filter(word => texts.some(text => text.includes(word)))
}
const picture = (words: string) => ({
  kind: 'image' as const,
  name: 'quince.png',
  mimeType: 'image/png',
  size: words.length,
  path: null,
  dataBase64: Buffer.from(words).toString('base64'),
})

test('nothing of a deleted thread can be read in the stored files, and other threads keep their pictures', async () => {
  const words = ['Zwetschgenkuchen', 'Quittenmarmelade', 'Birnenmost']
  const thread = await ThreadClient.open(backend, { cwd: project })
  await thread.send('say hello to the Zwetschgenkuchen', {
    attachments: [picture('Quittenmarmelade'), picture('Birnenmost')],
  })
  await thread.idle()
  const other = await ThreadClient.open(backend, { cwd: project })
  await other.send('say hello', { attachments: [picture('Birnenmost')] })
  await other.idle()
  expect(findReadable(words)).toEqual(words)

  await backend.invoke('delete_ai_session_history_entry', { threadId: thread.threadId })
  expect(findReadable(words)).toEqual(['Birnenmost'])
  // The search is repeated after a restart because stopping and starting can write files again.
  await restart('SIGTERM')
  expect(findReadable(words)).toEqual(['Birnenmost'])
})
