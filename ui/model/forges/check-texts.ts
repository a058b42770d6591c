/*
 * Puts the result of a token check into words and into one state per required scope.
 * `forgeCheckMessage` explains why a token can't be used, and `scopeChipStates` marks the scopes
 * in the order they were given.
 */
import { forgeDisplayName } from '@shared/forge-refs.ts'
import type { ForgeAccountCheck, ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'

/** Why a token can't be used; null if it can. The message never contains the token. */
export function forgeCheckMessage(
  result: Pick<ForgeAccountCheck, 'status' | 'missingScopes' | 'reason'> | { ok: false; error: string },
  origin: ForgeOrigin,
  token = '',
): string | null {
  // Only the failed form of the result has `error`. An error that quotes the token is replaced
  // completely. An empty `token` has to skip that test, because every text includes the empty one.
  if ('error' in result)
    return token && result.error.includes(token) ? 'The forge refused this token.' : result.error
  const { missingScopes, reason, status } = result
  const withReason = (text: string) => [text, reason].filter(Boolean).join(' ')
  switch (status) {
    case 'ok':
      return null
    case 'rejected':
      return `${forgeDisplayName(origin)} refused this token.`
    case 'unreachable':
      return withReason(`${origin.instance} did not respond.`)
    case 'failed':
      return withReason(`${origin.instance} could not check this token.`)
    default:
      return missingScopes.length
        ? `Missing scope${missingScopes.length > 1 ? 's' : ''}: ${missingScopes.join(', ')}`
        : 'This token lacks a permission Orvo needs.'
  }
}

export type ScopeChipState = 'missing' | 'granted' | 'neutral'
export function scopeChipStates(
  required: readonly string[],
  check: Pick<ForgeAccountCheck, 'status' | 'missingScopes' | 'grantedScopes'> | null,
): ScopeChipState[] {
  // After `unreachable`, for example, a scope not listed as missing stays `neutral`. An empty list
  // of granted scopes still counts as known.
  const areScopesKnown = check?.grantedScopes && (check.status === 'ok' || check.status === 'missingScopes')
  return required.map(scope => {
    if (check?.missingScopes.includes(scope)) return 'missing'
    return areScopesKnown ? 'granted' : 'neutral'
  })
}
