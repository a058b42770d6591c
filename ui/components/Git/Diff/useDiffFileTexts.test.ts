/*
 * Tests the loading of diff texts with requests that are answered by hand. `open` runs the loader
 * in an effect scope over a replaceable list of entries and records the requests in the order they
 * start. Each test asks for files, settles the oldest open request with `answer`, where null means
 * failure, and compares the short strings that `tell` makes of a file's state.
 */
import type { GitFileTexts } from '@shared/contract/git.ts'
import { expect, test } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { DiffFileEntry } from '@/model/git/diff-types.ts'
import { useDiffFileTexts } from './useDiffFileTexts.ts'

const entry = (key: string, fields: Partial<DiffFileEntry> = {}): DiffFileEntry => ({
  key,
  file: { path: key, previousPath: null, kind: 'modified', additions: 1, deletions: 1, binary: false },
  revision: 1,
  ...fields,
})
/**
 * A timer fires after the promise callbacks that are already queued, so the loader can store an
 * answer and start the next request first.
 */
const settled = () => new Promise(done => setTimeout(done))

function open(first: DiffFileEntry[]) {
  const entries = shallowRef(first)
  const asked: { key: string; answer: (text: string | null) => void }[] = []
  const texts = effectScope().run(() =>
    useDiffFileTexts({
      entries: () => entries.value,
      shouldLoad: () => true,
      load:
        () =>
        ({ key }) =>
          new Promise<Partial<GitFileTexts> | null>(done =>
            asked.push({ key, answer: text => done(text === null ? null : { newText: text }) }),
          ),
    }),
  )!
  async function answer(text: string | null): Promise<void> {
    asked.shift()!.answer(text)
    await settled()
  }
  // For example `ready old refreshing`. Without a text, the status is followed by a bare space, as
  // in `error `.
  const tell = (key: string) => {
    const state = texts.states.value.get(key)
    return `${state?.status} ${state?.file.newText ?? ''}${state?.refreshing ? ' refreshing' : ''}`
  }
  return { ...texts, entries, keys: () => asked.map(({ key }) => key), answer, tell }
}

test('four files load at a time, in the order asked, and entries with the same source share one request', async () => {
  const names = ['a', 'b', 'c', 'd', 'e']
  const { requestFiles, keys, answer, tell } = open([
    ...names.map(name => entry(name)),
    entry('f', { sourceKey: 'e' }),
  ])
  requestFiles(names)
  // The files a to d are running and e is queued by now, so this only adds f. The key `unknown`
  // has no entry and is skipped.
  requestFiles([...names, 'f', 'unknown'])
  expect(keys()).toEqual(['a', 'b', 'c', 'd'])
  await answer('A')
  await answer('B')
  // The two answers made room for e and f, but f has the source of e and waits for the same
  // request.
  expect(keys()).toEqual(['c', 'd', 'e'])
  await answer('C')
  await answer('D')
  await answer('E')
  expect([tell('e'), tell('f')]).toEqual(['ready E', 'ready E'])
})

test('a changed file keeps its text until the new one has loaded or failed', async () => {
  const { requestFiles, entries, answer, tell } = open([entry('a')])
  requestFiles(['a'])
  await answer('old')
  entries.value = [entry('a', { revision: 2 })]
  requestFiles(['a'])
  expect(tell('a')).toBe('ready old refreshing')
  await answer(null)
  expect(tell('a')).toBe('ready old')
  // The failed refresh left the old text marked with revision 2. Asking for that revision again
  // would do nothing, so the test moves on to 3.
  entries.value = [entry('a', { revision: 3 })]
  requestFiles(['a'])
  await answer('new')
  expect(tell('a')).toBe('ready new')
})

test('an answer for an older list is dropped, and the file is requested again', async () => {
  const { requestFiles, entries, keys, answer, tell } = open([entry('a')])
  requestFiles(['a'])
  entries.value = [entry('a', { revision: 2 })]
  requestFiles(['a'])
  expect(keys()).toEqual(['a', 'a'])
  await answer('old')
  // The first answer belongs to the list before the change, so its text isn't shown, and the
  // second request is still open.
  expect(tell('a')).toBe('loading ')
  await answer('new')
  expect(tell('a')).toBe('ready new')
})

test('a failed file is only loaded again by a click or for another revision', async () => {
  const { requestFiles, retryFile, entries, keys, answer, tell } = open([entry('a')])
  requestFiles(['a'])
  await answer(null)
  requestFiles(['a'])
  // The second request was skipped because of the error, so nothing is waiting for an answer.
  expect([tell('a'), keys()]).toEqual(['error ', []])
  retryFile('a')
  await answer(null)
  entries.value = [entry('a', { revision: 2 })]
  requestFiles(['a'])
  await answer('mended')
  expect(tell('a')).toBe('ready mended')
})

test('a file that was deleted meanwhile no longer shows its former changes', async () => {
  const { requestFiles, entries, answer, tell } = open([entry('a')])
  requestFiles(['a'])
  await answer('old')
  const { file } = entry('a')
  // The file was not deleted before, so the loader drops its state at once. Nothing is stored
  // until the file is requested, hence `undefined`.
  entries.value = [entry('a', { revision: 2, file: { ...file, kind: 'deleted' } })]
  expect(tell('a')).toBe('undefined ')
})
