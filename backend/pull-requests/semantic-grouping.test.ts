import { afterAll, expect, test } from 'vitest'
import { TestRepository } from '../git/test-repository.ts'
import { readPullChunks } from './git/pull-chunks.ts'
import { checkGroups } from './grouping-tools.ts'
import { carryGroups } from './semantic-grouping.ts'

const repository = new TestRepository()
afterAll(() => repository.remove())
const lines = (changes: Record<number, string>) =>
  Array.from({ length: 30 }, (_, i) => `${changes[i + 1] ?? `line ${i + 1}`}\n`).join('')

test('after a push, unchanged chunks keep their group and new ones are listed', async () => {
  const { cwd } = repository
  repository.write('a.txt', lines({}))
  const baseSha = repository.commit('Begin')
  repository.write('a.txt', lines({ 5: 'five', 20: 'twenty' }))
  repository.write('new.txt', 'new\n')
  const before = await readPullChunks({ cwd, baseSha, headSha: repository.commit('Change') })
  expect(before.chunks.map(({ kind, path }) => `${kind} ${path}`)).toEqual([
    'hunk a.txt',
    'hunk a.txt',
    'file new.txt',
  ])
  const [five, twenty, file] = before.chunks.map(({ id }) => id)
  const groups = [{ label: 'Numbers', rationale: 'In words', chunkIds: [five, twenty] }]
  const checked = checkGroups(before.chunks, groups)
  expect(checked.otherChunkIds).toEqual([file])
  expect(() => checkGroups(before.chunks, [...groups, ...groups])).toThrow('in another group already')

  repository.write('a.txt', lines({ 1: 'one\nand more', 5: 'five', 20: '20' }))
  const now = await readPullChunks({ cwd, baseSha, headSha: repository.commit('Change again') })
  const stored = { grouping: { ...checked, formatVersion: 2 }, threadId: 't', headSha: 'h' }
  const carried = carryGroups({ stored, chunks: before.chunks }, now.chunks)
  expect(carried.groups).toEqual([{ label: 'Numbers', rationale: 'In words', chunkIds: [five] }])
  expect(carried.fresh.map(({ newRange }) => newRange?.start)).toEqual([1, 21])
})
