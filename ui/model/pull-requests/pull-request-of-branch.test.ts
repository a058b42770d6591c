/*
 * Tests which cached pull request is chosen for a branch when the branch's own status and the
 * lists disagree. Each case fills a small state for the project `shop`.
 */
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { expect, test } from 'vitest'
import type { AppState } from '../app/app-state.ts'
import { pullRequestOfBranch } from './pull-request-of-branch.ts'

/**
 * The defaults match the branch `fix`, so a bare `pull(1)` is found and each case states only what
 * differs.
 */
const pull = (number: number, fields: Partial<PullRequestSummary> = {}) => ({
  number,
  state: 'open',
  headRef: 'fix',
  baseRef: 'main',
  ...fields,
})
const merged = { state: 'closed', merged: true } as const

test.each([
  { title: 'the listed one', listed: pull(1), found: 1 },
  { title: 'the one that the forge returned', asked: pull(2), listed: pull(1), found: 2 },
  { title: 'a merged one if there is no other', asked: pull(2, merged), found: 2 },
  { title: 'a new one listed after the merge of another', asked: pull(2, merged), listed: pull(3), found: 3 },
  {
    title: 'the merged one, although an older list has it as open',
    asked: pull(2, merged),
    listed: pull(2),
    age: 9,
    found: 2,
  },
  { title: 'none for another branch', listed: pull(1, { headRef: 'other' }), found: undefined },
  {
    title: 'none for the same branch of a fork',
    listed: pull(1, { isCrossRepository: true }),
    found: undefined,
  },
  {
    title: "the person's own from their fork",
    listed: pull(1, { isCrossRepository: true }),
    filter: 'yours',
    found: 1,
  },
  {
    title: 'none for the main branch of a fork',
    branch: 'main',
    listed: pull(1, { headRef: 'main' }),
    found: undefined,
  },
])(
  'pullRequestOfBranch finds $title',
  ({ age = 1, asked, branch = 'fix', filter = 'allOpen', found, listed }) => {
    // The status dates from 5 and the list from 10 − `age`. The default age of 1 gives 9, a newer
    // list that counts; an age of 9 gives 1, so the outdated open copy is ignored.
    const pullRequests = {
      branchStatusesByKey: asked ? { [`shop:${branch}`]: { pullRequest: asked, fetchedAtMs: 5 } } : {},
      listsByKey: listed
        ? { [`shop:${filter}`]: { repoFullName: 'ann/shop', pullRequests: [listed], fetchedAtMs: 10 - age } }
        : {},
      detailsByKey: {},
    }
    const state = { pullRequests } as unknown as Pick<AppState, 'pullRequests'>
    // `?.` turns a null result into undefined, which is what the cases without a match expect.
    expect(pullRequestOfBranch(state, 'shop', branch)?.number).toBe(found)
  },
)
