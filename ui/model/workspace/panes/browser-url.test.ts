/*
 * Checks how typed text is completed to a URL or rejected with null. Several rows have a colon
 * after the host, which must be read as a port and not as the end of a scheme.
 */
import { expect, test } from 'vitest'
import { normalizeBrowserUrl } from './browser-url.ts'

test.each([
  ['  ', null],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['10.0.0.1:80', 'http://10.0.0.1:80'],
  ['[::1]:8080/x', 'http://[::1]:8080/x'],
  ['example.org:8443/a', 'https://example.org:8443/a'],
  [' example.org?q=1 ', 'https://example.org?q=1'],
  ['FILE:///tmp/a b', 'FILE:///tmp/a b'],
  ['ftp://example.org', null],
  ['mailto:a@example.org', null],
  ['javascript:alert(1)', null],
  ['word', null],
  ['two words.org', null],
  ['shop.localhost:3000?page=2', 'http://shop.localhost:3000?page=2'],
])('%s opens as %s', (typed, url) => expect(normalizeBrowserUrl(typed)).toBe(url))
