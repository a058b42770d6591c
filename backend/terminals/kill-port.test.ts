/*
 * Checks both halves of freeing a port: a fixed netstat table for the parser, and a real child
 * server that is found through `lsof` and ended by a signal.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { findProgram } from '@system/programs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { killOnPort, readNetstat } from './kill-port.ts'

test('netstat output in any language gives the process that listens on a port', () => {
  // Only the two `TCP` rows with remote port 0 and own port 3000 count, and their shared id 4120
  // is returned once. Port 13000 doesn't match, because the colon is compared too.
  const table = [
    '  Proto  Lokale Adresse         Remoteadresse          Status           PID',
    '  TCP    0.0.0.0:3000           0.0.0.0:0              ABHÖREN         4120',
    '  TCP    127.0.0.1:13000        0.0.0.0:0              ABHÖREN         7',
    '  TCP    127.0.0.1:3000         127.0.0.1:51022        HERGESTELLT     5',
    '  TCP    [::]:3000              [::]:0                 ABHÖREN         4120',
    '  UDP    0.0.0.0:3000           *:*                                    9',
  ]
  expect(readNetstat(table.join('\r\n'), 3000)).toEqual([4120])
})

test.runIf(process.platform === 'linux' && findProgram('lsof'))(
  'on macOS, the program on a port is found with its whole name, and ended',
  async () => {
    const serve = `process.title = 'My Server'
      const server = require('net').createServer().listen(0, 'localhost', () => console.log(server.address().port))`
    const server = spawn(process.execPath, ['-e', serve], { stdio: ['ignore', 'pipe', 'ignore'] })
    // `killOnPort` looks up the platform at each call, so this makes it take the `lsof` path on
    // Linux.
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    onTestFinished(() => {
      vi.restoreAllMocks()
      server.kill('SIGKILL')
    })
    const [port] = (await once(server.stdout, 'data')).map(Number) as [number]
    const found = { pid: server.pid, name: 'My Server' }
    expect(await killOnPort(port)).toEqual({ port, killed: [found] })
    // Node sets `signalCode` when it handles the child's exit, which can be after `killOnPort` has
    // returned.
    await expect.poll(() => server.signalCode).toBe('SIGTERM')
    expect(await killOnPort(port)).toEqual({ port, killed: [] })
  },
)
