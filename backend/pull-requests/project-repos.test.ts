import { expect, test } from 'vitest'
import { findOrigin, type ProjectRepo, siblingUrl } from './project-repos.ts'

test("a host is recognized as a forge by the person's accounts, as a public host, or by its name", () => {
  const known = [{ forge: 'gitea' as const, instance: 'code.firm.test:3000' }]
  expect(findOrigin('code.firm.test', known)?.forge).toBe('gitea')
  expect(findOrigin('codeberg.org', [])?.forge).toBe('forgejo')
  expect(findOrigin('gitlab.firm.test', [])).toEqual({ forge: 'gitlab', instance: 'gitlab.firm.test' })
  expect(findOrigin('git.firm.test', [])).toBeNull()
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
  expect(siblingUrl({ url, forge, instance, repoFullName } as ProjectRepo, fork)).toBe(expected)
})
