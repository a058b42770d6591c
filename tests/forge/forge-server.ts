import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { isGitRequest, serveGit } from './git-server.ts'

export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly more: Record<string, unknown> = {},
  ) {
    super(message)
  }
}
export const now = () => new Date().toISOString().replace(/\.\d+Z$/, 'Z')

export interface Person {
  login: string
  scopes: string[]
}
export interface Call {
  request: IncomingMessage
  response: ServerResponse
  method: string
  url: URL
  text: string
  token: string | undefined
  viewer: string | undefined
}

/** Handles a request in place of the forge; returns true if it did. */
type Interfere = (request: IncomingMessage, response: ServerResponse) => boolean | Promise<boolean>

/** Common parts of all simulated forges: one server for API, pages and git. */
export abstract class ForgeServer {
  /** Differences from a real forge's API. Every test must end without any. */
  readonly faults: string[] = []
  readonly log: string[] = []
  readonly tokens = new Map<string, Person>()
  base = ''
  latencyMs = 0
  /** Simulates an error of the forge or network while set. */
  interfere: Interfere | undefined
  private server: Server | undefined
  private lastId: number

  constructor(
    /** Folder of the bare repositories, whose paths end with ".git". */
    readonly root: string,
    firstId: number,
  ) {
    this.lastId = firstId
  }

  newId(): number {
    return ++this.lastId
  }
  /** The host, with the path below which the forge is installed. */
  get host(): string {
    return this.base.replace('http://', '')
  }

  /** Starts the server. `path` is the one below which the forge is installed, as in "/gitlab". */
  async listen(port = 0, path = ''): Promise<this> {
    this.server = createServer((request, response) => {
      if (!request.url!.startsWith(`${path}/`)) {
        if (readToken(request)) this.faults.push(`Another program got the token at ${request.url}`)
        return void response.writeHead(404).end()
      }
      request.url = request.url!.slice(path.length)
      this.serve(request, response).catch((error: unknown) => {
        this.faults.push(`Stand-in: ${(error as Error).stack}`)
        if (!response.headersSent) response.writeHead(500)
        response.end()
      })
    })
    await new Promise<void>(done => this.server!.listen(port, '127.0.0.1', done))
    this.base = `http://127.0.0.1:${(this.server.address() as AddressInfo).port}${path}`
    return this
  }
  close(): void {
    this.server?.closeAllConnections()
    this.server?.close()
  }

  private async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url!, 'http://stand-in')
    const token = readToken(request)
    const viewer = token === undefined ? undefined : this.tokens.get(token)?.login
    if (isGitRequest(url.pathname)) {
      const writes = url.pathname.endsWith('receive-pack') || url.search.includes('receive-pack')
      await this.beforeGit()
      // A request during the push would still get the old state.
      if (writes) response.once('finish', () => this.afterPush())
      if (!viewer && (writes || this.isPrivate(url.pathname)))
        return void response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="forge"' }).end()
      await this.dawdle()
      const refusal = writes && viewer ? this.refusePush(repositoryOf(url.pathname), viewer) : null
      // Git shows a refusal to the person only if it is plain text.
      if (refusal) return void response.writeHead(403, { 'Content-Type': 'text/plain' }).end(refusal)
      return serveGit(this.root, request, response, viewer)
    }
    if (await this.interfere?.(request, response)) return
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    await this.dawdle()
    const text = Buffer.concat(chunks).toString()
    await this.answer({ request, response, method: request.method!, url, text, token, viewer })
  }

  private async dawdle(): Promise<void> {
    if (this.latencyMs) await new Promise(done => setTimeout(done, this.latencyMs))
  }
  protected beforeGit(): Promise<void> | void {}
  protected afterPush(): void {}
  protected isPrivate(_path: string): boolean {
    return false
  }
  /** Returns the forge's refusal if the viewer has no right to push to a repository, or null. */
  protected refusePush(_fullName: string, _viewer: string): string | null {
    return null
  }
  protected abstract answer(call: Call): Promise<void>
}

/** Returns the repository's name from the path of a git request. */
const repositoryOf = (path: string) =>
  decodeURIComponent(path).replace(/^\/|(\.git)?\/(info\/refs|git-[a-z-]+)$/g, '')

function readToken({ headers }: IncomingMessage): string | undefined {
  const given = headers.authorization ?? ''
  const basic = /^Basic (.+)$/i.exec(given)?.[1]
  if (basic)
    return Buffer.from(basic, 'base64')
      .toString()
      .replace(/^[^:]*:/, '')
  return /^(?:token|bearer) (.+)$/i.exec(given)?.[1]
}
