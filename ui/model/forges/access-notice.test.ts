/*
 * Checks the title and the next step of access notices. `build` describes a GitHub request that
 * has no data yet, and each case overrides just the fields it is about.
 */
import { expect, test } from 'vitest'
import { buildForgeAccessNotice, type ForgeAccessInput } from './access-notice.ts'

const GITHUB = { forge: 'github', instance: 'github.com' }
const GITLAB = { forge: 'gitlab', instance: 'git.acme.org' }
/**
 * `details` is merged into the availability, `rest` into the input around it.
 */
const build = (kind: string | null, rest: Partial<ForgeAccessInput> = {}, details = {}) =>
  buildForgeAccessNotice({
    availability: kind
      ? ({ kind, message: 'Details.', ...details } as ForgeAccessInput['availability'])
      : null,
    signedOut: false,
    hasData: false,
    subject: 'acme/app',
    origin: GITHUB,
    githubClientId: null,
    nowMs: 1000,
    // A fixed text keeps the titles independent of the clock and time zone of the machine.
    formatTime: ms => (ms ? '9:30' : ''),
    ...rest,
  })

// `nowMs` is 1000, so a retry at 2000 is still ahead and no action is offered, while one at 500
// has passed and the user may retry. Being signed out has to win even if data is shown, and single
// sign-on reported by GitLab has to become a plain refusal.
test.each([
  ['offline', {}, {}, 'Can’t reach GitHub', 'retry'],
  ['unauthorized', { origin: GITLAB }, {}, 'GitLab rejected the stored token', 'connect'],
  ['rateLimited', {}, { retryAtMs: 2000 }, 'GitHub rate limit reached — retrying at 9:30', 'none'],
  ['rateLimited', {}, { retryAtMs: 500 }, 'GitHub rate limit reached — retrying at 9:30', 'retry'],
  [
    'ssoRequired',
    {},
    { actionUrl: 'https://x' },
    'GitHub requires single sign-on for this repository.',
    'open',
  ],
  ['ssoRequired', { origin: GITLAB }, {}, 'GitLab refused this request', 'retry'],
  [null, { signedOut: true, hasData: true }, {}, 'Not connected to GitHub', 'connect'],
  ['ok', {}, {}, 'Could not load acme/app.', 'retry'],
])('the notice for "%s" names the next step', (kind, rest, details, title, action) => {
  expect(build(kind, rest, details)).toMatchObject({ title, action })
})
test('no notice while an earlier result is shown and nothing is wrong', () => {
  // `ok` has no case of its own, so `hasData` alone decides between null and a notice.
  expect(build('ok', { hasData: true })).toBeNull()
})
test('the notice says that the CLI login of a different account can’t be used', () => {
  const notice = build(
    'orgAccessRestricted',
    { forgeCli: 'other-account', githubClientId: 'id' },
    { org: 'acme' },
  )
  expect(notice).toMatchObject({
    title: 'The acme organization restricts third-party OAuth apps.',
    actionUrl: 'https://github.com/settings/connections/applications/id',
  })
  // The hint about the CLI has to follow the advice after a single space.
  expect(notice!.detail).toMatch(/approve it\. The GitHub CLI is signed in as a different account/)
})
