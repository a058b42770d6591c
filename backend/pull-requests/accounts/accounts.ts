import { createHash, randomUUID } from 'node:crypto'
import { toErrorMessage } from '@shared/errors.ts'
import {
  DEFAULT_FORGE_REF,
  type ForgeRef,
  forgeDisplayName,
  isDefaultForgeRef,
  isKnownForgeKind,
  isSameForge,
} from '@shared/forge-refs.ts'
import type {
  ForgeAccount,
  ForgeAccountCheck,
  ForgeOrigin,
  GitHubAuthStatus,
  NamedForgeAccount,
} from '@shared/pull-requests/forge-accounts.ts'
import type { Backend } from '../../service.ts'
import { pullClient } from '../git/pull-client.ts'
import { createForge, type Login } from '../forges/create-forge.ts'
import type { Forge, ForgeViewer } from '../forges/forge.ts'
import { ForgeError, webBase } from '../forges/http.ts'
import { parseRemoteUrl } from '../../git/remote-address.ts'
import type { GitLogin } from '../../git/remote-logins.ts'
import { findOrigin } from '../project-repos.ts'
import { githubClientId } from './device-sign-in.ts'
import { Secrets } from '../../storage/secrets.ts'
import { listProjects } from '../../workspace/app-data.ts'
import { findProjectAround } from '../../workspace/project-around.ts'
import { cannotConnect, GITHUB_SCOPES, tokenHint } from './token-hints.ts'

const KIND = 'forge-account'
/** Records which account a project uses, by project and forge. */
const CHOICE = 'forge-account-choice'
/**
 * Records the person's login at a forge while they have only one there. When they add another, the existing projects keep the
 * first.
 */
const ONLY = 'forge-account-only'
/** Records the person to whom a command-line client's token belongs. Such tokens often change, so each person has one record. */
const OWNER = 'forge-token-owner'
/** How long the accounts of command-line clients, such as `gh`, are cached. The person may sign in or out there at any time. */
const CLI_FRESH_MS = 60_000
const MAX_CHECKS = 20
/** How long the answer to "whose token is this?" is cached. The owner never changes, but the token's rights may. */
const VIEWER_FRESH_MS = 10 * 60_000

interface StoredAccount extends ForgeAccount {
  username?: string
  scopes: string[] | null
  /** Name of the account's record and token. Missing in the first account of a forge, which is stored under the forge's own. */
  key?: string
}
/** The use of an account: which forge it is for, and what tells whose account is meant if the person has several there. */
interface AccountUse extends ForgeRef {
  login?: string
  /** A folder of the project. */
  root?: string
  /** The address of its remote. */
  url?: string
  repoFullName?: string
}
interface CliAccount {
  account: StoredAccount
  /** The token of a command-line client. It belongs to that client, so it is kept in memory for a minute and never stored. */
  token: string
}
interface Connected {
  forge: Forge
  account: StoredAccount
  login: Login
}

interface TokenOwner {
  askedAt: number
  tokenHash: string
  account: StoredAccount
}

const GITLAB: ForgeRef = { forge: 'gitlab', instance: 'gitlab.com' }

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')
const keyOf = ({ forge, instance }: ForgeOrigin) => `${forge}:${instance}`
const ownerKey = (account: StoredAccount) => `${keyOf(account)} ${account.login}`
const recordOf = (account: StoredAccount) => account.key ?? keyOf(account)
const isCalled = (login: string | undefined, account: Pick<ForgeAccount, 'login'>) =>
  !!login && account.login.toLowerCase() === login.toLowerCase()
function requireForge({ forge, instance }: ForgeOrigin): ForgeRef {
  if (!isKnownForgeKind(forge)) throw new Error(cannotConnect(forge))
  return { forge, instance }
}
const toRecord = ({ username: _, scopes: __, key: ___, ...account }: StoredAccount): ForgeAccount => account

/** For each scope (a right of a token), other scopes that include it. Some of Bitbucket's tokens have scopes with older names. */
const INCLUDING_SCOPES: Record<string, string[]> = {
  'read:org': ['admin:org', 'write:org'],
  'read:user:bitbucket': ['account', 'account:write'],
  'read:repository:bitbucket': ['repository', 'repository:write', 'pullrequest', 'pullrequest:write'],
  'write:repository:bitbucket': ['repository:write', 'pullrequest:write'],
  'read:pullrequest:bitbucket': ['pullrequest', 'pullrequest:write'],
  'write:pullrequest:bitbucket': ['pullrequest:write'],
}
const lacks = (granted: readonly string[], scope: string) =>
  ![scope, ...(INCLUDING_SCOPES[scope] ?? [])].some(known => granted.includes(known))

export class ForgeAccounts {
  private readonly secrets: Secrets
  private readonly forges = new Map<string, { token: string; forge: Forge }>()
  private readonly checks = new Map<string, { origin: ForgeRef; login: Login; check: ForgeAccountCheck }>()
  private cli: { readAt: number; first: Promise<CliAccount[]>; found?: CliAccount[] } | undefined
  /** When the person last refreshed the accounts. Older answers of the forge are no longer used. */
  private refreshedAt = 0
  /** Called when an account of a forge was added or removed. Answers that were cached for it are dropped then. */
  onChange: (origin: ForgeOrigin) => void = () => {}
  /** Finds the projects that work with the only account of a forge, before that gets a second one. */
  findUsers: (origin: ForgeRef) => Promise<string[]> = async () => []

  constructor(private readonly backend: Backend) {
    this.secrets = new Secrets(backend.folder)
  }

  private get documents() {
    return this.backend.database.documents
  }
  private stored(): StoredAccount[] {
    return this.documents.list<StoredAccount>(KIND)
  }

  /**
   * Finds the accounts of command-line clients. Returns the last result at once and refreshes it in the background, because these
   * clients are slow without a network.
   */
  private async findCli(): Promise<CliAccount[]> {
    const isFresh = this.cli && Date.now() - this.cli.readAt < CLI_FRESH_MS
    if (!isFresh) {
      const accounts = this.readCli()
      const isStart = !this.cli && !this.refreshedAt
      const recalled = isStart ? this.recallCli().catch(() => null) : null
      const first = Promise.resolve(recalled).then(found => found ?? accounts)
      const cli: NonNullable<typeof this.cli> = { readAt: Date.now(), first, found: this.cli?.found }
      this.cli = cli
      void first.then(found => (cli.found ??= found))
      const keep = (found: CliAccount[]) => {
        const before = cli.found
        cli.found = found
        for (const origin of this.usedForges()) void this.keepUsers(origin)
        const names = (list: CliAccount[]) => list.map(({ account }) => `${keyOf(account)} ${account.login}`)
        if (before && names(before).join() !== names(found).join()) this.tellChange(DEFAULT_FORGE_REF)
      }
      // Ignores the error, which comes when the backend is closing.
      accounts.then(keep).catch(() => {})
    }
    return this.cli!.found ?? (await this.cli!.first)
  }
  /**
   * The hosts that each command-line client has listed last. Without a network it may not list them, but still has their tokens, so
   * the person isn't signed out.
   */
  private readonly cliHosts = { github: ['github.com'], gitlab: ['gitlab.com'] }
  private async readCli(): Promise<CliAccount[]> {
    const find = async (forge: 'github' | 'gitlab') => {
      this.cliHosts[forge] = (await pullClient.run('readCliHosts', { forge })) ?? this.cliHosts[forge]
      const found = this.cliHosts[forge].map(instance => this.readCliAccount({ forge, instance }))
      return (await Promise.all(found)).filter(account => account !== null)
    }
    const lists = await Promise.allSettled([find('github'), find('gitlab')])
    return lists.flatMap(list => (list.status === 'fulfilled' ? list.value : []))
  }
  private listOwners(): TokenOwner[] {
    return this.documents.list<TokenOwner>(OWNER)
  }
  private findOwner(token: string): TokenOwner | undefined {
    return this.listOwners().find(({ tokenHash }) => tokenHash === hashOf(token))
  }
  /**
   * Finds the accounts of command-line clients by the stored owners of their tokens, because a bad network may swallow all requests.
   * Null if there are none, or if the owner of a token isn't known.
   */
  private async recallCli(): Promise<CliAccount[] | null> {
    const hosts = new Map<string, ForgeRef>()
    const owners = this.listOwners().map(({ account }) => account)
    for (const { forge, instance } of [...owners, DEFAULT_FORGE_REF, GITLAB])
      hosts.set(keyOf({ forge, instance }), { forge, instance })
    const found: CliAccount[] = []
    for (const { forge, instance } of hosts.values()) {
      const token = await pullClient.run('readCliLogin', { forge, host: instance })
      const owner = token && this.findOwner(token)
      if (owner) found.push({ token, account: owner.account })
      else if (token) return null
    }
    return found.length ? found : null
  }
  private async readCliAccount(origin: ForgeRef): Promise<CliAccount | null> {
    const token = await pullClient.run('readCliLogin', { forge: origin.forge, host: origin.instance })
    if (!token) return null
    const forge = createForge(origin, { token })
    const known = this.findOwner(token)
    const knownAccount = known && { ...known.account, ...origin }
    if (known && known.askedAt > Math.max(this.refreshedAt, Date.now() - VIEWER_FRESH_MS))
      return { token, account: knownAccount! }
    const nobody = {
      ...origin,
      login: '',
      source: 'cli' as const,
      avatarUrl: null,
      scopes: null,
      error: null,
    }
    try {
      const { login, avatarUrl, scopes } = await forge.whoAmI()
      const account = { ...nobody, login, avatarUrl, scopes }
      this.documents.put(OWNER, ownerKey(account), { askedAt: Date.now(), tokenHash: hashOf(token), account })
      return { token, account }
    } catch (error) {
      const { kind, message } = error as ForgeError
      // Only a refused token is an error. If the forge can't be reached, the token still has the same owner.
      if (kind === 'unauthorized') return { token, account: { ...nobody, error: message } }
      return { token, account: knownAccount ?? nobody }
    }
  }

  /**
   * Asks a command-line client for its token again, which takes no network. The person may have switched accounts there a moment
   * ago, or signed in anew because the old token was refused. Null if they are signed out by now.
   */
  private async readCliAgain(known: CliAccount): Promise<CliAccount | null> {
    const { forge, instance, login } = known.account
    const token = await pullClient.run('readCliLogin', { forge, host: instance })
    if (token === known.token) return known
    const now = await this.readCliAccount({ forge, instance })
    const others = this.cli?.found?.filter(({ account }) => !isSameForge(account, known.account)) ?? []
    if (this.cli) this.cli.found = now ? [...others, now] : others
    if (now?.account.login !== login) this.onChange(known.account)
    this.tellChange(known.account)
    return now
  }

  async list(): Promise<ForgeAccount[]> {
    const cli = (await this.findCli()).map(({ account }) => account)
    const all = [...this.stored(), ...cli].map(toRecord)
    const ids = listProjects(this.documents).map(({ id }) => id)
    return all.map(account => {
      if (this.accountsAt(account).length < 2) return account
      return { ...account, projectIds: ids.filter(id => isCalled(this.chosenFor(id, account), account)) }
    })
  }
  private chosenFor(projectId: string, origin: ForgeOrigin): string | undefined {
    return this.documents.get<string>(CHOICE, `${projectId} ${keyOf(origin)}`)
  }
  /** Sets which projects use an account. */
  setProjects(origin: ForgeOrigin, login: string, projectIds: readonly string[]): void {
    for (const { id } of listProjects(this.documents)) {
      const key = `${id} ${keyOf(origin)}`
      if (projectIds.includes(id)) this.documents.put(CHOICE, key, login)
      else if (this.documents.get(CHOICE, key) === login) this.documents.delete(CHOICE, key)
    }
    this.onChange(origin)
    this.tellChange(origin)
  }
  /** Returns the person's accounts at a forge, wherever they come from. */
  private accountsAt(origin: ForgeOrigin): StoredAccount[] {
    const stored = this.stored().filter(known => isSameForge(known, origin))
    const ofClients = (this.cli?.found ?? []).flatMap(({ account }) => {
      const isOther = isSameForge(account, origin) && !stored.some(known => isCalled(account.login, known))
      // A client may still have a token that the forge no longer accepts.
      return isOther && !(stored.length && account.error) ? account : []
    })
    return [...stored, ...ofClients]
  }
  private usedForges(): ForgeRef[] {
    const all = [...this.stored(), ...(this.cli?.found ?? []).map(({ account }) => account)]
    return [
      ...new Map(
        all.map(({ forge, instance }) => [keyOf({ forge, instance }), { forge, instance }]),
      ).values(),
    ]
  }
  /**
   * Lets the projects that have worked with the only account of a forge keep it, once there is a second one. Called whenever an
   * account may have come or gone, also in a command-line client.
   */
  private async keepUsers(origin: ForgeRef): Promise<void> {
    const logins = this.accountsAt(origin).map(({ login }) => login.toLowerCase())
    const only = this.documents.get<string>(ONLY, keyOf(origin))
    // The login is empty while the forge of a command-line client can't be reached.
    if (logins.includes('') || (logins.length < 2 && only === logins[0])) return
    if (logins.length === 1) return this.documents.put(ONLY, keyOf(origin), logins[0])
    if (!only) return
    for (const id of await this.findUsers(origin))
      // A project may have been told to use an account that was removed, and is connected again now.
      if (!logins.includes(this.chosenFor(id, origin)?.toLowerCase() ?? ''))
        this.documents.put(CHOICE, `${id} ${keyOf(origin)}`, only)
    this.documents.delete(ONLY, keyOf(origin))
  }
  /**
   * Returns the login that is meant where the person has several accounts at a forge: the one that they have chosen for the project,
   * or else the one that the remote's address names, as in "https://ann@github.com/acme/app".
   */
  private wantedLogin({ login, root, url = '', ...origin }: AccountUse): string | undefined {
    if (login) return login
    const project = root && findProjectAround(this.documents, root)
    const chosen = project && this.chosenFor(project.id, origin)
    return chosen || (URL.canParse(url) ? new URL(url).username : undefined)
  }
  /**
   * Finds the account for a use. Undefined if the person has none there. Null if nothing tells which of several accounts is meant: any
   * guess could show the work of one client under the name of another.
   */
  private findAccount(use: AccountUse): StoredAccount | undefined | null {
    const all = this.accountsAt(use)
    const [wanted, only] = [this.wantedLogin(use), this.documents.get<string>(ONLY, keyOf(use))]
    const named = all.find(known => isCalled(wanted, known))
    if (named || use.login) return named
    return all.find(known => isCalled(only, known)) ?? (all.length > 1 && use.root ? null : all[0])
  }
  /** Returns the hosts where the person has an account. A remote at one of them belongs to a forge. */
  async origins(): Promise<ForgeRef[]> {
    return (await this.list()).map(({ forge, instance }) => ({ forge, instance }))
  }

  private adapter({ forge, instance, login: name }: StoredAccount, login: Login): Forge {
    const key = `${keyOf({ forge, instance })} ${name}`
    const known = this.forges.get(key)
    if (known?.token === login.token) return known.forge
    const made = createForge({ forge, instance }, login)
    this.forges.set(key, { token: login.token, forge: made })
    return made
  }

  /**
   * Returns the adapter through which a forge is used with the person's account. Null if they have no account there. `isChange`
   * tells that something will be posted or pushed in that account's name, so it has to be the present one.
   */
  async connect(use: AccountUse, { isChange = false } = {}): Promise<Connected | null> {
    const wanted = this.wantedLogin(use)
    // The clients are slow without a network, and needn't be asked for an account that is stored here.
    if (!this.stored().some(known => isSameForge(known, use) && isCalled(wanted, known))) await this.findCli()
    const account = this.findAccount(use)
    if (account === null)
      throw new ForgeError(
        'undecided',
        `You have several accounts. Choose in Settings, “Integrations”, which one is for ${use.repoFullName ?? 'this project'}.`,
      )
    if (!account) return null
    const secret = account.source === 'cli' ? null : this.secrets.get(recordOf(account))
    if (secret) {
      const login = { token: secret, username: account.username }
      return { forge: this.adapter(account, login), account, login }
    }
    // The token of a stored account may be lost. Only a client in which the same person is signed in takes its place.
    const isMeant = (known: ForgeAccount) =>
      isSameForge(known, use) && known.login.toLowerCase() === account.login.toLowerCase()
    const found = (await this.findCli()).find(known => isMeant(known.account))
    const cli = found && (isChange || found.account.error) ? await this.readCliAgain(found) : found
    if (!cli) return null
    // The forge's client has another account since it was last asked, so the account for the project has to be chosen again.
    if (found?.account.login && !isMeant(cli.account)) return await this.connect(use, { isChange })
    const login = { token: cli.token }
    return { forge: this.adapter(cli.account, login), account: cli.account, login }
  }
  async requireConnection(origin: AccountUse, options?: { isChange: boolean }): Promise<Connected> {
    const connected = await this.connect(origin, options)
    if (connected) return connected
    const name = forgeDisplayName(origin)
    throw new ForgeError('signedOut', `You aren't connected to ${name}. Connect an account in Settings.`)
  }
  /** Returns the logins with which git may reach the repository at an address that no project uses yet. */
  async gitLoginsAt(address: string): Promise<GitLogin[]> {
    const origin = await this.findWebOrigin(address)
    if (!origin) return []
    const logins = (await this.list()).filter(account => isSameForge(account, origin))
    const found = await Promise.all(
      logins.map(({ login }) => this.gitLogin({ ...origin, login, url: address })),
    )
    return found.filter(login => login !== null)
  }
  private async findWebOrigin(address: string): Promise<ForgeRef | null> {
    const remote = parseRemoteUrl(address)
    return remote?.isWeb ? findOrigin(remote, await this.origins()) : null
  }
  async gitLoginsIn(cwd: string): Promise<GitLogin[]> {
    const { remotes } = (await pullClient.run('readForgeRemotes', { cwd })) ?? { remotes: [] }
    const logins = await Promise.all(
      remotes.map(async ({ url }) => {
        const origin = await this.findWebOrigin(url)
        return origin && (await this.gitLogin({ ...origin, root: cwd, url }))
      }),
    )
    const known = new Map(
      logins.flatMap(login => (login ? [[`${login.origin} ${login.inAddress}`, login]] : [])),
    )
    return [...known.values()]
  }
  /** Returns the login for git. Null if the person has no account there, or hasn't decided which one the project uses. */
  async gitLogin(use: AccountUse): Promise<GitLogin | null> {
    const connected = await this.connect(use, { isChange: true }).catch((error: ForgeError) => {
      if (error.kind !== 'undecided') throw error
      return null
    })
    if (!connected) return null
    const { account, login } = connected
    // Git needs a user name as well. Most forges accept any name together with a token.
    const username = use.forge === 'bitbucket' ? 'x-bitbucket-api-token-auth' : 'oauth2'
    const [inAddress] = /^https?:\/\/[^/@]*:[^/]+@[^/]+\//.exec(use.url ?? '') ?? []
    const isNamed = URL.canParse(use.url ?? '') && isCalled(new URL(use.url!).username, account)
    return { origin: webBase(use), username, token: login.token, person: account.login, isNamed, inAddress }
  }

  /** Records that the forge has refused a token, or that the token works again. */
  noteFault(use: AccountUse, error: string | null): void {
    const known = this.findAccount(use)
    if (!known || (known.error ?? null) === error) return
    const cli = this.cli?.found?.find(({ account }) => account === known)
    if (!cli) return this.put({ ...known, error })
    cli.account = { ...known, error }
    // Otherwise, the next look at the command-line clients would take the token for a valid one.
    this.documents.delete(OWNER, ownerKey(known))
    this.tellChange(use)
  }

  private put(account: StoredAccount): void {
    this.documents.put(KIND, recordOf(account), account)
    this.tellChange(account)
  }
  private tellChange(origin: ForgeOrigin): void {
    const tell = async () => {
      this.backend.emit('forge-accounts:changed', await this.list())
      if (isDefaultForgeRef(origin)) this.backend.emit('github-auth:changed', await this.githubStatus())
    }
    // Ignores the error, which comes when the backend is closing.
    tell().catch(() => {})
  }
  /** Stores an account. A new sign-in of the same person replaces the former one, and anybody else's is kept beside it. */
  async add(origin: ForgeRef, login: Login, viewer: ForgeViewer, source: 'oauth' | 'pat'): Promise<void> {
    const { username } = login
    const { login: name, avatarUrl, scopes } = viewer
    await this.findCli()
    await this.keepUsers(origin)
    const others = this.stored().filter(known => isSameForge(known, origin))
    const before = others.find(known => isCalled(name, known))
    const { key } = before ?? (others.length ? { key: `${keyOf(origin)} ${name}` } : {})
    const account = { ...origin, login: name, source, avatarUrl, scopes, ...(username && { username }) }
    const stored = { ...account, ...(key && { key }) }
    this.secrets.set(recordOf(stored), login.token)
    this.put(stored)
    await this.keepUsers(origin)
    this.onChange(origin)
  }
  remove({ login, ...origin }: NamedForgeAccount): void {
    const all = this.stored().filter(known => isSameForge(known, origin))
    const account = login ? all.find(known => known.login === login) : all[0]
    if (account) {
      this.secrets.set(recordOf(account), null)
      this.documents.delete(KIND, recordOf(account))
      this.forges.delete(`${keyOf(origin)} ${account.login}`)
    }
    this.onChange(origin)
    this.tellChange(origin)
  }

  async validate({ login: name, ...given }: NamedForgeAccount): Promise<ForgeAccount> {
    const origin = { ...requireForge(given), ...(name && { login: name }) }
    const { forge, account } = await this.requireConnection(origin)
    try {
      const { login, avatarUrl, scopes } = await forge.whoAmI()
      const now = { ...account, login, avatarUrl, scopes, error: null }
      if (account.source !== 'cli') this.put(now)
      return toRecord(now)
    } catch (error) {
      // If the forge can't be reached, that says nothing about the token, so the account stays as it is.
      if ((error as ForgeError).kind !== 'unauthorized') throw error
      this.noteFault(origin, (error as Error).message)
      return toRecord({ ...account, error: (error as Error).message })
    }
  }

  /** Asks the forge about the account again, and the command-line clients, where the person may have signed in or out. */
  async refresh(origin: ForgeOrigin): Promise<void> {
    this.cli = undefined
    this.refreshedAt = Date.now()
    await this.validate(origin).catch((error: ForgeError) => {
      if (error.kind !== 'signedOut') throw error
    })
  }

  async check(given: ForgeOrigin, login: Login, checkId: string = randomUUID()): Promise<ForgeAccountCheck> {
    const origin = requireForge(given)
    const forge = createForge(origin, login)
    const check = await tryLogin(forge, origin, checkId)
    this.checks.set(checkId, { origin, login, check })
    if (this.checks.size > MAX_CHECKS) this.checks.delete(this.checks.keys().next().value!)
    return check
  }
  recheck(checkId: string): Promise<ForgeAccountCheck> {
    const { origin, login } = this.requireCheck(checkId)
    return this.check(origin, login, checkId)
  }
  async addChecked(checkId: string): Promise<void> {
    const { origin, login, check } = this.requireCheck(checkId)
    if (check.status !== 'ok') throw new Error('This token was not accepted. Paste another one.')
    const viewer = {
      login: check.login ?? '',
      name: check.name,
      avatarUrl: check.avatarUrl,
      scopes: check.grantedScopes,
    }
    await this.add(origin, login, viewer, 'pat')
    this.checks.delete(checkId)
  }
  private requireCheck(checkId: string) {
    const found = this.checks.get(checkId)
    if (!found) throw new Error('This token is no longer held. Paste it again.')
    return found
  }
  /** Forgets a token that was checked before adding an account. If an account was added with it, that stays. */
  discard(checkId: string): void {
    this.checks.delete(checkId)
  }

  async githubStatus(): Promise<GitHubAuthStatus> {
    const own = this.stored().find(isDefaultForgeRef)
    const hasToken = own && this.secrets.get(recordOf(own)) !== null
    const cli = (await this.findCli()).find(known => isDefaultForgeRef(known.account))?.account
    const account = hasToken ? own : cli
    const scopes = account?.scopes ?? []
    const missing = account?.scopes ? GITHUB_SCOPES.filter(scope => lacks(scopes, scope)) : []
    return {
      authenticated: account !== undefined,
      login: account?.login ?? null,
      avatarUrl: account?.avatarUrl ?? null,
      source: account?.source === 'cli' ? 'cli' : 'oauth',
      error: account?.error ?? null,
      scopes,
      missingScopes: missing,
      clientId: githubClientId(),
      clientIdConfigured: githubClientId() !== null,
      oauthConnected: hasToken ?? false,
      cliLogin: cli?.login ?? null,
      cliOrgs: [],
    }
  }
}

async function tryLogin(forge: Forge, origin: ForgeRef, checkId: string): Promise<ForgeAccountCheck> {
  const nobody = { login: null, name: null, avatarUrl: null }
  const failed = { checkId, missingScopes: [], grantedScopes: null, ...nobody }
  try {
    const { login, name, avatarUrl, scopes } = await forge.whoAmI()
    const missingScopes = scopes ? tokenHint(origin).scopes.filter(scope => lacks(scopes, scope)) : []
    const status = missingScopes.length ? 'missingScopes' : 'ok'
    return { checkId, status, missingScopes, grantedScopes: scopes, login, name, avatarUrl }
  } catch (error) {
    switch ((error as ForgeError).kind) {
      case 'unauthorized':
        return { ...failed, status: 'rejected' }
      case 'insufficientScopes':
      case 'forbidden':
        return { ...failed, status: 'missingScopes' }
      case 'offline':
        return { ...failed, status: 'unreachable', reason: toErrorMessage(error) }
      default:
        return { ...failed, status: 'failed', reason: toErrorMessage(error) }
    }
  }
}
