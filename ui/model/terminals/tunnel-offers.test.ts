/*
 * Checks the menu made from printed links and known tunnels by running both steps together. Labels
 * are compared as a whole list, so their order counts too.
 */
import type { CloudflareTunnel } from '@shared/contract/terminals.ts'
import { expect, test } from 'vitest'
import type { ScriptRuntimeEntry } from './state.ts'
import { buildTunnelMenuItems, listTunnelActions } from './tunnel-offers.ts'

const runtime = { key: 'script:dev', sessionId: 's1', status: 'running' } as ScriptRuntimeEntry
const tunnel = (port: number, status: CloudflareTunnel['status'], rest = {}): CloudflareTunnel => ({
  id: `t${port}`,
  runtimeKey: 'script:dev',
  localOrigin: `http://localhost:${port}`,
  sourceUrl: `http://localhost:${port}/`,
  publicUrl: '',
  status,
  ...rest,
})
const links = ['http://localhost:1/a', 'http://localhost:2/', 'https://example.org/'].map(url => ({
  kind: 'url' as const,
  text: url,
  url,
}))
const labelsOf = (tunnels: CloudflareTunnel[], at = runtime) =>
  buildTunnelMenuItems(listTunnelActions(links, tunnels, at)).map(({ label }) => label)

test('offers a tunnel for each served port, and actions for the existing tunnels', () => {
  const publicOrigin = 'https://red.example.org'
  const tunnels = [
    tunnel(1, 'running', { publicOrigin, publicUrl: `${publicOrigin}/` }),
    tunnel(3, 'starting'),
    tunnel(4, 'stopped'),
    tunnel(5, 'running', { runtimeKey: 'script:other' }),
  ]
  // Port 1 has a tunnel, so its link opens the public origin with its own path, `/a`. Port 2 has
  // none yet. Port 3 appears in no link, but its tunnel is still listed. Port 4 is stopped and
  // port 5 belongs to another script, so both are missing.
  expect(labelsOf(tunnels)).toEqual([
    'Open public tunnel https://red.example.org/a',
    'Create public tunnel for http://localhost:2',
    'Starting tunnel for http://localhost:3',
    'Show QR code for http://localhost:1',
    'Stop public tunnel for http://localhost:1',
    'Stop public tunnel for http://localhost:3',
  ])
  // Links of a stopped script offer nothing, while its failed tunnel stays and can be created
  // again.
  expect(labelsOf([tunnel(3, 'error')], { ...runtime, status: 'stopped' })).toEqual([
    'Create public tunnel for http://localhost:3',
  ])
  expect(labelsOf(tunnels, { ...runtime, sessionId: undefined })).toEqual([])
})
