/*
 * Checks how reads of a folder are shared, repeated or dropped when the folder is marked as
 * changed. The tests settle each read by hand, so a change can be placed between its start and its
 * end. Each test uses folders of its own, because the revisions are kept in a module-level map
 * that outlives a single test.
 */
import { expect, test } from 'vitest'
import { createCwdRevisionReader, markGitWorktreeChanged } from './cwd-revisions.ts'

/**
 * Waits for a timer, which fires after the pending promise callbacks, so a read that was asked for
 * has started by then.
 */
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

test('concurrent reads with the same key share one request', async () => {
  const { reads, published, ask } = open()
  const both = [ask('/a'), ask('/a')]
  await settled()
  expect(reads.length).toBe(1)
  reads[0]!('clean')
  expect(await Promise.all(both)).toEqual(Array(2).fill({ status: 'current', value: 'clean' }))
  expect(published).toEqual(['clean', 'clean'])
})

test('a read that began before a change is never published, and the next read waits for its end', async () => {
  const { reads, published, ask } = open()
  const early = ask('/b')
  await settled()
  markGitWorktreeChanged('/b')
  const late = ask('/b')
  await settled()
  // The late call hasn't started its own read yet. It waits for the first one to end, although
  // that result is already outdated.
  expect(reads.length).toBe(1)
  reads[0]!('old')
  await settled()
  reads[1]!('new')
  expect([await early, await late]).toEqual([{ status: 'superseded' }, { status: 'current', value: 'new' }])
  expect(published).toEqual(['new'])
})

test('a read that a change outdated is repeated if no newer call replaces it', async () => {
  const { reads, published, ask } = open()
  const both = [ask('/e'), ask('/e')]
  await settled()
  markGitWorktreeChanged('/e')
  reads[0]!('old')
  await settled()
  reads[1]!('new')
  expect(await Promise.all(both)).toEqual(Array(2).fill({ status: 'current', value: 'new' }))
  // Both callers go round again after the outdated result and share the second request, so two
  // reads are enough for two calls.
  expect([reads.length, published]).toEqual([2, ['new', 'new']])
})

test("a change in another folder doesn't affect a read", async () => {
  const { reads, published, ask } = open()
  const read = ask('/c')
  await settled()
  markGitWorktreeChanged('/d')
  reads[0]!('clean')
  expect(await read).toEqual({ status: 'current', value: 'clean' })
  expect([reads.length, published]).toEqual([1, ['clean']])
})

test('a failed read is followed by a new one', async () => {
  const { reads, published, ask } = open()
  const first = ask('/f')
  await settled()
  // Resolving with a rejected promise makes the read itself fail.
  reads[0]!(Promise.reject(new Error('no git')))
  await expect(first).rejects.toThrow('no git')
  const second = ask('/f')
  await settled()
  reads[1]!('clean')
  await second
  expect(published).toEqual(['clean'])
})
