import { forgeDefaultHost } from '@shared/forge-refs.ts'
import type { ForgeInstanceProbe } from '@shared/pull-requests/forge-accounts.ts'
import { explainSilence, sendRequest } from '../../network.ts'
import { isLoopback } from '../forges/http.ts'

const TIMEOUT_MS = 8000

type InputError = ForgeInstanceProbe['inputError']
/**
 * Reads the address that a person typed, which may be that of any page of a forge. Returns the places where the forge may be
 * installed: the host itself, or a short path there.
 */
function parseInstance(input: string): { instances: string[] } | { inputError: InputError } {
  const text = input.trim()
  if (!text) return { inputError: 'empty' }
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`
  if (!URL.canParse(address)) return { inputError: 'malformed' }
  const { protocol, host, username, password, pathname } = new URL(address)
  if (username || password) return { inputError: 'credentials' }
  if (protocol === 'http:' && !isLoopback(host)) return { inputError: 'insecure' }
  if (!/^https?:$/.test(protocol) || !/^([\w-]+(\.[\w-]+)*|\[[\da-f:]+\])(:\d+)?$/i.test(host))
    return { inputError: 'malformed' }
  const [, first = '', second = ''] = /^(\/[\w.~-]+)?(\/[\w.~-]+)?/.exec(pathname)!
  const paths = new Set(['', first, first + second])
  return { instances: [...paths].map(path => host.toLowerCase() + path) }
}

/** How to recognise each kind of forge: a path that works without a login, and a test of the answer. */
const SIGNS: [forge: string, path: string, isIt: (response: Response, body: string) => boolean][] = [
  ['github', '/api/v3/meta', ({ headers }) => headers.has('x-github-request-id')],
  ['gitlab', '/api/v4/version', (_, body) => /"message":"401 Unauthorized"|"revision":/.test(body)],
  ['forgejo', '/api/forgejo/v1/version', ({ ok }, body) => ok && body.includes('"version"')],
  ['gitea', '/api/v1/version', ({ ok }, body) => ok && body.includes('"version"')],
]

export async function probeInstance(forge: string, input: string): Promise<ForgeInstanceProbe> {
  const parsed = parseInstance(input)
  if ('inputError' in parsed) return { status: 'invalid', forge, instance: '', ...parsed }
  const { instances } = parsed
  const [host = ''] = instances
  if (host === forgeDefaultHost(forge)) return { status: 'found', forge, instance: host }
  const probes = await Promise.all(instances.map(instance => probeAt(forge, instance)))
  return (
    probes.find(({ status }) => status === 'found') ??
    probes.find(({ status }) => status === 'otherForge') ??
    probes[0]!
  )
}
async function probeAt(forge: string, instance: string): Promise<ForgeInstanceProbe> {
  const base = `${isLoopback(instance) ? 'http' : 'https'}://${instance}`
  let silence: string | null = null
  let isReached = false
  const asked = SIGNS.map(async ([kind, path, isIt]) => {
    try {
      const signal = AbortSignal.timeout(TIMEOUT_MS)
      const response = await sendRequest(base + path, { signal, redirect: 'manual' })
      isReached = true
      return isIt(response, (await response.text()).slice(0, 2000)) ? kind : null
    } catch (error) {
      silence = explainSilence(error, instance)
      return null
    }
  })
  const found = (await Promise.all(asked)).filter(kind => kind !== null)
  if (!isReached) return { status: 'unreachable', forge, instance, reason: silence }
  // The order of the list matters: Forgejo also answers like Gitea, so Forgejo comes first.
  const kind = found[0]
  if (!kind) return { status: 'unrecognized', forge, instance }
  return { status: kind === forge ? 'found' : 'otherForge', forge: kind, instance }
}
