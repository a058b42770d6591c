import { expect, test } from 'vitest'
import { readMobilePaneRoute, withMobilePaneRoute } from './pane-route.ts'

test.each([
  ['?mpane=pane&mp_tab=a%20b&mp_pane=p&x=1', { id: 'pane', params: { tab: 'a b', pane: 'p' } }],
  ['?mpane=pane&mp_tab=a', null],
  ['?mpane=constructor&mp_thread=t', null],
])('%s: a pane route needs all of its parameters', (search, route) => {
  expect(readMobilePaneRoute(search)).toEqual(route)
})
test('a new pane route replaces only the old route in the URL', () => {
  const address = { pathname: '/', search: '?x=1&mpane=pane&mp_tab=a&mp_pane=p', hash: '#h' }
  const next = withMobilePaneRoute(address, { id: 'commit', params: { thread: 't&u' } })
  expect(next).toBe('/?x=1&mpane=commit&mp_thread=t%26u#h')
  expect(withMobilePaneRoute(address, null)).toBe('/?x=1#h')
})
