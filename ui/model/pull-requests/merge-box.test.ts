/*
 * Tests the title of the checks row, the target for rerunning a check and the states of reviewers.
 * The `run` builder supplies a completed, failed check that isn't required, so each case names
 * only the fields that matter to it.
 */
import type { CheckRun } from '@shared/pull-requests/checks.ts'
import type { PullRequestTimelineItem } from '@shared/pull-requests/records.ts'
import { expect, it } from 'vitest'
import { rerunTarget } from './checks.ts'
import { buildChecksRow } from './merge-box.ts'
import { deriveReviewerStates, reviewerStateBadge } from './reviewers.ts'

const run = (fields: Partial<CheckRun>): CheckRun => ({
  id: 9,
  name: 'test',
  status: 'completed',
  conclusion: 'failure',
  htmlUrl: null,
  detailsUrl: null,
  appSlug: null,
  appName: null,
  required: false,
  startedAt: null,
  completedAt: null,
  ...fields,
})
const required = run({ required: true })
const job = (id: number) => `https://github.com/a/b/actions/runs/${id}/job/1`

// The title says "required" only if all failed checks are required: one optional failure among
// them makes it count all three.
it.each([
  ['1 required check failed', [required]],
  ['2 required checks failed', [required, required]],
  ['3 checks failed', [required, required, run({})]],
])('the title of failed checks is "%s"', (title, runs) =>
  expect(
    buildChecksRow({
      forge: 'github',
      instance: '',
      repoFullName: '',
      number: 1,
      status: 'failing',
      fetchedAtMs: 0,
      runs,
    }),
  ).toMatchObject({ title, shortTitle: `${runs.length} failed`, detail: `${runs.length} failed` }),
)

// Run id 123 is taken from the address. With run 0 the target falls back to the check's own id, 9
// from `run`.
it.each([
  [{ detailsUrl: job(123) }, { kind: 'actionsRun', runId: 123 }],
  [
    { detailsUrl: job(0), kind: 'status' },
    { kind: 'checkRun', checkRunId: 9, checkKind: 'status' },
  ],
  [{ id: undefined }, null],
  [{ conclusion: 'action_required' }, null],
  [{ status: 'in_progress' }, null],
] as [Partial<CheckRun>, unknown][])('the rerun target of a check with %o is %o', (fields, target) =>
  expect(rerunTarget(run(fields))).toEqual(target),
)

it('derives the state of each reviewer', () => {
  const review = (authorLogin: string, state: PullRequestTimelineItem['state']) =>
    ({ kind: 'review', authorLogin, state, authorAvatarUrl: null }) as PullRequestTimelineItem
  // Logins match regardless of case, so the approval by "ann" belongs to the requested "ANN".
  // Bob's later comment doesn't replace his approval, and "me", the last argument, is left out.
  const reviewers = deriveReviewerStates(
    ['ANN', 'cy', 'me'],
    [
      review('ann', 'approved'),
      review('Bob', 'approved'),
      review('bob', 'commented'),
      review('Me', 'commented'),
    ],
    'me',
  )
  expect(reviewers.map(reviewer => [reviewer.login, reviewerStateBadge(reviewer).label])).toEqual([
    ['ann', 'Awaiting review · approved before'],
    ['Bob', 'Approved'],
    ['cy', 'Awaiting review'],
  ])
})
