/*
 * Checks which cached summary of a pull request counts as newest, and when one that was opened
 * before counts as changed. The states hold just the fields that the functions read, hence the
 * casts.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { expect, test } from 'vitest'
import type { AppState } from '../app/app-state.ts'
import { findNewestPullRequestSummary, isPullRequestUpdatedSinceViewed } from './summaries.ts'

const pull = pullRequestId({ repoFullName: 'ann/shop', number: 1 })
/**
 * Takes a single-digit hour, since the zero is fixed. Timestamps of equal shape sort as text in
 * order of time.
 */
const at = (hour: number) => ({ number: 1, updatedAt: `2026-06-17T0${hour}:00:00Z` }) as PullRequestSummary

test.each([
  { held: 1, listed: 2, expected: 2 },
  { held: 3, listed: 2, expected: 3 },
  { held: null, listed: 2, expected: 2 },
])('findNewestPullRequestSummary returns the later of details ($held) and list ($listed)', one => {
  const pullRequests = {
    detailsByKey: one.held ? { [`shop#${pull}`]: { summary: at(one.held) } } : {},
    listsByKey: { 'shop:allOpen': { repoFullName: 'ann/shop', pullRequests: [at(one.listed)] } },
  }
  const state = { pullRequests } as unknown as Pick<AppState, 'pullRequests'>
  expect(findNewestPullRequestSummary(state, 'shop', pull)).toEqual(at(one.expected))
})

// The second key names only project and number; a view time stored under it must still be found
// when asking with the full key.
test.each([`shop#${pull}`, 'shop#1'])(
  'a pull request that was opened is news again once it changes (%s)',
  key => {
    const explorer = { pullRequestLastViewedAt: { [key]: at(2).updatedAt } }
    const state = { explorer } as unknown as Pick<AppState, 'explorer'>
    const isNews = (hour: number) => isPullRequestUpdatedSinceViewed(state, `shop#${pull}`, at(hour))
    // The same time as the last view isn't news; only a later one is.
    expect([isNews(2), isNews(3)]).toEqual([false, true])
  },
)
