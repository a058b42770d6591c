import { expect, test } from 'vitest'
import type { ThreadRecord } from '../thread-record.ts'
import { database, path, root, write } from './fake-turn.ts'
import { KeptFiles } from './kept-files.ts'
import { ThreadFiles } from './thread-files.ts'

test('a turn that ends while files are still copied lists only what it has changed', async () => {
  write('same', '')
  const view = { threadId: 'thread', cwd: root, turns: [{ id: 'turn' }] } as ThreadRecord['view']
  const record = { view, change: (work: (own: typeof view) => void) => work(view) } as ThreadRecord
  const thread = new ThreadFiles(record, () => database)
  thread.begin('turn')
  const copying = thread.keepUncommitted()
  const diffs = [{ path: path('new'), oldText: null, newText: 'text\n' }]
  thread.note({ toolId: '1', kind: 'edit', paths: [path('new')], diffs, ended: false })
  write('new', 'text\n')
  const { changes, late } = await thread.summarize('turn')
  await copying
  // On a busy machine, the list comes after the turn's end.
  await late?.()
  expect((changes ?? view.turns[0]!.fileChanges)?.fileList).toMatchObject([
    { path: path('new'), kind: 'created' },
  ])
  // A copy that is left would count as the change of a turn that still runs.
  expect(new KeptFiles(() => database, 'thread').list('turn')).toHaveLength(1)
})

test('nothing is undone or redone while the agent works', async () => {
  const thread = new ThreadFiles({ view: { threadId: 'thread', cwd: root } } as ThreadRecord, () => database)
  thread.begin('turn')
  for (const work of [thread.revert('earlier'), thread.redo('earlier')])
    await expect(work).rejects.toThrow('changing files just now')
})
