import { forgeDisplayName, isSameForge } from '@shared/forge-refs.ts'
import type { ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { state } from '../app/state.ts'

/**
 * Asks before an account takes the place of the one that is connected to the same forge. There can be only one, so the token of the
 * former is deleted. `login` is null while it isn't known who will sign in.
 */
export async function mayReplaceAccount(origin: ForgeOrigin, login: string | null): Promise<boolean> {
  const known = state.forgeAccounts.list?.find(
    account => account.source !== 'cli' && isSameForge(account, origin),
  )
  // A new sign-in means the same account if the known token doesn't work any more, or lacks a right.
  const isRepair =
    !!known?.error || (!login && !!state.git.clonePicker.githubAuthStatus?.missingScopes?.length)
  if (!known || isRepair || known.login === login) return true
  const answer = await askConfirmation({
    title: `Replace ${known.login} at ${forgeDisplayName(origin)}?`,
    description: `Orvo keeps one account for each forge. ${login ?? 'Another account'} takes the place of ${known.login}, whose token is deleted here.`,
    confirmLabel: 'Replace',
    // The token can't be read again, so Enter, which has sent the form, must not confirm this as well.
    confirmColor: 'error',
  })
  return answer === true
}
