/*
 * Follows an address through three functions: the typed text is resolved to a clone URL, from
 * which the display name and the folder name are taken. `git.acme.org` is registered as a GitLab
 * host, so longer paths are allowed there.
 */
import { cloneDisplayName, cloneFolderName } from '@shared/clone-url.ts'
import { DEFAULT_FORGE_REF } from '@shared/forge-refs.ts'
import { expect, test } from 'vitest'
import { resolveCloneUrl } from './clone-urls.ts'

const ORIGINS = [DEFAULT_FORGE_REF, { forge: 'gitlab', instance: 'git.acme.org' }]

// An undefined second value falls back to the typed text, which means the address must come back
// unchanged.
test.each([
  ['acme/shop', 'https://github.com/acme/shop.git', 'acme/shop', 'shop'],
  [' github.com/acme/shop.git/ ', 'https://github.com/acme/shop.git', 'acme/shop', 'shop'],
  ['git.acme.org/web/tools/shop', 'https://git.acme.org/web/tools/shop.git', 'web/tools/shop', 'shop'],
  ['https://git.acme.org/web/shop.git?ref=main#top', undefined, 'web/shop', 'shop'],
  ['git@git.acme.org:web/shop.git', undefined, 'web/shop', 'shop'],
  ['ssh://git@git.acme.org:2222/shop/', undefined, 'shop', 'shop'],
  ['https://git.acme.org/Alte%20B%C3%BCcher/чай.git', undefined, 'Alte Bücher/чай', 'чай'],
  ['/srv/git/shop.git', undefined, 'shop', 'shop'],
  ['~/C# and more?/shop', undefined, 'shop', 'shop'],
  ['C:\\code\\shop.git', undefined, 'shop', 'shop'],
])('clone URL, name and folder of %s', (text, url = text, name, folder) => {
  expect(resolveCloneUrl(text, ORIGINS)).toBe(url)
  expect(cloneDisplayName(url)).toBe(name)
  expect(cloneFolderName(url)).toBe(folder)
})
test('the folder name is taken from a Windows path', () => {
  // Unlike the path in the table, this one ends with a separator.
  expect(cloneFolderName('C:\\code\\shop.git\\')).toBe('shop')
})
// `github.com/acme/..` has the right number of parts, but `..` can't name a repository.
test.each(['', 'shop', 'web/shop/tree', 'my shop/web', 'github.com/acme/shop/tree', 'github.com/acme/..'])(
  '"%s" names no repository',
  text => {
    expect(resolveCloneUrl(text, ORIGINS)).toBeNull()
  },
)
