/*
 * Passes a mix of connected accounts, a GitHub CLI login and project repositories through
 * buildSetupForgeRows. The rows are reduced to label, login, CLI login and project count, so one
 * comparison covers both which rows exist and their order.
 */
import type { ForgeAccount, GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import { expect, test } from 'vitest'
import { buildSetupForgeRows } from './setup-forge-rows.ts'

const account = (
  forge: ForgeAccount['forge'],
  instance: string,
  login = 'ann',
  error: string | null = null,
) => ({ forge, instance, login, source: 'pat', error }) as ForgeAccount
const cli = { authenticated: true, login: 'bob', source: 'cli', cliLogin: 'bob' } as GitHubAuthStatus
const show = (rows: ReturnType<typeof buildSetupForgeRows>) =>
  rows.map(({ choice, cliLogin, login, projectCount }) => [choice.label, login, cliLogin, projectCount])

test('every connected forge has one row, and a CLI login needs confirmation', () => {
  const repo = { forge: 'github' as const, instance: 'github.com', repoFullName: 'acme/app' }
  // The second GitLab account must not add another row for its instance, and the Bitbucket account
  // has an error, so it gets none.
  const input = {
    accounts: [
      account('gitea', 'git.acme.org'),
      account('gitlab', 'lab.acme.org'),
      account('gitlab', 'lab.acme.org', 'carol'),
      account('bitbucket', 'bitbucket.org', 'ann', 'Refused.'),
    ],
    github: cli,
    repos: { a: repo, b: repo, c: null },
    chosen: null,
  }
  expect(show(buildSetupForgeRows(input))).toEqual([
    ['GitHub', null, 'bob', 2],
    ['GitLab', null, null, 0],
    ['Forgejo / Gitea', 'ann', null, 0],
    ['GitLab · lab.acme.org', 'ann', null, 0],
  ])
  // Label and login both match the GitHub row, which counts as the confirmation that turns its
  // login from null into bob.
  const chosen = { label: 'GitHub', login: 'bob' }
  expect(buildSetupForgeRows({ ...input, chosen })[0]).toMatchObject({ login: 'bob' })
})
