/*
 * Tells a person where to create an access token for a forge and which rights to give it.
 * tokenHint looks the forge up in a table of builders, passes the web address of the instance and
 * lays the result over common defaults. The list of GitHub rights is also what the device sign-in
 * requests, so changing it affects both ways of signing in.
 */
import { forgeDefaultHost, forgeKindName } from '@shared/forge-refs.ts'
import type { ForgeOrigin, ForgeTokenHint } from '@shared/pull-requests/forge-accounts.ts'

/** Rights that a GitHub token needs. Without "workflow", GitHub refuses pushes that change workflow files. */
export const GITHUB_SCOPES = ['repo', 'read:org', 'workflow']

const HINTS: Record<string, (web: string) => Partial<ForgeTokenHint>> = {
  // The page takes the rights separated by commas, here "repo,read:org,workflow", whereas the
  // device sign-in joins the same list with spaces.
  github: web => ({
    scopes: GITHUB_SCOPES,
    tokenPageUrl: `${web}/settings/tokens/new?description=Orvo&scopes=${GITHUB_SCOPES.join(',')}`,
    prefilled: true,
  }),
  gitlab: web => ({
    scopes: ['api'],
    tokenPageUrl: `${web}/-/user_settings/personal_access_tokens?name=Orvo&scopes=api`,
    prefilled: true,
  }),
  forgejo: web => ({
    scopes: ['read:user', 'write:issue', 'write:repository'],
    tokenPageUrl: `${web}/user/settings/applications`,
  }),
  gitea: web => ({
    scopes: ['read:user', 'write:issue', 'write:repository'],
    tokenPageUrl: `${web}/user/settings/applications`,
  }),
  gitee: web => ({
    scopes: ['user_info', 'projects', 'pull_requests', 'notes'],
    tokenPageUrl: `${web}/profile/personal_access_tokens/new`,
  }),
  // Takes no web address, because the token page lies on a fixed site other than the forge's own.
  bitbucket: () => ({
    secretKind: 'app_password',
    scopes: [
      'read:user:bitbucket',
      'read:repository:bitbucket',
      'write:repository:bitbucket',
      'read:pullrequest:bitbucket',
      'write:pullrequest:bitbucket',
    ],
    tokenPageUrl: 'https://id.atlassian.com/manage-profile/security/api-tokens',
    tokenPageSite: 'id.atlassian.com',
    usernameLabel: 'Email of your Atlassian account',
    tokenLabel: 'API token',
  }),
  'azure-devops': web => ({
    secretKind: 'app_password',
    scopes: ['Code (Read & write)', 'Project and Team (Read)'],
    // Describes the way to the page. Its address contains the organization's name, which isn't known yet.
    manualLocation: `Open your organization at ${new URL(web).host}. Personal access tokens are in its user settings.`,
    usernameLabel: 'Organization',
    tokenLabel: 'Personal access token',
  }),
}

export const cannotConnect = (forge: string) => `${forgeKindName(forge)} can't be connected yet.`

export function tokenHint({ forge, instance }: ForgeOrigin): ForgeTokenHint {
  const host = instance || (forgeDefaultHost(forge) ?? '')
  const usual = { secretKind: 'token' as const, scopes: [], prefilled: false }
  const hint = HINTS[forge]
  // A forge without an entry gets no page address, only this sentence in place of directions.
  if (!hint) return { ...usual, manualLocation: cannotConnect(forge) }
  // Later spreads win, so an entry can replace any default: Bitbucket overrides both tokenPageSite
  // and secretKind.
  return { ...usual, tokenPageSite: host, ...hint(`https://${host}`) }
}
