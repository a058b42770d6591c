/*
 * Takes one tunnel through its life against a backend in a temporary folder, with a shell script
 * as the program to run. The steps build on each other: refused starts, a working tunnel, one that
 * fails, the end of the session, then a missing program. Session events are emitted by hand, and
 * the tunnel records the service emits are collected in order for comparison.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CloudflareTunnel } from '@shared/contract/terminals.ts'
import { type Handlers, openBackend } from '../service.ts'
import { isRunning } from '@system/processes.ts'
import { createTunnelsService } from './tunnels-service.ts'

/** A script in place of cloudflared, which prints the same messages. */
const CLOUDFLARED = `#!/bin/sh
echo "$@" > "$0.arguments"
case "$*" in *:9999*) ;; *) echo $$ > "$0.pid";; esac
case "$*" in *:9999*) echo '2026-01-01T00:00:00Z ERR Empty settings
2026-01-01T00:00:00Z INF Requesting new quick Tunnel
failed to request quick Tunnel: no way out' >&2; exit 1;; esac
echo '2026-01-01T00:00:00Z INF Requesting new quick Tunnel on trycloudflare.com...' >&2
echo '2026-01-01T00:00:00Z INF |  https://red-fish.trycloudflare.com  |' >&2
echo '2026-01-01T00:00:01Z INF Registered tunnel connection connIndex=0' >&2
while :; do sleep 0.02; done
`

test('a tunnel ends with its script', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tunnels-'))
  vi.stubEnv('ORVO_DATA', folder)
  const told: CloudflareTunnel[] = []
  const backend = openBackend((event, payload) => {
    if (event === 'cloudflare-tunnel:changed') told.push((payload as { tunnel: CloudflareTunnel }).tunnel)
  })
  const service = createTunnelsService(backend)
  onTestFinished(async () => {
    await service.close!()
    backend.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  const program = join(folder, 'cloudflared')
  writeFileSync(program, CLOUDFLARED, { mode: 0o700 })
  // With a grace period of 0 the tunnels end almost at once, so the test needn't wait out the
  // default of 60 seconds.
  const useSettings = (cloudflaredExecutablePath: string) =>
    backend.database.documents.put('settings', 'app', {
      cloudflaredExecutablePath,
      cloudflareTunnelGracePeriodSeconds: 0,
    })
  const handlers = service.handlers as Required<Handlers>
  const start = async (sourceUrl: string) =>
    handlers.start_cloudflare_tunnel({ sessionId: 's1', runtimeKey: 'script:dev', sourceUrl })
  const list = async () => handlers.list_cloudflare_tunnels(null)

  useSettings(program)
  await expect(start('http://localhost:5173/')).rejects.toThrow('only be created for running script sessions')
  backend.emit('session:registered', {
    session: { id: 's1', status: 'running', spec: { key: 'script:dev', kind: 'command' } },
  })
  await expect(start('https://example.org/')).rejects.toThrow('no address of this machine')

  const { id } = await start('http://localhost:5173/app?a')
  expect((await start('http://localhost:5173/other')).id).toBe(id)
  await expect
    .poll(() => told.at(-1))
    .toMatchObject({ status: 'running', publicUrl: 'https://red-fish.trycloudflare.com/app?a' })
  // The space after 5173 shows that `/app?a` wasn't passed on, as `echo` puts it between two
  // arguments.
  expect(readFileSync(`${program}.arguments`, 'utf8')).toContain('--url=http://localhost:5173 ')

  await expect(start('http://localhost:9999')).rejects.toThrow('no way out')
  expect(told.at(-1)).toMatchObject({ status: 'error', error: 'failed to request quick Tunnel: no way out' })

  // The failed run for port 9999 wrote no pid, so the file still holds the process for port 5173.
  const pid = Number(readFileSync(`${program}.pid`, 'utf8'))
  backend.emit('session:status', { sessionId: 's1', status: 'stopped' })
  // The failed tunnel was still listed too, so an empty list means the session's end removed both.
  await expect.poll(list).toEqual([])
  await expect.poll(() => isRunning(pid)).toBe(false)

  useSettings(join(folder, 'missing'))
  backend.emit('session:registered', {
    session: { id: 's1', status: 'running', spec: { key: 'script:dev', kind: 'command' } },
  })
  // A program that can't be started leaves no record, unlike one that starts and then fails.
  await expect(start('http://localhost:5173/')).rejects.toThrow('cloudflared was not found')
  expect(await list()).toEqual([])
})
