/*
 * Checks which notice a checkout gets, and whether that offers a resolution. Each case changes a
 * few fields of one base checkout, and the title shows which branch of buildCheckoutNotice was
 * taken.
 */
import { expect, test } from 'vitest'
import { buildCheckoutNotice, type PullRequestCheckout } from './checkout-sync.ts'

/**
 * Two commits behind, none ahead and without changes. No fast-forward result is set, which is why
 * the unchanged base gives no notice.
 */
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
/**
 * `trackedDirty` stays false here, and that difference decides whether a force push can still be
 * offered.
 */
const untracked = { dirty: true }
const tracked = { dirty: true, trackedDirty: true }
/**
 * Together with the two remote commits of the base, one local commit makes both sides diverge.
 */
const apart = { localAhead: 1 }

// A title of null expects no notice at all. A case without an action expects a notice that only
// informs.
test.each<[what: string, Partial<PullRequestCheckout>, title: string | null, action?: 'resolve']>([
  ['no notice while it can be fast-forwarded', {}, null],
  ['no notice while it lacks no commits', { ...apart, remoteAhead: 0 }, null],
  [
    'a fast-forward that failed',
    { fastForward: 'failed' },
    'The pull request has 2 commits the pay environment does not.',
  ],
  [
    'a choice once both sides have new commits',
    apart,
    'The pay environment and the pull request have diverged.',
    'resolve',
  ],
  [
    'the choice of a force push despite untracked files',
    { ...apart, ...untracked },
    'The pay environment and the pull request have diverged.',
    'resolve',
  ],
  [
    'no choice if pushing is blocked',
    { ...apart, ...untracked, push: 'blocked' },
    'The pay environment has 1 commit the pull request, opened by ann, does not, and the pull request has 2 commits it does not.',
  ],
  [
    'no choice while tracked files have changes',
    { ...apart, ...tracked },
    'The pay environment has 1 commit the pull request, opened by ann, does not, and the pull request has 2 commits it does not.',
  ],
  [
    'outdated counts before anything else',
    { ...apart, headReplaced: true, kind: 'project' },
    'The project working tree at pay was measured against a head that is gone.',
  ],
])('the notice of a checkout shows %s', (_, given, title, action) => {
  const notice = buildCheckoutNotice({ checkout: { ...checkout, ...given }, authorLogin: 'ann' })
  expect([notice?.title ?? null, notice?.action === 'resolve']).toEqual([title, action === 'resolve'])
})
