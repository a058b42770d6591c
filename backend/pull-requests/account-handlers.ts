/*
 * Answers the commands about forge accounts, mostly by passing them to one shared `ForgeAccounts`,
 * which keeps the accounts and the tokens under check. A token is checked first and then added or
 * discarded by its `checkId`, so it needn't be sent twice. GitHub's device sign-in, cloning and
 * the repository search take several steps and are put together here. Commands without a result
 * return null.
 */
import { DEFAULT_FORGE_REF } from '@shared/forge-refs.ts'
import type { ForgeRepositoryListing } from '@shared/pull-requests/forge-accounts.ts'
import { gitClient } from '../git/git-client.ts'
import type { Handlers } from '../service.ts'
import type { ForgeAccounts } from './accounts/accounts.ts'
import { DeviceSignIn } from './accounts/device-sign-in.ts'
import { probeInstance } from './accounts/probe-instance.ts'
import { tokenHint } from './accounts/token-hints.ts'
import { createForge } from './forges/create-forge.ts'
import { isRefused } from '../git/remote-logins.ts'

const USUAL_LIMIT = 50

async function listRepositories(
  accounts: ForgeAccounts,
  query: string | null,
  limit = USUAL_LIMIT,
): Promise<ForgeRepositoryListing> {
  const listing: ForgeRepositoryListing = { repositories: [], warnings: [] }
  // Each search catches its own error, so one forge that fails adds a warning and the others still
  // show their repositories. The login is passed on because it settles which account is meant
  // where there are several.
  const searches = (await accounts.list()).map(async ({ forge: kind, instance, login }) => {
    try {
      const { forge } = await accounts.requireConnection({ forge: kind, instance, login })
      return await forge.findRepositories(query?.trim() || null, limit)
    } catch (error) {
      listing.warnings.push({ forge: kind, instance, message: (error as Error).message })
      return []
    }
  })
  // The order follows the accounts, not the speed of their answers. The limit counts for each
  // account, and the joined list isn't cut again.
  const found = (await Promise.all(searches)).flat()
  // Several accounts may see the same repository.
  listing.repositories = [...new Map(found.map(one => [one.cloneUrl, one])).values()]
  return listing
}

/**
 * Commands for the person's accounts at forges (GitHub and others). The arguments may contain a token, so they are never logged.
 */
export function accountHandlers(accounts: ForgeAccounts): Handlers {
  // Shared by start and poll, which belong to the same sign-in.
  const signIn = new DeviceSignIn()
  return {
    list_forge_accounts: () => accounts.list(),
    remove_forge_account(account) {
      accounts.remove(account)
      return null
    },
    set_forge_account_projects({ login, projectIds, ...origin }) {
      accounts.setProjects(origin, login, projectIds)
      return null
    },
    validate_forge_account: account => accounts.validate(account),
    get_forge_token_hint: tokenHint,
    probe_forge_instance: ({ forge, input }) => probeInstance(forge, input),
    // A blank user name becomes undefined, so that none is stored with the account.
    check_forge_account: ({ input: { forge, instance, token, username } }) =>
      accounts.check({ forge, instance }, { token: token.trim(), username: username?.trim() || undefined }),
    recheck_forge_account: ({ checkId }) => accounts.recheck(checkId),
    async add_checked_forge_account({ checkId }) {
      await accounts.addChecked(checkId)
      return null
    },
    discard_forge_account_check({ checkId }) {
      accounts.discard(checkId)
      return null
    },
    async get_github_auth_status(wanted) {
      if (wanted?.forceRefresh) await accounts.refresh(DEFAULT_FORGE_REF)
      return await accounts.githubStatus()
    },
    start_github_device_flow: () => signIn.start(),
    async poll_github_device_flow({ deviceCode }) {
      const token = await signIn.poll(deviceCode)
      // No token yet, so nothing is stored. Once there is one, its owner has to be asked first,
      // because accounts are told apart by login.
      if (!token) return null
      const viewer = await createForge(DEFAULT_FORGE_REF, { token }).whoAmI()
      await accounts.add(DEFAULT_FORGE_REF, { token }, viewer, 'oauth')
      return await accounts.githubStatus()
    },
    sign_out_github() {
      // Without a login, this removes the first stored account. One that comes from a command-line
      // client isn't stored and stays.
      accounts.remove(DEFAULT_FORGE_REF)
      return null
    },
    async clone_git_repository(request) {
      try {
        return await gitClient.run('cloneRepository', request)
      } catch (error) {
        // Looks for an account only after the forge has refused to let git clone. That may take a while, and most repositories
        // need no login.
        let refusal = error
        for (const login of isRefused(error as Error) ? await accounts.gitLoginsAt(request.url) : [])
          try {
            return await gitClient.run('cloneRepository', { ...request, login })
          } catch (next) {
            // A refusal leads to the next login, but any other failure ends the attempts, as
            // another account wouldn't help. If all are refused, the last refusal is thrown.
            if (!isRefused(next as Error)) throw next
            refusal = next
          }
        throw refusal
      }
    },
    list_forge_repositories: ({ query, limit }) => listRepositories(accounts, query, limit),
  }
}
