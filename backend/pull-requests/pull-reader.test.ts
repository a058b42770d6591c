import { expect, test } from 'vitest'
import type { Backend } from '../service.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import type { AvailabilityBook } from './availability.ts'
import type { Forge } from './forges/forge.ts'
import type { Kept, KeptAnswers } from './kept-answers.ts'
import type { ProjectRepo, ProjectRepos } from './project-repos.ts'
import { type Place, PullReader } from './pull-reader.ts'

test('an answer that was overtaken takes back nothing that the person wrote meanwhile', async () => {
  const answers = new Map<string, Kept<unknown>>()
  const kept = {
    get: (key: string) => answers.get(key),
    put(key: string, value: unknown) {
      answers.set(key, { value, fetchedAtMs: Date.now() })
      return answers.get(key)
    },
  } as unknown as KeptAnswers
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
  const availability = { note() {} } as unknown as AvailabilityBook
  const reader = new PullReader(
    { emit } as unknown as Backend,
    {} as ForgeAccounts,
    {} as ProjectRepos,
    kept,
    availability,
  )
  const repo = { forge: 'github', instance: 'github.com', repoFullName: 'acme/app' } as ProjectRepo
  const place: Place = { cwd: '/app', repo, forge, login: 'me' }

  const slow = reader.threads(place, 1, true)
  const afterReply = reader.refreshParts(place, 1, ['threads'])
  await expect.poll(() => waiting.length).toBe(2)
  waiting[1]!(['question', 'reply'])
  await afterReply
  waiting[0]!(['question'])
  expect((await slow).threads.map(({ id }) => id)).toEqual(['question', 'reply'])
  expect(told).toEqual([['question', 'reply']])
  // The forge itself doesn't count them.
  expect(counts.at(-1)).toBe(2)
})
