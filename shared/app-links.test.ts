/*
 * Runs `parseAppLink` over addresses that it must read and near misses that it must answer with
 * null.
 */
import { expect, test } from 'vitest'
import { type AppLink, parseAppLink } from './app-links.ts'

// Scheme and outer spaces are read leniently, but the kind must be lower case. The long task
// number has valid digits and fails only for exceeding the largest safe integer.
test.each<[string, AppLink | null]>([
  [' ORVO://project/p1 ', { kind: 'project', projectId: 'p1' }],
  ['orvo://settings/terminal.fontSize', { kind: 'settings', field: 'terminal.fontSize' }],
  ['orvo://task/p1/12', { kind: 'task', projectId: 'p1', number: 12 }],
  ...[
    'orvo://Project/p1',
    'orvo://project/p1/',
    'orvo://project/p1/x',
    'orvo://project/-p1',
    'orvo://project/../p1',
    'orvo://thread/t1?x=1',
    'orvo://thread/t%201',
    'orvo://task/p1',
    'orvo://task/p1/0',
    'orvo://task/p1/01',
    'orvo://task/p1/99999999999999999',
    'orvo://settings/Terminal.font',
    'orvo://settings/terminal',
    'orvo://settings/terminal.a/b',
    'orvo://nowhere/p1',
    'https://example.com/orvo://project/p1',
  ].map((text): [string, null] => [text, null]),
])('%s', (text, link) => {
  expect(parseAppLink(text)).toEqual(link)
})
