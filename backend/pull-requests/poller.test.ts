import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Backend } from '../service.ts'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { putProject } from '../workspace/app-data.ts'
import { Poller } from './poller.ts'
import type { Place, PullReader } from './pull-reader.ts'

test('a review takes its request off the lists, but not that of a mirror at another forge', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-poller-'))
  const database = openDatabase(folder, migrations, () => {})
  const backend = { database, emit() {}, onClientGone() {}, onFocusChange() {}, onEvent() {} }
  const toPlace = (forge: string) =>
    ({ repo: { forge, instance: `${forge}.com`, repoFullName: 'acme/app' } }) as Place
  const reader = { find: (path: string) => Promise.resolve(toPlace(path.slice(1))) } as unknown as PullReader
  const poller = new Poller(backend as unknown as Backend, reader)
  onTestFinished(() => {
    poller.close()
    database.close()
    rmSync(folder, { recursive: true })
  })
  for (const id of ['gitlab', 'github']) {
    putProject(database.documents, { id, name: id, path: `/${id}`, scriptGroups: [] })
    const signals = { repoFullName: 'acme/app', reviewRequested: [{ number: 7 }], fetchedAtMs: 1 }
    database.documents.put('pull-request-signals', id, signals)
  }
  const countAsked = (id: string) =>
    database.documents.get<{ reviewRequested: unknown[] }>('pull-request-signals', id)!.reviewRequested.length
  reader.onReviewed(toPlace('github'), 7)
  await expect.poll(() => countAsked('github')).toBe(0)
  expect(countAsked('gitlab')).toBe(1)
})
