import { expect, test } from 'vitest'
import { localOriginOfUrl, withPublicOrigin } from './local-origins.ts'

test.each([
  ['http://localhost:5173/app', 'http://localhost:5173'],
  ['http://Shop.LOCALHOST/', 'http://shop.localhost'],
  ['http://0.0.0.0:8080', 'http://127.0.0.1:8080'],
  ['http://[::]:3000', 'http://[::1]:3000'],
  ['http://[fd00::1]/a', 'http://[fd00::1]'],
  ['https://192.168.1.20', 'https://192.168.1.20'],
  ['http://172.31.0.1:80/', 'http://172.31.0.1'],
  ['http://172.32.0.1/', null],
  ['https://example.org/', null],
  ['http://10.example.org/', null],
  ['http://[2001:db8::1]/', null],
  ['ws://localhost:1', null],
  ['localhost:3000', null],
])('%s is served at %s', (url, origin) => expect(localOriginOfUrl(url)).toBe(origin))

test('a page keeps its path at another origin', () => {
  expect(withPublicOrigin('http://localhost:1/a?b#c', 'https://x.example.org/')).toBe(
    'https://x.example.org/a?b#c',
  )
})
