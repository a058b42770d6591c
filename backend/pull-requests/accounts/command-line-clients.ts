import { execFile } from 'node:child_process'
import { personEnvironment } from '@system/person-environment.ts'

/** Command-line clients of forges. The person may be signed in there already, and then needs no other account. */
const CLIENTS: Record<string, { program: string; token: (host: string) => string[]; status: string[] }> = {
  github: {
    program: 'gh',
    token: host => ['auth', 'token', '--hostname', host],
    status: ['auth', 'status'],
  },
  gitlab: {
    program: 'glab',
    token: host => ['config', 'get', 'token', '--host', host],
    status: ['auth', 'status'],
  },
}
const TIMEOUT_MS = 10_000

/** Returns what a client prints. Null if it has to be ended because it takes too long. */
function run(program: string, args: readonly string[]): Promise<string | null> {
  return new Promise(done => {
    const env = { ...personEnvironment(), NO_COLOR: '1', GH_PROMPT_DISABLED: '1', NO_PROMPT: '1' }
    execFile(program, args, { env, timeout: TIMEOUT_MS }, (error, stdout, stderr) =>
      done(error?.signal ? null : `${stdout}\n${stderr}`),
    )
  })
}

/**
 * Returns the hosts at which a client is signed in. Null if the client doesn't answer: it first contacts all of them, and in a
 * network that swallows requests that takes minutes.
 */
export async function readCliHosts({ forge }: { forge: string }): Promise<string[] | null> {
  const client = CLIENTS[forge]
  if (!client) return []
  const printed = await run(client.program, client.status)
  if (printed === null) return null
  const lines = printed.split('\n')
  return [
    ...new Set(
      lines.filter(line => /^[\w-]+(\.[\w-]+)+(:\d+)?(\/[\w.~-]+)*$/.test(line.trim()) && !/^\s/.test(line)),
    ),
  ]
}

export async function readCliLogin({ forge, host }: { forge: string; host: string }): Promise<string | null> {
  const client = CLIENTS[forge]
  if (!client) return null
  const output = (await run(client.program, client.token(host)))?.split('\n')[0]!.trim()
  return output && /^[\w.-]{8,}$/.test(output) ? output : null
}
