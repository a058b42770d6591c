/*
 * Checks which state PullChanges.apply reports after a merge that the forge accepted, when reading
 * it again fails or still gives the open state. The merge must then show as done, unless the forge
 * has only queued it.
 */
import { expect, test } from 'vitest'
import { PullChanges } from './pull-changes.ts'

const before = { value: { detail: { summary: { number: 1, state: 'open', merged: false } } } }
const silence = () => Promise.reject(new Error('offline'))

test.each([
  { name: 'nothing more', read: silence, result: {}, merged: true },
  { name: 'the state from before', read: () => Promise.resolve(before), result: {}, merged: true },
  { name: 'nothing more', read: silence, result: { isQueued: true }, merged: false },
])(
  'if a forge answers a merge with $result and then $name, merged is $merged',
  async ({ read, result, merged }) => {
    // A stub with just the methods that apply calls for a merge. The rejected refreshParts shows
    // that a failed refresh doesn't fail the change.
    const reader = {
      findPull: () => ({ repo: {}, forge: { change: () => result } }),
      facts: () => before,
      factsAnew: read,
      refreshParts: silence,
      toDetail: (_: object, { value }: typeof before) => value.detail,
    }
    const texts = { commitTitle: '', commitMessage: '' }
    const request = { ...texts, method: 'merge', headSha: 'a', deleteBranch: false } as const
    const of = { cwd: '/', repoFullName: 'acme/app', number: 1 }
    const changes = new PullChanges(reader as never, {} as never)
    const { pullRequest } = await changes.apply(of, { kind: 'merge', request })
    expect(pullRequest.summary.merged).toBe(merged)
  },
)
