/*
 * Models adding a forge account as a series of steps and works out what each step shows.
 * `stepForChoice` and `stepForOrigin` lead from a chosen forge to the next step, and
 * `previousAccountAddStep` derives the way back from the current step alone, so no history is
 * stored. A choice without a host first passes through the `instance` step. Apart from these
 * steps, `suggestForgeOrigins` proposes forges that projects already use.
 */
import {
  DEFAULT_FORGE_REF,
  forgeDefaultHost,
  forgeDisplayName,
  type ForgeFields,
  forgeKindName,
  isDefaultForgeHost,
  isDefaultForgeRef,
  isSameForge,
  resolveForgeRef,
} from '@shared/forge-refs.ts'
import type { ForgeAccount, ForgeOrigin, ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import { forgeIconName } from '../pull-requests/forge-links.ts'

/**
 * The token step keeps `selfHosted` because the way back depends on it. The `instance` step can
 * carry a host, so that one entered earlier survives going back.
 */
export type AccountAddStep =
  | { kind: 'pick' }
  | { kind: 'instance'; forge: string; instance?: string }
  | { kind: 'token'; origin: ForgeOrigin; selfHosted: boolean }
  | { kind: 'github' }
  | { kind: 'device' }

export interface ForgeChoice extends ForgeOrigin {
  id: string
  label: string
  icon: string
}
export function makeForgeChoice(forge: string, selfHosted: boolean): ForgeChoice {
  // A self-hosted choice leaves the host open even if the forge has a default one, because the
  // user has to enter it.
  const ref = { forge, instance: selfHosted ? '' : (forgeDefaultHost(forge) ?? '') }
  // Only the ID changes to `codeberg`, while `forge` stays `forgejo`. The prefix below keeps both
  // choices of one forge apart, as in `gitea` and `self-hosted:gitea`.
  const hostedId = forge === 'forgejo' ? 'codeberg' : forge
  return {
    ...ref,
    id: selfHosted ? `self-hosted:${forge}` : hostedId,
    label: selfHosted && forge !== 'github' ? forgeKindName(forge) : forgeDisplayName(ref),
    icon: forgeIconName(ref),
  }
}
const HOSTED = [
  'github',
  'gitlab',
  'forgejo',
  'bitbucket',
  'gitea',
  'gitee',
  'sourcehut',
  'tangled',
  'azure-devops',
]
/**
 * Keeps the order of `HOSTED`, so reordering that list reorders the choices.
 */
export const HOSTED_FORGE_CHOICES = HOSTED.map(forge => makeForgeChoice(forge, false))
export const SELF_HOSTED_FORGE_CHOICES = ['github', 'gitlab', 'forgejo', 'gitea', 'sourcehut'].map(forge =>
  makeForgeChoice(forge, true),
)

/** The first step to an account. github.com has a sign-in, every other forge needs a token. */
export function stepForOrigin(origin: ForgeFields): AccountAddStep {
  if (isDefaultForgeRef(origin)) return { kind: 'github' }
  // `selfHosted` follows from the host and not from the list the choice came from. Entering a
  // forge's default host by hand therefore counts as hosted.
  return { kind: 'token', origin: resolveForgeRef(origin), selfHosted: !isDefaultForgeHost(origin) }
}
export function stepForChoice({ forge, instance }: ForgeChoice): AccountAddStep {
  return instance ? stepForOrigin({ forge, instance }) : { kind: 'instance', forge }
}
export function previousAccountAddStep(step: AccountAddStep): AccountAddStep {
  if (step.kind === 'device') return { kind: 'github' }
  // Spreading `step.origin` hands the host back to the `instance` step. The remaining steps,
  // including `pick` itself, lead to `pick`.
  return step.kind === 'token' && step.selfHosted ? { kind: 'instance', ...step.origin } : { kind: 'pick' }
}

export interface AccountAddHeading {
  title: string
  subtitle: string
  icon: string | null
}
export function accountAddHeading(step: AccountAddStep): AccountAddHeading {
  if (step.kind === 'pick') return { title: 'Add account', subtitle: '', icon: null }
  // The steps `github` and `device` keep this default, as both belong to the sign-in of
  // github.com.
  let origin: ForgeOrigin = DEFAULT_FORGE_REF
  if (step.kind === 'instance') origin = { forge: step.forge, instance: '' }
  // Assigns the outer `origin`. Without the parentheses, the brace would open a block.
  if (step.kind === 'token') ({ origin } = step)
  const subtitle = step.kind === 'instance' ? 'Self-hosted' : origin.instance
  return { title: forgeDisplayName(origin), subtitle, icon: forgeIconName(origin) }
}

/**
 * A blank query matches every text, so the list stays complete until something is typed.
 */
const matches = (query: string, ...texts: string[]) => {
  const wanted = query.trim().toLowerCase()
  return texts.some(text => text.toLowerCase().includes(wanted))
}
export function filterForgeChoices<Choice extends ForgeOrigin & { label: string }>(
  choices: readonly Choice[],
  query: string,
): Choice[] {
  // The kind of forge and the host are searched too, so a choice can be found by words that its
  // label lacks.
  return choices.filter(({ forge, instance, label }) => matches(query, label, forgeKindName(forge), instance))
}

const hasForgeOrigin = (list: readonly ForgeFields[], origin: ForgeFields): boolean =>
  list.some(known => isSameForge(known, origin))

export interface ForgeOriginSuggestion {
  origin: ForgeOrigin
  projectCount: number
}
/** Forges that projects use without an account, the most used first. */
export function suggestForgeOrigins(
  accounts: readonly ForgeFields[],
  repos: Readonly<Record<string, ForgeRepo | null>>,
  isGitHubSignedIn: boolean,
): ForgeOriginSuggestion[] {
  const found: ForgeOriginSuggestion[] = []
  for (const repo of Object.values(repos)) {
    if (!repo || hasForgeOrigin(accounts, repo)) continue
    // Once GitHub is signed in, github.com is left out even if `accounts` doesn't list it.
    if (isGitHubSignedIn && isDefaultForgeRef(repo)) continue
    const known = found.find(({ origin }) => isSameForge(origin, repo))
    // Three projects on the same forge give one suggestion with a `projectCount` of 3.
    if (known) known.projectCount++
    else found.push({ origin: resolveForgeRef(repo), projectCount: 1 })
  }
  // Equal counts are ordered by display name and then by host, which tells apart two instances
  // with the same name.
  return found.sort(
    (a, b) =>
      b.projectCount - a.projectCount ||
      forgeDisplayName(a.origin).localeCompare(forgeDisplayName(b.origin)) ||
      a.origin.instance.localeCompare(b.origin.instance),
  )
}

/** Identifies a list of accounts, to notice when accounts are added or removed. */
export const forgeAccountListKey = (
  accounts: readonly (ForgeOrigin & Pick<ForgeAccount, 'login' | 'source'>)[],
): string =>
  JSON.stringify(accounts.map(({ forge, instance, login, source }) => [forge, instance, login, source]))

/** The ways to sign in to a forge without a token. */
export const defaultSignInMethods = (origin: ForgeFields): { kind: 'githubDevice' }[] =>
  isDefaultForgeRef(origin) ? [{ kind: 'githubDevice' }] : []
