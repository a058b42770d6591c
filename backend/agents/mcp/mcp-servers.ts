import { createHash } from 'node:crypto'
import type { McpServer as AgentMcpServer } from '@agentclientprotocol/sdk'
import type { AgentToolPolicy } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import type { McpStatuses, McpStatusRecord } from '@shared/contract/agent-tools.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { McpServer } from '@shared/settings/agent-settings.ts'
import { Secrets } from '../../storage/secrets.ts'
import type { Backend, Handlers } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import { askServer } from './ask-server.ts'
import { SignInNeeded } from './http-exchange.ts'
import { SignedAddresses } from './signed-address.ts'
import { McpSignIns } from './sign-in.ts'

const STATUS_KIND = 'mcp-status'
/** How many servers are checked at the same time. A check may start a program, which needs time and memory. */
const MAX_AT_ONCE = 4
/** How long starting an agent waits for a server that was never checked. */
const WAIT_MS = 5000
/** How long starting an agent waits for a server that has failed its last check. */
const DOUBT_MS = 1500
/** If a server has worked within this time, agents get it at once, and it is checked again in the background. */
const TRUSTED_MS = 60 * 60_000
const FRESH_MS = 5 * 60_000
/** Shortest time until a server that has failed is checked again. */
const RETRY_MS = 60_000

interface StoredStatus extends McpStatusRecord {
  /** Hash of the server's settings at the time of the check. If the settings have changed since, the result isn't valid. */
  fingerprint: string
  /** The `WWW-Authenticate` header of the server's last refusal. */
  challenge?: string | null
}
const fingerprintOf = (server: McpServer) =>
  createHash('sha256').update(JSON.stringify(server)).digest('hex').slice(0, 24)
const toPairs = (map: Record<string, string>) => Object.entries(map).map(([name, value]) => ({ name, value }))

/** The MCP servers that the person has set up: whether they work, and how agents connect to them. */
export class McpServers {
  readonly signIns: McpSignIns
  private readonly running = new Map<string, Promise<McpStatusRecord>>()
  private readonly addresses = new SignedAddresses()
  private readonly waiting: (() => void)[] = []
  private atWork = 0

  constructor(
    private readonly backend: Backend,
    openBrowser: (url: string) => Promise<unknown>,
  ) {
    this.signIns = new McpSignIns(new Secrets(backend.folder, 'mcp-tokens.json'), openBrowser)
    // Forgets what is stored about servers that were removed. A server that is added later with the same id may be another
    // one, and must not get the removed server's token.
    backend.onEvent('settings:changed', () => {
      const servers = this.list()
      for (const { id } of this.stored()) if (!servers.some(server => server.id === id)) this.forget(id)
    })
  }
  private get documents() {
    return this.backend.database.documents
  }
  private list(): McpServer[] {
    return readSettings(this.documents).mcpServers ?? []
  }
  private stored(): { id: string; status: StoredStatus }[] {
    return this.documents.list<{ id: string; status: StoredStatus }>(STATUS_KIND)
  }
  private forget(id: string): void {
    this.documents.delete(STATUS_KIND, id)
    this.signIns.forget(id)
  }
  /** Returns the result of a server's last check, unless the server's settings have changed since. */
  private find(server: McpServer): StoredStatus | undefined {
    const known = this.documents.get<{ status: StoredStatus }>(STATUS_KIND, server.id)?.status
    return known?.fingerprint === fingerprintOf(server) ? known : undefined
  }
  private isSignedIn({ id, transport }: McpServer): boolean {
    return transport.kind === 'http' && this.signIns.isSignedIn(id, transport.url)
  }

  /**
   * Checks a server. Calls at the same time wait for the same check. With `isAnew`, a new one is made, because the person has
   * just signed in or out.
   */
  private check(server: McpServer, { isAnew = false } = {}): Promise<McpStatusRecord> {
    const key = `${server.id} ${fingerprintOf(server)}`
    const known = this.running.get(key)
    if (known && !isAnew) return known
    const isLatest = () => this.running.get(key) === checking
    const checking = this.ask(server, isLatest).finally(() => {
      if (isLatest()) this.running.delete(key)
    })
    this.running.set(key, checking)
    return checking
  }
  private async ask(server: McpServer, isLatest: () => boolean): Promise<McpStatusRecord> {
    if (this.atWork >= MAX_AT_ONCE) await new Promise<void>(go => this.waiting.push(go))
    this.atWork++
    const { id, projectId, transport } = server
    const project = listProjects(this.documents).find(known => known.id === projectId)
    const record = { checkedAtMs: 0, authenticated: false, fingerprint: fingerprintOf(server) }
    let status: StoredStatus
    try {
      const token = transport.kind === 'http' ? await this.signIns.getToken(id, transport.url) : null
      const info = await askServer(server, { cwd: project?.path, token })
      status = { ...record, status: { kind: 'connected', ...info } }
    } catch (error) {
      status =
        error instanceof SignInNeeded
          ? { ...record, status: { kind: 'needsAuth' }, challenge: error.challenge }
          : { ...record, status: { kind: 'error', message: toErrorMessage(error) } }
    } finally {
      this.atWork--
      this.waiting.shift()?.()
    }
    const last = this.find(server)?.checkedAtMs ?? 0
    Object.assign(status, {
      checkedAtMs: Math.max(Date.now(), last),
      authenticated: this.isSignedIn(server),
    })
    // Ignores the result if the server was removed or changed during the check, or is being checked again.
    if (isLatest() && this.list().some(now => fingerprintOf(now) === record.fingerprint)) {
      this.documents.put(STATUS_KIND, id, { id, status })
      this.backend.emit('mcp-status:changed', { [id]: toRecord(status) })
    }
    return toRecord(status)
  }

  /**
   * Returns the servers that an agent gets, by its project and its rules. Only working ones, because a server that hangs or fails
   * could block the agent's start.
   */
  async listFor(projectId: string | undefined, rules?: AgentToolPolicy['mcp']): Promise<AgentMcpServer[]> {
    const wanted = this.list().filter(
      server =>
        (!server.projectId || server.projectId === projectId) &&
        (!rules || permissionLevel(rules, server.id) !== 'off'),
    )
    const working = await Promise.all(
      wanted.map(async server => ((await this.works(server)) ? server : null)),
    )
    return await Promise.all(working.flatMap(server => (server ? this.describe(server) : [])))
  }
  private async works(server: McpServer): Promise<boolean> {
    const known = this.find(server)
    const age = Date.now() - (known?.checkedAtMs ?? 0)
    const isWorking = known?.status.kind === 'connected'
    if (known && age < (isWorking ? FRESH_MS : RETRY_MS)) return isWorking
    const checking = this.check(server)
    if (isWorking && age < TRUSTED_MS) return true
    // Waits for a slow start if the server worked last time: the agent gets its list of servers only once, and would lack these
    // tools until it ends.
    if (isWorking) return (await checking).status.kind === 'connected'
    const late = new Promise<null>(done => setTimeout(done, known ? DOUBT_MS : WAIT_MS, null).unref())
    return (await Promise.race([checking, late]))?.status.kind === 'connected'
  }
  /**
   * Describes a server for agents. Its id is used as its name, because the rules know it by that, and every agent can write it.
   */
  private async describe(server: McpServer): Promise<AgentMcpServer> {
    const { id, transport } = server
    if (transport.kind === 'stdio')
      return { name: id, command: transport.command, args: transport.args, env: toPairs(transport.env) }
    const { headers, url } = transport
    if (!this.isSignedIn(server)) return { type: 'http', name: id, url, headers: toPairs(headers) }
    return await this.addresses.offer(id, {
      url,
      headers,
      getToken: () => this.signIns.getToken(id, url),
      onRefused: () => void this.check(server),
    })
  }

  private findSignIn(id: string): { server: McpServer; url: string } {
    const server = this.list().find(known => known.id === id)
    if (server?.transport.kind !== 'http') throw new Error('This server has no sign-in.')
    return { server, url: server.transport.url }
  }
  readonly handlers: Handlers = {
    get_mcp_statuses: () =>
      Object.fromEntries(
        this.list().flatMap((server): [string, McpStatusRecord][] => {
          const known = this.find(server)
          return known ? [[server.id, { ...toRecord(known), authenticated: this.isSignedIn(server) }]] : []
        }),
      ),
    probe_mcp_servers: async ({ ids }): Promise<McpStatuses> => {
      const servers = this.list()
      const found = ids.map(async (id): Promise<[string, McpStatusRecord]> => {
        const server = servers.find(known => known.id === id)
        if (server) return [id, await this.check(server)]
        const status = { kind: 'error', message: 'This server is not set up.' } as const
        return [id, { status, checkedAtMs: Date.now(), authenticated: false }]
      })
      return Object.fromEntries(await Promise.all(found))
    },
    start_mcp_oauth: async ({ serverId }) => {
      const { server, url } = this.findSignIn(serverId)
      await this.signIns.start(serverId, url, this.find(server)?.challenge ?? null)
      await this.check(server, { isAnew: true })
      return null
    },
    cancel_mcp_oauth: ({ serverId }) => {
      this.signIns.cancel(serverId)
      return null
    },
    sign_out_mcp_server: async ({ serverId }) => {
      this.signIns.forget(serverId)
      await this.check(this.findSignIn(serverId).server, { isAnew: true })
      return null
    },
  }
}

const toRecord = ({ authenticated, checkedAtMs, status }: StoredStatus): McpStatusRecord => ({
  status,
  checkedAtMs,
  authenticated,
})
