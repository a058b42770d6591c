import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { expect, test } from 'vitest'
import type { AppState } from '../app/app-state.ts'
import { findNewestPullRequestSummary } from './summaries.ts'

const pull = pullRequestId({ repoFullName: 'ann/shop', number: 1 })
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
