/*
 * Pins down how a remote's address leads to a forge, a repository name and the address of a
 * sibling repository. The tables feed literal accounts and repositories to the exported functions,
 * without a project folder. The first two cover the order in which findOrigin decides, the third
 * the path below which a forge lives, and the last the rewriting of an address for a fork.
 */
import { expect, test } from 'vitest'
import { parseRemoteUrl } from '../git/remote-address.ts'
import { findOrigin, findRepoOfRemote, type ProjectRepo, siblingUrl } from './project-repos.ts'

test.each([
  ['git@code.firm.test:ann/app', 'gitea', 'code.firm.test:3000'],
  ['https://firm.test/ann/app', 'gitea', 'firm.test'],
  ['https://firm.test/git/ann/app', 'gitlab', 'firm.test/git'],
  ['git@below.firm.test:ann/app', 'gitlab', 'below.firm.test/git'],
  ['https://codeberg.org/ann/app', 'forgejo', 'codeberg.org'],
  ['https://gitlab.firm.test/ann/app', 'gitlab', 'gitlab.firm.test'],
  ['https://git.firm.test/ann/app', undefined, undefined],
])(
  "%s is at a forge of the person's accounts, a public one, or one with a telling name",
  (url, ...expected) => {
    const found = findOrigin(parseRemoteUrl(url)!, [
      { forge: 'gitea', instance: 'code.firm.test:3000' },
      { forge: 'gitea', instance: 'firm.test' },
      { forge: 'gitlab', instance: 'firm.test/git' },
      { forge: 'gitlab', instance: 'below.firm.test/git' },
    ])
    expect([found?.forge, found?.instance]).toEqual(expected)
  },
)

test.each([
  ['git@github-work:acme/app.git', 'github.com', 'github.com'],
  ['git@github.com-work:acme/app.git', 'ssh.github.com', 'github.com'],
  // Behind a proxy, the computer's own address says nothing.
  ['git@gitlab.firm.test:acme/app.git', '10.0.0.5', 'gitlab.firm.test'],
  ['git@code.firm.test:acme/app.git', 'github.com', 'code.firm.test'],
])('%s, which leads to %s, belongs to %s', (url, sshHost, instance) => {
  const known = [{ forge: 'gitea', instance: 'code.firm.test' }] as const
  // An account with the same host wins before sshHost is considered, so the last row stays at
  // code.firm.test although SSH leads to github.com.
  expect(findOrigin(parseRemoteUrl(url)!, known, sshHost)?.instance).toBe(instance)
})

test.each([
  ['https://firm.test/git/team/sub/app.git', 'team/sub/app'],
  ['https://firm.test/wiki/team/app.git', null],
  // Over SSH, this is a group that is called like the path.
  ['git@firm.test:git/app.git', 'git/app'],
])('at a forge below a path, %s is the repository %s', (remote, expected) => {
  const url = 'https://firm.test/git/team/app.git'
  // Without remotes, the lookup by name finds nothing, and the argument is parsed as an address.
  const repo = { forge: 'gitlab', instance: 'firm.test/git', url, remotes: [] as ProjectRepo['remotes'] }
  expect(findRepoOfRemote(repo as ProjectRepo, remote)).toBe(expected)
})

test.each([
  ['git@github.com:acme/app.git', 'github', 'acme/app', 'ann/app', 'git@github.com:ann/app.git'],
  [
    'git@ssh.dev.azure.com:v3/o/a%20b/app',
    'azure-devops',
    'o/a b/app',
    'o/a b/mine',
    'git@ssh.dev.azure.com:v3/o/a%20b/mine',
  ],
  [
    'https://dev.azure.com/o/p/_git/app',
    'azure-devops',
    'o/p/app',
    'o/q/app',
    'https://dev.azure.com/o/q/_git/app',
  ],
  [
    'https://dev.azure.com/o/_git/app',
    'azure-devops',
    'o/app/app',
    'o/q/app',
    'https://dev.azure.com/o/q/_git/app',
  ],
] as const)('the address of a fork of %s has the same form', (url, forge, repoFullName, fork, expected) => {
  const instance = forge === 'github' ? 'github.com' : 'dev.azure.com'
  // The last row's address leaves out the project, so o/app/_git/app isn't found in it and
  // cloneAddress builds the result. The other rows replace the path in place.
  expect(siblingUrl({ url, forge, instance, repoFullName } as ProjectRepo, fork)).toBe(expected)
})
