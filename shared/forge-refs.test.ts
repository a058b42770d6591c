/*
 * Checks how forge records get their keys, names and command-line clients, and which account
 * records are accepted after normalizing.
 */
import { expect, test } from 'vitest'
import {
  forgeCliName,
  forgeDisplayName,
  forgeItemKey,
  nonDefaultForgeFields,
  normalizeForgeAccountRef,
} from './forge-refs.ts'

// Missing or null fields resolve to GitHub, whose place is left out of keys. The client's name is
// looked up without that default, hence null for an empty record.
test('records without a forge belong to the default one', () => {
  const item = { repoFullName: 'o/r', number: 7 }
  expect(forgeItemKey('pr', item)).toBe('pr:o/r#7')
  expect(forgeItemKey('pr', { ...item, forge: 'gitlab', instance: 'h' })).toBe('pr:gitlab:h/o/r#7')
  expect(nonDefaultForgeFields({ forge: 'github', instance: null })).toEqual({})
  expect(forgeCliName({})).toBeNull()
})

// "constructor" would find an inherited property in a plain object. The lookup uses a Map, so the
// name falls back to the instance.
test.each([
  [null, 'GitHub'],
  [{ forge: 'github', instance: 'git.company.example' }, 'GitHub Enterprise'],
  [{ forge: 'forgejo', instance: 'codeberg.org' }, 'Codeberg'],
  [{ forge: 'forgejo', instance: 'git.home' }, 'Forgejo'],
  [{ forge: 'gitlab' }, 'GitLab'],
  [{ forge: 'constructor', instance: 'git.home' }, 'git.home'],
])('%o is called %s', (ref, name) => expect(forgeDisplayName(ref)).toBe(name))

// Parsing as an https address lowers the case and drops port 443. "git.home:port" passes the
// pattern but fails as an address.
test.each([
  ['GIT.Home:8443', 'git.home:8443'],
  ['git.home:443', 'git.home'],
  ['git.home/tools/git', 'git.home/tools/git'],
  ['git.home/a b', null],
  ['git.home/', null],
  ['me@git.home', null],
  ['git .home', null],
  ['git.home:port', null],
  ['', null],
])('an account on "%s" is on %s', (instance, host) =>
  expect(normalizeForgeAccountRef({ forge: 'gitea', instance, login: ' ann ' })).toEqual(
    host && { forge: 'gitea', instance: host, login: 'ann' },
  ),
)
// Bitbucket is a known forge but has no command-line client, which an account needs.
test.each([
  null,
  'x',
  { forge: 'bitbucket', instance: 'h', login: 'a' },
  { forge: 'gitea', instance: 'h', login: ' ' },
])('%o is not a valid account', raw => expect(normalizeForgeAccountRef(raw)).toBeNull())
