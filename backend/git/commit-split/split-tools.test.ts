import { expect, test } from 'vitest'
import type { GitCommitSplitCommit } from '@shared/contract/commit-split.ts'
import { createSplitTools } from './split-tools.ts'

test('a chunk belongs to the last commit that names it; commits can be removed and reordered', async () => {
  const range = { start: 1, count: 1 }
  const chunks = ['c1', 'c2', 'c3'].map(id => {
    const place = { path: 'a', previousPath: null, oldRange: range, newRange: range }
    return { id, kind: 'hunk' as const, additions: 1, deletions: 1, ...place }
  })
  // The commits are parsed anew at each read, because the real ones come from the database.
  let stored = '[]'
  const tools = createSplitTools(() => ({
    get commits() {
      return JSON.parse(stored) as GitCommitSplitCommit[]
    },
    readChanges: () => Promise.resolve({ files: [], chunks }),
    readPatch: () => Promise.resolve(''),
    note: (_, commits) => (stored = commits ? JSON.stringify(commits) : stored),
    finish: () => {},
  }))
  const use = async (name: string, args = {}) =>
    (await tools.find(tool => tool.name === name)!.run('thread', args, new AbortController().signal)) as {
      id: string
    }
  const plan = () =>
    (JSON.parse(stored) as GitCommitSplitCommit[]).map(({ chunkIds, message }) => [message, ...chunkIds])

  await expect(use('finish_commit_plan')).rejects.toThrow('no commits')
  const first = await use('commit', { message: 'One', chunkIds: ['c1', 'c2'] })
  const second = await use('commit', { message: 'Two', chunkIds: ['c2', 'c3'] })
  expect(plan()).toEqual([
    ['One', 'c1'],
    ['Two', 'c2', 'c3'],
  ])
  await expect(use('commit', { message: 'Three', chunkIds: ['c9'] })).rejects.toThrow('no chunks c9')
  await use('reorder_commits', { ids: [second.id, first.id] })
  expect(plan().map(([message]) => message)).toEqual(['Two', 'One'])
  await use('remove_commit', { id: second.id })
  expect(plan()).toEqual([['One', 'c1']])
})
