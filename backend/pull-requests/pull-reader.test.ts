/*
 * Tests how `PullReader` stores, refreshes and reports answers, using a fake forge and a store in
 * memory. Each test changes what the forge would answer, reads again, and checks the returned
 * values or the reported events. Several depend on the order in which requests are sent and
 * answered, so their steps can't be swapped.
 */
import type { CheckRun } from '@shared/pull-requests/checks.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Backend } from '../service.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { AvailabilityBook } from './availability.ts'
import type { Forge } from './forges/forge.ts'
import { ForgeError } from './forges/http.ts'
import type { Kept, KeptAnswers } from './kept-answers.ts'
import type { ProjectRepo, ProjectRepos } from './project-repos.ts'
import { type Place, PullReader } from './pull-reader.ts'

/**
 * Builds the place by hand instead of through `find`, so the accounts and project repositories can
 * stay empty objects. A forge needs just the methods that a test reaches.
 */
function makeReader(forge: Partial<Forge>, emit: (name: string, news: never) => void = () => {}) {
  const answers = new Map<string, Kept<unknown>>()
  const kept = {
    get: (key: string) => answers.get(key),
    put(key: string, value: unknown) {
      answers.set(key, { value, fetchedAtMs: Date.now() })
      return answers.get(key)
    },
  } as unknown as KeptAnswers
  const availability = { note() {} } as unknown as AvailabilityBook
  const reader = new PullReader(
    { emit } as unknown as Backend,
    {} as ForgeAccounts,
    {} as ProjectRepos,
    kept,
    availability,
  )
  const repo = { forge: 'github', instance: 'github.com', repoFullName: 'acme/app' } as ProjectRepo
  const place: Place = { cwd: '/app', repo, forge: forge as Forge, login: 'me' }
  return { reader, place }
}

test('checks of a commit are read again after a while, because no event reports their changes', async () => {
  // The fake clock also drives `Date.now()`, by which the reader judges the age of an answer.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const names = ['build', 'test']
  // Each request uses up one name, so the names show how many requests were sent. The second
  // question must be answered from the store, or it would already get `test`.
  const readChecks = () => Promise.resolve([{ name: names.shift()! } as CheckRun])
  const { place, reader } = makeReader({ readChecks })
  const ask = async () => (await reader.commitChecks(place, 'a', false))?.[0]?.name
  expect(await ask()).toBe('build')
  expect(await ask()).toBe('build')
  // A minute is well past the 15 seconds for which an answer counts as fresh. `commitChecks` then
  // waits for the new answer instead of returning the old one first.
  vi.advanceTimersByTime(60_000)
  expect(await ask()).toBe('test')
})

test('checks are behind once the pull request has another result, whoever has read that', async () => {
  const summary = { number: 1, updatedAt: '', checks: 'passing' }
  const forge = {
    // Copies the summary for each answer. With a shared object, the change below would reach the
    // stored record without a new read.
    readFacts: () => Promise.resolve({ detail: { headSha: 'a', summary: { ...summary } } }),
    readChecks: () => Promise.resolve([]),
  } as unknown as Forge
  const { place, reader } = makeReader(forge)
  await reader.checks(place, 1, true)
  expect(reader.isBehind(place, 1, 'checks')).toBe(false)
  summary.checks = 'failing'
  await reader.facts(place, 1, true)
  expect(reader.isBehind(place, 1, 'checks')).toBe(true)
})

test("a late answer doesn't replace a newer one", async () => {
  const waiting: ((texts: string[]) => void)[] = []
  const forge = {
    readFacts: () => Promise.resolve({ detail: { headSha: 'a', summary: { number: 1 } } }),
    readThreads: () =>
      new Promise(done =>
        waiting.push(texts =>
          done({ threads: texts.map(body => ({ id: body })), truncated: false, viewerLogin: 'me' }),
        ),
      ),
  } as unknown as Forge
  const told: string[][] = []
  const counts: (number | undefined)[] = []
  type News = { threads: { id: string }[]; summary?: { unresolvedThreads?: number } }
  function emit(name: string, { summary, threads }: News) {
    if (name === 'git:pull-request-review-threads') told.push(threads.map(({ id }) => id))
    if (name === 'git:pull-request') counts.push(summary?.unresolvedThreads)
  }
  const { place, reader } = makeReader(forge, emit)

  // This request is sent first but answered last. `refreshParts` doesn't join it, but sends a
  // second one after it has read the facts, hence the wait for two entries.
  const slow = reader.threads(place, 1, true)
  const afterReply = reader.refreshParts(place, 1, ['threads'])
  await expect.poll(() => waiting.length).toBe(2)
  waiting[1]!(['question', 'reply'])
  await afterReply
  waiting[0]!(['question'])
  // Even the slow caller gets the newer threads, because the reader drops its own late answer. No
  // second event follows either.
  expect((await slow).threads.map(({ id }) => id)).toEqual(['question', 'reply'])
  expect(told).toEqual([['question', 'reply']])
  // This forge doesn't report the number of unresolved threads, so they are counted here.
  expect(counts.at(-1)).toBe(2)
})

test('a long list stays complete when only its first page is read again, without closed entries', async () => {
  // The entries are a second apart, newest first, because the reader compares `updatedAt` to
  // decide which old entries still belong below a new first page.
  let pulls = Array.from({ length: 250 }, (_, i) => ({
    number: 250 - i,
    updatedAt: new Date(1e12 - i * 1000).toISOString(),
  }))
  const readLists = (_: unknown, most: number) => Promise.resolve([{ allOpen: pulls.slice(0, most) }])
  const { place, reader } = makeReader({ readLists } as unknown as Forge)
  const count = async (force: boolean) => (await reader.list(place, 'allOpen', force)).pullRequests.length
  // Exactly 100 entries means that the list may go on, so this call also starts reading the whole
  // list in the background.
  expect(await count(true)).toBe(100)
  await expect.poll(() => count(false)).toBe(250)
  pulls = pulls.filter(({ number }) => number !== 240)
  // The new page holds 250 to 150 without 240, which makes 100 entries. The stored 149 to 1 are
  // added, while 240 is newer than the page's last entry and therefore dropped: 100 + 149 = 249.
  expect(await count(true)).toBe(249)
})

test('a merged pull request is reported with a way to check if its repository had another name', async () => {
  const addresses: Record<string, string> = {
    'acme/app': 'inc/app/1',
    'inc/app': 'inc/app/1',
    'zoo/app': 'zoo/app/1',
  }
  const summary = { number: 1, merged: false }
  const readFacts = (name: string) =>
    addresses[name]
      ? Promise.resolve({ detail: { headSha: 'a', summary: { ...summary, htmlUrl: addresses[name] } } })
      : Promise.reject(new ForgeError('notFound', 'gone'))
  const { place, reader } = makeReader({ readFacts } as unknown as Forge)
  const told: Promise<boolean>[] = []
  reader.onMerged = (_pull, isAlsoCalled) =>
    void told.push(...['inc/app', 'zoo/app', 'old/app'].map(name => isAlsoCalled(name)))
  // The first read stores the unmerged state. `onMerged` runs when a later answer differs from a
  // stored one, so the second read is the one that calls it.
  await reader.facts(place, 1, true)
  summary.merged = true
  await reader.facts(place, 1, true)
  // `inc/app` leads to the same address as `acme/app`, and `zoo/app` to another. `old/app` isn't
  // found, which counts as a plain no rather than an error.
  expect(await Promise.all(told)).toEqual([true, false, false])
})
