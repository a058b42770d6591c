import { expect, test } from 'vitest'
import { parseRemoteUrl } from './remote-address.ts'

test.each([
  ['https://github.com/acme/app.git', 'github.com', 'acme/app'],
  ['git@github.com:acme/app', 'github.com', 'acme/app'],
  ['ssh://git@ssh.github.com:443/acme/app.git', 'github.com', 'acme/app'],
  ['ssh://git@git.firm.test:2222/team/sub/app.git', 'git.firm.test', 'team/sub/app'],
  ['http://127.0.0.1:4100/acme/app.git/', '127.0.0.1:4100', 'acme/app'],
  ['git@ssh.dev.azure.com:v3/org/my%20project/app', 'dev.azure.com', 'v3/org/my project/app'],
  ['https://org@dev.azure.com/org/my%20project/_git/app', 'dev.azure.com', 'org/my project/_git/app'],
  [
    'https://org.visualstudio.com/DefaultCollection/project/_git/app',
    'dev.azure.com',
    'org/project/_git/app',
  ],
])('reads the address %s', (url, host, path) => {
  expect(parseRemoteUrl(url)).toEqual({ host, path, isWeb: url.startsWith('http') })
})
const LOCAL = [String.raw`C:\Users\Ana Maria\app.git`, 'Z:/git/app.git', '/srv/git/app.git', '../app']
test.each([...LOCAL, 'file:///srv/app.git', ''])('%j belongs to no forge', url => {
  expect(parseRemoteUrl(url)).toBeNull()
})
