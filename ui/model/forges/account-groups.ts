import {
  type ForgeFields,
  forgeKindName,
  isDefaultForgeRef,
  isSameForge,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import type { ForgeAccount, ForgeOrigin } from '@shared/pull-requests/forge-accounts.ts'

export interface ForgeAccountEntry {
  origin: ForgeOrigin
  /** Null for a forge that projects use without an account. */
  account: ForgeAccount | null
}
export interface ForgeAccountGroup {
  forge: string
  entries: ForgeAccountEntry[]
}

const FIRST = ['github', 'gitlab', 'forgejo']
const rankOf = (forge: string) => (FIRST.includes(forge) ? FIRST.indexOf(forge) : FIRST.length)

/**
 * Groups the accounts by kind of forge. github.com has its own card, so its accounts are listed only if there are several, to choose
 * their projects.
 */
export function groupForgeAccounts(
  accounts: readonly ForgeAccount[],
  repos: readonly ForgeFields[],
): ForgeAccountGroup[] {
  const entries: ForgeAccountEntry[] = accounts
    .filter(account => !isDefaultForgeRef(account) || account.projectIds)
    .map(account => ({ origin: resolveForgeRef(account), account }))
  for (const repo of repos)
    if (!isDefaultForgeRef(repo) && !entries.some(({ origin }) => isSameForge(origin, repo)))
      entries.push({ origin: resolveForgeRef(repo), account: null })

  const loginOf = ({ account }: ForgeAccountEntry) => account?.login ?? ''
  return [...new Set(['github', ...entries.map(({ origin }) => origin.forge)])]
    .map(forge => ({
      forge,
      entries: entries
        .filter(({ origin }) => origin.forge === forge)
        .sort(
          (a, b) =>
            a.origin.instance.localeCompare(b.origin.instance) || loginOf(a).localeCompare(loginOf(b)),
        ),
    }))
    .sort(
      (a, b) =>
        rankOf(a.forge) - rankOf(b.forge) ||
        forgeKindName(a.forge).toLowerCase().localeCompare(forgeKindName(b.forge).toLowerCase()),
    )
}
