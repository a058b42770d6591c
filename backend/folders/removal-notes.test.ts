/*
 * Plays a disk that runs full between two removals, with a map in place of the database, and
 * checks that `RemovalNotes` still records the second.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Backend } from '../service.ts'
import { RemovalNotes } from './removal-notes.ts'

test('a removal can be recorded on a full disk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-notes-'))
  const notes = new Map<string, unknown>()
  let isFull = false
  const documents = {
    put(_kind: string, id: string, value: unknown) {
      // Plays a full disk. Once the reserved file is deleted, there is space again.
      if (isFull && existsSync(join(folder, 'removal-reserve'))) throw new Error('ENOSPC')
      notes.set(id, value)
    },
    delete: (_kind: string, id: string) => notes.delete(id),
  }
  const removals = new RemovalNotes({ folder, database: { documents } } as unknown as Backend)
  removals.begin({ path: '/one' })
  removals.end('/one')
  // The first removal has already written the reserve file. From here on `put` fails until that
  // file is deleted, so the second try succeeds.
  isFull = true
  removals.begin({ path: '/two' })
  expect([...notes.keys()]).toEqual(['/two'])
  rmSync(folder, { recursive: true })
})
