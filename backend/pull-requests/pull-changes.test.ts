import { expect, test } from 'vitest'
import { PullChanges } from './pull-changes.ts'

test.each([
  { result: {}, merged: true },
  { result: { isQueued: true }, merged: false },
])(
  'if the forge answers a merge with $result and then nothing more, merged is $merged',
  async ({ result, merged }) => {
    const detail = { summary: { number: 1, state: 'open', merged: false } }
    const silence = () => Promise.reject(new Error('offline'))
    const reader = {
      findPull: () => ({ repo: {}, forge: { change: () => result } }),
      facts: () => ({ value: { detail } }),
      factsAnew: silence,
      refreshParts: silence,
      toDetail: (_: object, { value }: { value: { detail: object } }) => value.detail,
    }
    const request = { method: 'merge', commitTitle: '', commitMessage: '', headSha: 'a' } as const
    const of = { cwd: '/', repoFullName: 'acme/app', number: 1 }
    const { pullRequest } = await new PullChanges(reader as never, {} as never).apply(of, {
      kind: 'merge',
      request: { ...request, deleteBranch: false },
    })
    expect(pullRequest.summary.merged).toBe(merged)
  },
)
