/*
 * Provokes real file system errors in a temporary folder and compares the sentences made from
 * them, then does the same with an error that has nothing to do with files.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { explainFailure } from './storage/explain-failure.ts'

test('explains why a file cannot be created or copied', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-explain-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'picture.png')
  writeFileSync(file, '')
  // The expected texts stand for the codes EEXIST, ENOTDIR, ENOENT and EISDIR, in this order.
  const failures: [work: () => void, told: string][] = [
    [() => mkdirSync(file, { recursive: true }), `${file} is no folder, and Orvo needs one there.`],
    [
      () => mkdirSync(join(file, 'in'), { recursive: true }),
      `${join(file, 'in')} lies in something that is no folder.`,
    ],
    [() => copyFileSync(file, join(folder, 'gone', 'a.png')), `The folder is gone: ${join(folder, 'gone')}`],
    [() => copyFileSync(file, folder), `${folder} is a folder.`],
  ]
  for (const [work, told] of failures) {
    // Declared anew for each entry, so that the error of one can't pass for that of the next.
    let failure: unknown
    try {
      work()
    } catch (error) {
      failure = error
    }
    expect(explainFailure(failure)).toBe(told)
  }
})

test('an error whose code is a number is told in its own words', () => {
  // A `DOMException` with this name has the code 20, not a text such as `ENOENT`.
  const stopped = new DOMException('The request was stopped.', 'AbortError')
  expect(explainFailure(stopped)).toBe('The request was stopped.')
})
