import { expect, test } from 'vitest'
import { cloneDisplayName, cloneFolderName, resolveCloneUrl } from './clone-url.ts'

test.each([
  ['acme/shop', 'https://github.com/acme/shop.git', 'acme/shop', 'shop'],
  [' github.com/acme/shop.git ', 'https://github.com/acme/shop.git', 'acme/shop', 'shop'],
  ['https://git.acme.org/web/shop.git?ref=main#top', undefined, 'web/shop', 'shop'],
  ['git@git.acme.org:web/shop.git', undefined, 'web/shop', 'shop'],
  ['ssh://git@git.acme.org:2222/shop/', undefined, 'shop', 'shop'],
])('%s is cloned as it was meant', (text, url = text, name, folder) => {
  expect(resolveCloneUrl(text)).toBe(url)
  expect(cloneDisplayName(url)).toBe(name)
  expect(cloneFolderName(url)).toBe(folder)
})
test.each(['', 'shop', 'web/shop/tree', 'my shop/web'])('"%s" names no repository', text => {
  expect(resolveCloneUrl(text)).toBeNull()
})
