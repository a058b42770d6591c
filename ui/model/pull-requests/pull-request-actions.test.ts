/*
 * Tests which action becomes the main button, which ones remain in the menu, and which commit
 * message each merge method gets. Casts let the cases give only the fields that the functions
 * read.
 */
import type { PullRequestActions, PullRequestDetail } from '@shared/pull-requests/records.ts'
import { pullRequestNumberFromCommitMessage } from '../git/commit-pull-request.ts'
import { expect, test } from 'vitest'
import {
  type PullRequestActionHandlers,
  pullRequestMergeMessage,
  pullRequestPrimaryAction,
  pullRequestSecondaryActions,
} from './pull-request-actions.ts'

// In the second row a direct merge isn't possible, so auto-merge is the main action and "Merge"
// moves to the menu; in the third they swap. The "Checking…" action still has the id `merge`,
// which keeps "Merge" out of the menu.
test.each<[given: Partial<PullRequestActions>, main: string | undefined, menu: string[]]>([
  [{ showMerge: true, canMerge: true, canClose: true }, 'Merge', ['Close pull request']],
  [{ showMerge: true, canEnableAutoMerge: true }, 'Enable auto-merge', ['Merge']],
  [{ showMerge: true, canMerge: true, canEnableAutoMerge: true }, 'Merge', ['Enable auto-merge']],
  [{ showMerge: true, mergeabilityChecking: true }, 'Checking if it can be merged…', []],
  [{ canMarkReady: true, canEditMetadata: true }, 'Ready for review', ['Edit…']],
  [{ canReopen: true }, 'Reopen', []],
  [{}, undefined, []],
])('the primary action is not repeated in the menu: %j', (given, main, menu) => {
  const actions = given as PullRequestActions
  // The handlers can be missing because no action is run here.
  const handlers = {} as PullRequestActionHandlers
  const primary = pullRequestPrimaryAction(actions, handlers, false)
  expect(primary?.label).toBe(main)
  const entries = pullRequestSecondaryActions(actions, handlers, primary?.id ?? null)
  expect(entries.map(({ label }) => label)).toEqual(menu)
})

test('the merge message names the head branch, the squash message lists the commits and credits, a rebase has none', () => {
  const pull = {
    summary: { number: 7, title: ' Pay by card ' },
    headRef: 'cards',
    headRepoFullName: 'ann/shop',
    isCrossRepository: true,
  } as PullRequestDetail
  const describe = (subject: string, ...credits: string[]) => ({
    subject,
    messageTooltip: `${subject}\n\n${credits.join('\n')}`,
  })
  const [ann, bob] = ['Signed-off-by: Ann <ann@shop.example>', 'Co-authored-by: Bob <bob@shop.example>']
  const textOf = (method: 'merge' | 'squash' | 'rebase') =>
    pullRequestMergeMessage(method, pull, [
      describe('Add cards', ann),
      describe('Fix cards', 'Fixes: #3', bob, ann),
    ])
  expect(textOf('merge')).toEqual({
    title: 'Merge pull request #7 from ann/cards',
    message: 'Pay by card',
  })
  // Ann's sign-off is in both commits but is listed once, at its first position. "Fixes: #3" is
  // not a credit and is dropped.
  expect(textOf('squash')).toEqual({
    title: 'Pay by card (#7)',
    message: `* Add cards\n* Fix cards\n\n${ann}\n${bob}`,
  })
  expect(textOf('rebase')).toEqual({ title: '', message: '' })
  // GitLab numbers are written with "!". The titles also have to be readable for
  // `pullRequestNumberFromCommitMessage`, which must find 7 in both.
  for (const [method, title] of [
    ['merge', 'Merge pull request !7 from ann/cards'],
    ['squash', 'Pay by card (!7)'],
  ] as const) {
    expect(pullRequestMergeMessage(method, { ...pull, forge: 'gitlab' }, null).title).toBe(title)
    expect(pullRequestNumberFromCommitMessage(title)).toBe(7)
  }
})
