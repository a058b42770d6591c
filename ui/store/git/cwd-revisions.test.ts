import { expect, test } from 'vitest'
import { createCwdRevisionReader, markGitWorktreeChanged } from './cwd-revisions.ts'

const settled = () => new Promise(done => setTimeout(done))

function open() {
  const reader = createCwdRevisionReader()
  const reads: ((value: string | Promise<string>) => void)[] = []
  const published: string[] = []
  const ask = (cwd: string, key = 'status') =>
    reader.run(key, cwd, {
      read: () => new Promise<string>(done => reads.push(done)),
      publish: value => void published.push(value),
    })
  return { reads, published, ask }
}

test('who asks while a read is pending shares it', async () => {
  const { reads, published, ask } = open()
  const both = [ask('/a'), ask('/a')]
  await settled()
  expect(reads.length).toBe(1)
  reads[0]!('clean')
  expect(await Promise.all(both)).toEqual(Array(2).fill({ status: 'current', value: 'clean' }))
  expect(published).toEqual(['clean', 'clean'])
})

test('what was read before a change is never published, and the next read waits for its end', async () => {
  const { reads, published, ask } = open()
  const early = ask('/b')
  await settled()
  markGitWorktreeChanged('/b')
  const late = ask('/b')
  await settled()
  expect(reads.length).toBe(1)
  reads[0]!('old')
  await settled()
  reads[1]!('new')
  expect([await early, await late]).toEqual([{ status: 'superseded' }, { status: 'current', value: 'new' }])
  expect(published).toEqual(['new'])
})

test('what a change overtook is read again for all who wait when nobody else asks for it', async () => {
  const { reads, published, ask } = open()
  const both = [ask('/e'), ask('/e')]
  await settled()
  markGitWorktreeChanged('/e')
  reads[0]!('old')
  await settled()
  reads[1]!('new')
  expect(await Promise.all(both)).toEqual(Array(2).fill({ status: 'current', value: 'new' }))
  expect([reads.length, published]).toEqual([2, ['new', 'new']])
})

test('a change elsewhere leaves a read alone, and a failed read is followed by a new one', async () => {
  const { reads, published, ask } = open()
  const first = ask('/c')
  await settled()
  markGitWorktreeChanged('/d')
  reads[0]!(Promise.reject(new Error('no git')))
  await expect(first).rejects.toThrow('no git')
  const second = ask('/c')
  await settled()
  reads[1]!('clean')
  await second
  expect(published).toEqual(['clean'])
})
