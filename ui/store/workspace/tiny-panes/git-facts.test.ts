/*
 * Checks that the preview of a blame chooses its latest change by the time of the commit and not
 * by the time the change was written.
 */
import type { GitBlameCommit } from '@shared/contract/git.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { expect, test } from 'vitest'
import type { Velmora } from '../../store-slices.ts'
import { buildGitTinyPaneFacts } from './git-facts.ts'

test('the latest change in the preview of a blame is the commit made last, also after a rebase', () => {
  // The times are relative to now because the preview words them by their age.
  const now = Date.now()
  const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString()
  const commit = (summary: string, written: number, committed: number): Partial<GitBlameCommit> => ({
    summary,
    shortSha: summary,
    author: 'Ada',
    authorTime: hoursAgo(written),
    committerTime: hoursAgo(committed),
  })
  // "rebased" was written first, 9 hours ago, but committed last, 2 hours ago. Sorting by
  // authorTime would pick "plain" instead.
  const commits = { a: commit('plain', 5, 5), b: commit('rebased', 9, 2) }
  const store = { getGitBlame: () => ({ totalLines: 2, commits }) } as unknown as Velmora
  const binding = { kind: 'gitBlame', projectId: 'shop', cwd: '/shop', path: 'a', rev: null }
  const facts = buildGitTinyPaneFacts(store, binding as PaneBinding)
  expect([facts.headline, facts.rows?.[0]?.meta]).toEqual(['rebased', '2 hours ago · rebased'])
})
