import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { devNull } from 'node:os'
import { createInterface } from 'node:readline'
import { personEnvironment } from '@system/person-environment.ts'
import { createRunMark } from '@system/runs.ts'

const PUBLIC_ADDRESS = /https:\/\/(?!api\.)[a-z0-9-]+\.trycloudflare\.com/
const CONNECTED = /registered tunnel connection|connection \S+ registered/i
/** Matches an error in the program's output. The last error is printed without time and level. */
const FAILURE = /^(?!\S+ (?:DBG|INF|WRN)\b)(?:\S+ (?:ERR|FTL)\s+)?(\S.*)/
/**
 * The program prints the address before it works. If no message about a connection follows, the address counts as working after
 * this time.
 */
const CONNECTING_MS = 10_000

interface Events {
  opened: (publicOrigin: string) => void
  ended: (reason: string) => void
}

/** Opens a tunnel, by which a local address can be reached at a public one. The returned function closes it. */
export async function startCloudflared(
  program: string,
  localOrigin: string,
  { opened, ended }: Events,
): Promise<() => void> {
  const { host, protocol } = new URL(localOrigin)
  const child = spawn(
    program,
    [
      'tunnel',
      // Ignores the person's own configuration of cloudflared, because it would forbid this kind of tunnel.
      `--config=${devNull}`,
      '--no-autoupdate',
      `--url=${localOrigin}`,
      // Sends the local host name in requests, because development servers reject unknown names.
      `--http-host-header=${host}`,
      // Accepts any certificate, because development servers sign theirs themselves.
      ...(protocol === 'https:' ? ['--no-tls-verify'] : []),
    ],
    {
      // Marks the process. If the backend is killed, the next start finds the process by this mark and ends it.
      env: { ...personEnvironment(), ...createRunMark('tunnel').env },
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    },
  )
  await once(child, 'spawn').catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT'
      ? new Error('cloudflared was not found. Install it, or name its path in the terminal settings.')
      : error
  })
  let publicOrigin: string | undefined
  let failure: string | undefined
  let connecting: NodeJS.Timeout | undefined
  function open(): void {
    clearTimeout(connecting)
    if (publicOrigin) opened(publicOrigin)
    publicOrigin = undefined
  }
  createInterface({ input: child.stderr }).on('line', line => {
    failure = FAILURE.exec(line)?.[1] ?? failure
    const [address] = PUBLIC_ADDRESS.exec(line) ?? []
    if (address) {
      publicOrigin = address
      connecting = setTimeout(open, CONNECTING_MS)
    } else if (CONNECTED.test(line)) open()
  })
  child.on('close', code => {
    clearTimeout(connecting)
    ended(failure ?? `cloudflared ended with code ${code}.`)
  })
  // Kills the program at once. After SIGTERM, it would serve open connections for another half a minute.
  return () => void child.kill('SIGKILL')
}
