/*
 * Checks what `describeMissingRemote` says of a local branch in three states of its upstream.
 */
import type { GitBranch } from '@shared/contract/git.ts'
import { expect, test } from 'vitest'
import { describeMissingRemote } from './branch-rows.ts'

test.each([
  ['a branch that was never pushed', { upstream: null, gone: false }, 'Unpublished'],
  ['a branch whose remote branch was deleted', { upstream: 'origin/till', gone: true }, 'Upstream gone'],
  ['a pushed branch', { upstream: 'origin/till', gone: false }, null],
])('%s', (_, of, missing) => {
  // Without a list of branches, no remote branch of the same name can replace the upstream.
  expect(describeMissingRemote({ kind: 'local', shortName: 'till', ...of } as GitBranch)).toBe(missing)
})
