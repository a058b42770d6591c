import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { devNull } from 'node:os'
import { createInterface } from 'node:readline'
import { createRunMark } from '../agents/marked-processes.ts'

const PUBLIC_ADDRESS = /https:\/\/(?!api\.)[a-z0-9-]+\.trycloudflare\.com/
const CONNECTED = /registered tunnel connection|connection \S+ registered/i
/** What it says last of all stands by itself, without a time and a level. */
const FAILURE = /^(?!\S+ (?:DBG|INF|WRN)\b)(?:\S+ (?:ERR|FTL)\s+)?(\S.*)/
/** An address is told before it works; if nothing says that it does, it is taken as working after this. */
const CONNECTING_MS = 10_000

interface Events {
  opened: (publicOrigin: string) => void
  ended: (reason: string) => void
}

/** Leads a public address to a local one, as long as the tool runs. The answer ends it. */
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
      // Settings that the person has for tunnels of their own would forbid this kind.
      `--config=${devNull}`,
      '--no-autoupdate',
      `--url=${localOrigin}`,
      // Development servers refuse to answer under names that they don't know.
      `--http-host-header=${host}`,
      // They sign their certificates themselves.
      ...(protocol === 'https:' ? ['--no-tls-verify'] : []),
    ],
    {
      // Should we be killed, the next start finds what is left by its mark, and ends it.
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
  // Asked kindly, it would go on serving those who are connected for half a minute.
  return () => void child.kill('SIGKILL')
}
