/*
 * Builds the rows of forges that the setup shows, each with its login and the number of projects
 * that use it. Three fixed choices come first, then one more for each connected instance that no
 * earlier choice covers. Accounts and project origins are assigned to rows by the same matching
 * function, so a row's login and count refer to the same forge.
 */
import {
  forgeDisplayName,
  type ForgeFields,
  isDefaultForgeHost,
  isSameForge,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import type { ForgeAccount, ForgeRepo, GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import {
  defaultSignInMethods,
  type ForgeChoice,
  HOSTED_FORGE_CHOICES,
  makeForgeChoice,
  SELF_HOSTED_FORGE_CHOICES,
  suggestForgeOrigins,
} from '../forges/account-steps.ts'
import { forgeIconName } from '../pull-requests/forge-links.ts'
import type { SetupSummary } from './first-run-setup.ts'

const SETUP_FORGE_CHOICES: readonly ForgeChoice[] = [
  makeForgeChoice('github', false),
  makeForgeChoice('gitlab', false),
  { ...makeForgeChoice('forgejo', true), label: 'Forgejo / Gitea' },
]
export interface SetupForgeRow {
  choice: ForgeChoice
  login: string | null
  /** The login of GitHub's CLI, which is only used after the person confirms it. */
  cliLogin: string | null
  projectCount: number
}

/** Whether a forge belongs to a row of the setup. The row "Forgejo / Gitea" stands for every instance of both. */
function matchesSetupForgeChoice(ref: ForgeFields, choice: ForgeChoice): boolean {
  // A choice without an instance falls through to the test for the combined row.
  if (choice.instance) return isSameForge(ref, choice)
  return ref.forge === 'forgejo' || ref.forge === 'gitea'
}

/**
 * Returns null for an account whose forge is offered neither as a hosted nor as a self-hosted
 * choice, so it adds no row.
 */
function choiceOf(account: ForgeAccount): ForgeChoice | null {
  const isHosted = HOSTED_FORGE_CHOICES.some(choice => isSameForge(choice, account))
  if (!isHosted && !SELF_HOSTED_FORGE_CHOICES.some(({ forge }) => forge === account.forge)) return null
  const origin = resolveForgeRef(account)
  const name = forgeDisplayName(origin)
  return {
    ...origin,
    id: `connected:${origin.forge}:${origin.instance}`,
    label: isDefaultForgeHost(origin) ? name : `${name} · ${origin.instance}`,
    icon: forgeIconName(origin),
  }
}

export function buildSetupForgeRows(input: {
  accounts: readonly ForgeAccount[]
  github: GitHubAuthStatus | null
  repos: Readonly<Record<string, ForgeRepo | null>>
  chosen: SetupSummary['forge']
}): SetupForgeRow[] {
  const { accounts, chosen, github, repos } = input
  const sound = accounts.filter(({ error, login }) => login && !error)
  const choices = [...SETUP_FORGE_CHOICES]
  for (const account of sound) {
    // The check includes choices added earlier in this loop. Two accounts on lab.acme.org
    // therefore share one row.
    const choice = choices.some(one => matchesSetupForgeChoice(account, one)) ? null : choiceOf(account)
    if (choice) choices.push(choice)
  }
  const used = suggestForgeOrigins([], repos, false)
  return choices.map(choice => {
    const projectCount = used
      .filter(({ origin }) => matchesSetupForgeChoice(origin, choice))
      .reduce((sum, one) => sum + one.projectCount, 0)
    if (!defaultSignInMethods(choice).length) {
      // With several accounts on one instance, the first one in the list names the row.
      const login = sound.find(account => matchesSetupForgeChoice(account, choice))?.login ?? null
      return { choice, login, cliLogin: null, projectCount }
    }
    const cliLogin = github?.source === 'oauth' ? null : (github?.cliLogin ?? null)
    // The login is compared too, so a confirmation given for bob no longer counts once the CLI
    // reports another login.
    const isConfirmed = chosen?.label === choice.label && chosen.login === cliLogin
    const own = github?.authenticated && !github.error ? (github.login ?? null) : null
    // While there is a CLI login, the row shows that or nothing: an unconfirmed bob gives login
    // null and cliLogin bob. The status's own login is used only without one, as with the source
    // oauth.
    return { choice, login: cliLogin ? (isConfirmed ? cliLogin : null) : own, cliLogin, projectCount }
  })
}
