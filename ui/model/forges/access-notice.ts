/*
 * Turns the reported state of a forge into one notice with a title, a detail and the action that
 * may help. `buildForgeAccessNotice` first settles the kind of problem and then picks the texts
 * for it. For some kinds `forgeCliHint` adds a sentence about the forge's command-line tool, based
 * on the login state that the caller passes in as `forgeCli`. Lists and notices share the text
 * about rate limits, so both word it alike.
 */
import { forgeCliName, forgeDisplayName, type ForgeFields, resolveForgeRef } from '@shared/forge-refs.ts'
import type { ForgeAvailability, ForgeAvailabilityKind } from '@shared/pull-requests/availability.ts'
import type { GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import { formatClockTime } from '../app/texts/formats.ts'

/** Problems with a forge in order of priority, because a view explains only the first one. */
export const FORGE_AVAILABILITY_PROBLEMS = [
  'signedOut',
  'undecided',
  'unauthorized',
  'offline',
  'failed',
  'ssoRequired',
  'orgAccessRestricted',
  'insufficientScopes',
  'forbidden',
  'rateLimited',
  'notFound',
] as const

export type ForgeCliLoginState = 'usable' | 'other-account' | 'absent'
/** Whether the login of the forge's CLI can be used for the current account. */
export function forgeCliLoginState(status: GitHubAuthStatus | null | undefined): ForgeCliLoginState | null {
  if (!status) return null
  const { cliLogin, login, source } = status
  if (!cliLogin) return 'absent'
  // A login that came from the CLI is usable without comparing names. Otherwise case is ignored,
  // so `Acme-Bot` matches `acme-bot`, and a missing `login` counts as a different account.
  return source === 'cli' || cliLogin.toLowerCase() === login?.toLowerCase() ? 'usable' : 'other-account'
}
function forgeCliHint(login: ForgeCliLoginState | null | undefined, origin: ForgeFields): string {
  const { forge } = resolveForgeRef(origin)
  const name = forgeCliName({ forge })
  const label = forge === 'github' ? 'GitHub CLI' : `${name} CLI`
  // `label` is built even if the forge has no CLI name, so this check has to come before its first
  // use.
  if (!name) return ''
  if (login === 'absent') return `Install the ${label} and sign in to use it instead.`
  if (login === 'other-account')
    return `The ${label} is signed in as a different account, so its access can’t be used.`
  // A usable or unknown login needs no advice, and `joinParts` drops the empty hint.
  return ''
}

function rateLimitText(
  forgeName: string,
  retryAtMs: number | null | undefined,
  formatTime = formatClockTime,
): string {
  const time = formatTime(retryAtMs)
  // Without a time the dash goes too, which leaves just `GitHub rate limit reached`.
  return `${forgeName} rate limit reached${time && ` — retrying at ${time}`}`
}
/** Text about a rate limit, for a list that still shows an older result. */
export function rateLimitedListText(origin: ForgeFields, retryAtMs: number | null | undefined): string {
  return `${rateLimitText(forgeDisplayName(origin), retryAtMs)} — showing the last result`
}

export interface ForgeAccessNotice {
  title: string
  detail?: string
  action: 'connect' | 'open' | 'retry' | 'none'
  actionLabel: string
  /**
   * Set exactly when `action` is `open`.
   */
  actionUrl?: string
  tone: 'muted' | 'warning'
}
export interface ForgeAccessInput {
  availability: Pick<ForgeAvailability, 'kind' | 'message' | 'org' | 'actionUrl' | 'retryAtMs'> | null
  /**
   * Outranks whatever `availability` reports.
   */
  signedOut: boolean
  /** The view still shows an earlier result. */
  hasData: boolean
  /** Name of the requested data in the notice. */
  subject: string
  origin: ForgeFields
  githubClientId: string | null
  forgeCli?: ForgeCliLoginState | null
  /**
   * Decides whether `retryAtMs` is still ahead. Both are in milliseconds on the same clock.
   */
  nowMs: number
  formatTime?: typeof formatClockTime
}

/**
 * Skips empty and missing parts, so that no stray spaces appear.
 */
const joinParts = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' ')
const GITHUB_APPS_PAGE = 'https://github.com/settings/applications'
/**
 * The page of a single app needs its client ID. Without one, the link falls back to the general
 * page. Encoding keeps a `/` or `?` in the ID from changing the path.
 */
const githubAppPage = (clientId: string | null) =>
  clientId
    ? `https://github.com/settings/connections/applications/${encodeURIComponent(clientId)}`
    : GITHUB_APPS_PAGE

/** Explains why a forge can't be read and what to do about it; null if nothing is wrong. */
export function buildForgeAccessNotice(input: ForgeAccessInput): ForgeAccessNotice | null {
  const { availability, forgeCli, githubClientId, hasData, nowMs, origin, signedOut, subject } = input
  const { actionUrl, message, org, retryAtMs } = availability ?? {}
  const name = forgeDisplayName(origin)
  const hint = forgeCliHint(forgeCli, origin)
  // Stays undefined if the user is signed in and nothing was reported, which leads to the default
  // case below.
  const reported: ForgeAvailabilityKind | undefined = signedOut ? 'signedOut' : availability?.kind
  // Only GitHub has these restrictions. If another forge reports one, it is shown as a plain refusal.
  const isElsewhere =
    resolveForgeRef(origin).forge !== 'github' &&
    (reported === 'orgAccessRestricted' || reported === 'ssoRequired')
  // From here on, the cases for organization limits and single sign-on are reached only for
  // GitHub.
  const kind = isElsewhere ? 'forbidden' : reported

  // Turns an empty detail into undefined, so a view has to test for only one kind of absence.
  const muted = (
    title: string,
    detail: string | undefined,
    action: ForgeAccessNotice['action'],
    actionLabel: string,
  ): ForgeAccessNotice => ({ title, detail: detail || undefined, action, actionLabel, tone: 'muted' })
  // The tone has to follow the spread, or `muted` would overwrite it.
  const warning = (title: string, detail?: string): ForgeAccessNotice => ({
    ...muted(title, detail, 'retry', 'Retry'),
    tone: 'warning',
  })

  switch (kind) {
    case 'signedOut':
      return muted(`Not connected to ${name}`, undefined, 'connect', 'Connect')
    case 'undecided':
      return muted(`Which ${name} account?`, message, 'connect', 'Choose')
    case 'unauthorized':
      return muted(
        `${name} rejected the stored token`,
        `Reconnect ${name} in Settings.`,
        'connect',
        'Reconnect',
      )
    case 'orgAccessRestricted': {
      const title = `${org ? `The ${org}` : 'This'} organization restricts third-party OAuth apps.`
      const detail = hasData
        ? `Showing search results. Grant this app access on ${name} to see everything.`
        : `Grant this app access on ${name}, or ask an organization owner to approve it.`
      return {
        ...muted(title, joinParts(detail, hint), 'open', 'Grant access'),
        actionUrl: githubAppPage(githubClientId),
      }
    }
    case 'ssoRequired': {
      const title = `${name} requires single sign-on for this repository.`
      // Without a link there is nothing to open, so the only offer left is another try.
      return actionUrl
        ? { ...muted(title, message, 'open', 'Authorize'), actionUrl }
        : muted(title, message, 'retry', 'Try again')
    }
    case 'insufficientScopes':
      return muted(`This ${name} token is missing a required scope`, message, 'connect', 'Reconnect')
    case 'forbidden':
      // The hint about the CLI is added only to a restriction that was turned into a refusal. A
      // refusal reported as such shows its message alone.
      return muted(
        `${name} refused this request`,
        isElsewhere ? joinParts(message, hint) : message,
        'retry',
        'Try again',
      )
    case 'offline':
      return warning(`Can’t reach ${name}`, message)
    case 'failed':
      return warning(`${name} answered with an error`, message)
    case 'rateLimited': {
      const notice = warning(
        rateLimitText(name, retryAtMs, input.formatTime),
        hasData ? 'Showing the last result.' : undefined,
      )
      // Before that time a retry would meet the same limit. With `nowMs` at 1000, a time of 2000
      // gives `none`, while 1000, 500 or no time keeps `retry`. Only `action` changes and
      // `actionLabel` still says `Retry`, so a view has to go by `action`.
      return retryAtMs && retryAtMs > nowMs ? { ...notice, action: 'none' } : notice
    }
    case 'notFound':
      return muted(`${subject} was not found, or this token can’t see it.`, undefined, 'retry', 'Try again')
    default:
      // Reached for `ok`, for no report and for a kind without a case above. Without data even
      // `ok` gives a notice, since the view would otherwise have nothing to show.
      return hasData ? null : muted(`Could not load ${subject}.`, undefined, 'retry', 'Try again')
  }
}
