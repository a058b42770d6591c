/*
 * Checks with real files in a temporary folder that a terminal's record and its stored output
 * agree. The database is a stub, and the sessions are plain objects with just the members that
 * saving uses, around a real `OutputRing`.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Backend } from '../service.ts'
import { OutputRing } from './output-ring.ts'
import { TerminalRecords } from './terminal-records.ts'
import type { TerminalSession } from './terminal-session.ts'

function openRecords(put = (..._: unknown[]) => {}) {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-records-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const documents = { put, list: () => [], delete() {} }
  return { folder, records: new TerminalRecords({ folder, database: { documents } } as unknown as Backend) }
}

test('a record fits the stored output, though a shell printed on while its long output was read', async () => {
  const put = vi.fn()
  const { records } = openRecords(put)
  const ring = new OutputRing(Buffer.from('epoch 1\n'))
  const store = () => ({ key: 'shell', epoch: 1, blocks: { endOffset: ring.endOffset } })
  // Saving awaits this before it calls `store`, so the 8 bytes of the first line have grown to 10.
  // A record made earlier would give 8 for its blocks.
  const settle = async () => ring.push(Buffer.from('$ '))
  await records.save({ key: 'shell', ring, running: true, store, settle } as unknown as TerminalSession)
  expect(put.mock.lastCall![2]).toMatchObject({ outputSize: 10, blocks: { endOffset: 10 } })
})

test('output that a shell prints as it ends is stored once, however often the end is noted', async () => {
  const { folder, records } = openRecords()
  const ring = new OutputRing()
  const store = () => ({ key: 'shell', epoch: 1 })
  const session = { key: 'shell', ring, running: true, store, settle: () => Promise.resolve() }
  const note = () => records.note(session as unknown as TerminalSession)
  // Reads the whole folder, so a leftover second file would fail the test too.
  const stored = () =>
    readdirSync(join(folder, 'terminals')).map(name => readFileSync(join(folder, 'terminals', name), 'utf8'))
  ring.push(Buffer.from('prices\n'))
  note()
  await records.saveAll()
  ring.push(Buffer.from('logout\n'))
  session.running = false
  note()
  await records.saveAll()
  note()
  // Outlasts the 30 ms after which `note` appends output, but not the 3 s until it saves. The
  // append therefore runs here, and must add nothing to the finished file.
  await new Promise(resolve => setTimeout(resolve, 200))
  await records.saveAll()
  expect(stored()).toEqual(['prices\nlogout\n'])
})
