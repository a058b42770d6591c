import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { devNull } from 'node:os'
import { createInterface } from 'node:readline'
import { createRunMark } from '../agents/marked-processes.ts'

const PUBLIC_ADDRESS = /https:\/\/(?!api\.)[a-z0-9-]+\.trycloudflare\.com/
const CONNECTED = /registered tunnel connection|connection \S+ registered/i
/** The last error message is printed without time and level. */
const FAILURE = /^(?!\S+ (?:DBG|INF|WRN)\b)(?:\S+ (?:ERR|FTL)\s+)?(\S.*)/
/** The address is printed before it works. Without a message that it is connected, it counts as working after this time. */
const CONNECTING_MS = 10_000

interface Events {
  opened: (publicOrigin: string) => void
  ended: (reason: string) => void
}

/** Opens a tunnel from a public address to a local one. The returned function ends it. */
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
      // The person's own cloudflared configuration would forbid this kind of tunnel.
      `--config=${devNull}`,
      '--no-autoupdate',
      `--url=${localOrigin}`,
      // Development servers reject requests for unknown host names.
      `--http-host-header=${host}`,
      // Development servers use self-signed certificates.
      ...(protocol === 'https:' ? ['--no-tls-verify'] : []),
    ],
    {
      // If the backend is killed, the next start finds the process by this mark and ends it.
      env: { ...process.env, ...createRunMark().env },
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
  // After SIGTERM, cloudflared would serve open connections for another half a minute.
  return () => void child.kill('SIGKILL')
}
