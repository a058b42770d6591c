import { expect, test } from 'vitest'
import { buildCheckoutNotice, type PullRequestCheckout } from './checkout-sync.ts'

const checkout: PullRequestCheckout = {
  path: '/trees/pay',
  kind: 'environment',
  branch: 'cards',
  dirty: false,
  trackedDirty: false,
  localAhead: 0,
  remoteAhead: 2,
  push: 'upstream',
}
const untracked = { dirty: true }
const tracked = { dirty: true, trackedDirty: true }
const apart = { localAhead: 1 }

test.each<[what: string, Partial<PullRequestCheckout>, title: string | null, action?: 'resolve']>([
  ['nothing while it can simply be moved', {}, null],
  ['nothing while it lacks no commits', { ...apart, remoteAhead: 0 }, null],
  [
    'what a refresh has not done',
    { fastForward: 'failed' },
    'The pull request has 2 commits the pay environment does not.',
  ],
  [
    'a choice once both sides moved',
    apart,
    'The pay environment and the pull request have diverged.',
    'resolve',
  ],
  [
    'the forced push that new files leave possible',
    { ...apart, ...untracked },
    'The pay environment and the pull request have diverged.',
    'resolve',
  ],
  [
    'no choice where nobody may push',
    { ...apart, ...untracked, push: 'blocked' },
    'The pay environment has 1 commit the pull request, opened by ann, does not, and the pull request has 2 commits it does not.',
  ],
  [
    'no choice over work that would be lost',
    { ...apart, ...tracked },
    'The pay environment has 1 commit the pull request, opened by ann, does not, and the pull request has 2 commits it does not.',
  ],
  [
    'above all that its counts are old',
    { ...apart, headReplaced: true, kind: 'project' },
    'The project working tree at pay was measured against a head that is gone.',
  ],
])('a checkout tells %s', (_, given, title, action) => {
  const notice = buildCheckoutNotice({ checkout: { ...checkout, ...given }, authorLogin: 'ann' })
  expect([notice?.title ?? null, notice?.action === 'resolve']).toEqual([title, action === 'resolve'])
})
