import { DEFAULT_FORGE_REF } from '@shared/forge-refs.ts'
import type { GitHubDeviceFlow } from '@shared/pull-requests/forge-accounts.ts'
import { sendRequest } from '../../network.ts'
import { toTime } from '../forges/forge.ts'
import { webAddress, webBase } from '../forges/http.ts'
import { GITHUB_SCOPES } from './token-hints.ts'

const TIMEOUT_MS = 20_000
const USUAL_INTERVAL_S = 5

/** The id under which Orvo is registered at GitHub. Without one, the person has to sign in with GitHub's command-line client. */
export const githubClientId = () => process.env.ORVO_GITHUB_CLIENT_ID || null

interface DeviceCode {
  device_code?: string
  user_code?: string
  verification_uri?: string
  verification_uri_complete?: string
  expires_in?: number
  interval?: number
}
interface TokenAnswer {
  access_token?: string
  error?: string
  interval?: number
}

async function post<T>(path: string, body: object): Promise<T> {
  const response = await sendRequest(webBase(DEFAULT_FORGE_REF) + path, {
    method: 'POST',
    headers: { Accept: 'application/json', 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) throw new Error(`GitHub answered with an error (${response.status}).`)
  return (await response.json()) as T
}

export class DeviceSignIn {
  /** The sign-in that is under way, and when GitHub may be asked about it next. The page asks more often than GitHub allows. */
  private running: { code: string; intervalMs: number; nextAt: number } | undefined

  async start(): Promise<GitHubDeviceFlow> {
    const clientId = githubClientId()
    if (!clientId)
      throw new Error('This Orvo has no client id at GitHub. Sign in with GitHub CLI: run "gh auth login".')
    const wanted = { client_id: clientId, scope: GITHUB_SCOPES.join(' ') }
    const answer = await post<DeviceCode>('/login/device/code', wanted).catch(() => {
      throw new Error("GitHub can't be reached. Check your network connection, then try again.")
    })
    const verificationUri = webAddress(answer.verification_uri)
    if (!answer.device_code || !answer.user_code || !verificationUri)
      throw new Error('GitHub gave no code to sign in with. Try again in a moment.')
    const interval = answer.interval ?? USUAL_INTERVAL_S
    // The first question has to wait as well, because GitHub refuses one before the interval has passed.
    const nextAt = Date.now() + interval * 1000
    this.running = { code: answer.device_code, intervalMs: interval * 1000, nextAt }
    return {
      deviceCode: answer.device_code,
      userCode: answer.user_code,
      verificationUri,
      verificationUriComplete: webAddress(answer.verification_uri_complete),
      intervalSeconds: interval,
      expiresAt: answer.expires_in ? toTime(Date.now() + answer.expires_in * 1000) : null,
    }
  }

  /**
   * Returns the token once the person has entered the code at GitHub, and null until then. Throws only when the sign-in has
   * failed for good, because the page ends it on any error.
   */
  async poll(deviceCode: string): Promise<string | null> {
    const { running } = this
    if (!running || running.code !== deviceCode || Date.now() < running.nextAt) return null
    running.nextAt = Date.now() + running.intervalMs
    const wanted = {
      client_id: githubClientId(),
      device_code: deviceCode,
      grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    }
    const answer = await post<TokenAnswer>('/login/oauth/access_token', wanted).catch(() => null)
    if (this.running !== running) return null
    if (answer?.access_token) {
      this.running = undefined
      return answer.access_token
    }
    if (answer?.error === 'slow_down') {
      running.intervalMs = Math.max((answer.interval ?? 0) * 1000, running.intervalMs + 5000)
      running.nextAt = Date.now() + running.intervalMs
    } else if (answer?.error === 'expired_token') throw new Error('The code has expired. Get a new one.')
    else if (answer?.error === 'access_denied') throw new Error('The sign-in was refused at GitHub.')
    else if (answer?.error === 'incorrect_device_code' || answer?.error === 'incorrect_client_credentials')
      throw new Error('GitHub doesn’t accept this sign-in. Get a new code.')
    return null
  }
}
