import type { UpdateSettings } from '@shared/settings/app-settings.ts'
import { trimmedText } from '@shared/value-coercers.ts'

export type UpdateFeed =
  | { provider: 'generic'; url: string }
  | { provider: 'github'; owner: string; repo: string }

const HOURS = { least: 1, most: 168, usual: 4 }
const GITHUB_NAME = /^[\w.-]{1,100}$/
const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** Normalizes the stored settings; invalid values become the default. */
export function parseUpdateSettings(stored: unknown): UpdateSettings {
  const given = (typeof stored === 'object' && stored ? stored : {}) as Record<string, unknown>
  const { enabled, provider, url, owner, repo, checkIntervalHours: hours } = given
  return {
    enabled: typeof enabled === 'boolean' ? enabled : true,
    provider: provider === 'generic' || provider === 'github' ? provider : 'official',
    url: trimmedText(url),
    owner: trimmedText(owner),
    repo: trimmedText(repo),
    checkIntervalHours: Number.isFinite(hours)
      ? Math.min(HOURS.most, Math.max(HOURS.least, Math.round(hours as number)))
      : HOURS.usual,
  }
}

/** Requires HTTPS, so that nobody can replace the download on its way. */
export function isSafeUpdateUrl(text: string): boolean {
  if (!URL.canParse(text) || /[?#]/.test(text)) return false
  const { protocol, hostname, username, password } = new URL(text)
  if (username || password) return false
  return protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname))
}

/** The feed to check. Without a feed, `reason` is the error; without both, checks are disabled. */
export function resolveUpdateFeed(
  settings: UpdateSettings,
  officialUrl: string,
): { feed: UpdateFeed | null; reason?: string } {
  const { enabled, provider, owner, repo } = settings
  if (!enabled) return { feed: null }
  if (provider === 'github')
    return GITHUB_NAME.test(owner) && GITHUB_NAME.test(repo)
      ? { feed: { provider, owner, repo } }
      : { feed: null, reason: 'Enter a GitHub owner and repository' }
  const url = provider === 'official' ? officialUrl : settings.url
  if (!url) return { feed: null, reason: 'No official update feed configured' }
  return isSafeUpdateUrl(url)
    ? { feed: { provider: 'generic', url: url.replace(/\/+$/, '') } }
    : { feed: null, reason: 'Update feed must use HTTPS or localhost without credentials' }
}
