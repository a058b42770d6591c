import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Backend } from '../service.ts'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { listNotifications, notifyOfRun, STATE, withdrawState } from './notifications.ts'

test('stopping a run that hangs leaves the message that another run has failed since', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-told-'))
  const database = openDatabase(folder, migrations, () => {})
  onTestFinished(() => {
    database.close()
    rmSync(folder, { recursive: true })
  })
  const backend = { database, emit() {} } as unknown as Backend
  const tell = (executionId: string, title: string) =>
    notifyOfRun(backend, { id: 'nightly' }, { executionId, title, body: '', urgency: 'normal' }, STATE)
  tell('hangs', 'still runs')
  tell('other', 'failed')
  withdrawState(backend, { id: 'nightly' }, 'hangs')
  expect(listNotifications(backend).map(({ title }) => title)).toEqual(['failed'])
  withdrawState(backend, { id: 'nightly' }, 'other')
  expect(listNotifications(backend)).toEqual([])
})
