import { expect, test } from 'vitest'
import { findOrigin, parseRemoteUrl } from './project-repos.ts'

test.each([
  ['https://github.com/acme/app.git', 'github.com', 'acme/app'],
  ['git@github.com:acme/app', 'github.com', 'acme/app'],
  ['ssh://git@ssh.github.com:443/acme/app.git', 'github.com', 'acme/app'],
  ['ssh://git@git.firm.test:2222/team/sub/app.git', 'git.firm.test', 'team/sub/app'],
  ['http://127.0.0.1:4100/acme/app.git/', '127.0.0.1:4100', 'acme/app'],
  ['git@ssh.dev.azure.com:v3/org/project/app', 'dev.azure.com', 'v3/org/project/app'],
])('reads the address %s', (url, host, path) => {
  expect(parseRemoteUrl(url)).toEqual({ host, path })
})
test.each(['/srv/git/app.git', '../app', 'file:///srv/app.git', ''])('%j lies at no forge', url => {
  expect(parseRemoteUrl(url)).toBeNull()
})

test("a host is a forge's by an account there, its fame or its name", () => {
  const known = [{ forge: 'gitea' as const, instance: 'code.firm.test:3000' }]
  expect(findOrigin('code.firm.test', known)?.forge).toBe('gitea')
  expect(findOrigin('codeberg.org', [])?.forge).toBe('forgejo')
  expect(findOrigin('gitlab.firm.test', [])).toEqual({ forge: 'gitlab', instance: 'gitlab.firm.test' })
  expect(findOrigin('git.firm.test', [])).toBeNull()
})
