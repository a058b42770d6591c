/*
 * Checks an MCP server by greeting it as a client and counting its tools. askServer picks the way
 * by the kind of transport: askProgram starts a process and talks through its input and output,
 * askAddress sends requests to a URL. Both hand their way of asking to getAcquainted, which holds
 * the same conversation for either. One time limit covers that conversation, and the messages of
 * its errors pass through the secret filter, except for SignInNeeded.
 */
import { homedir } from 'node:os'
import { toErrorMessage } from '@shared/errors.ts'
import type { McpServer, McpTransport } from '@shared/settings/agent-settings.ts'
import { APP_VERSION } from '@shared/version.ts'
import { findProgram } from '@system/programs.ts'
import { AgentConnection, methodNotFound } from '../agent-connection.ts'
import { requireTrustedFiles } from '../../git/trust.ts'
import { AgentProcess } from '../agent-process.ts'
import { namedArguments, SecretFilter } from '../../hide-secrets.ts'
import { HttpExchange, SignInNeeded } from './http-exchange.ts'

export interface ServerInfo {
  toolCount: number
  serverName: string
  version: string
}
type Ask = <Result>(method: string, params: object) => Promise<Result>

/**
 * Limits the whole conversation, is handed to the process as its time to start, and gives the
 * seconds named in the error messages.
 */
export const LIMIT_MS = 30_000
/** How many pages of tools are read, because a server may return them without end. */
const MAX_PAGES = 50
const MAX_WORDS = 300

const HELLO = {
  protocolVersion: '2025-06-18',
  capabilities: {},
  clientInfo: { name: 'orvo', title: 'Orvo', version: APP_VERSION },
}
/**
 * Text from the server is cut to 300 characters, and anything that isn't text becomes empty.
 */
const wordOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, MAX_WORDS) : '')
async function getAcquainted(ask: Ask, greet: () => unknown): Promise<ServerInfo> {
  const { capabilities, serverInfo } = await ask<{
    serverInfo?: { name?: unknown; version?: unknown }
    capabilities?: { tools?: unknown }
  }>('initialize', HELLO)
  // MCP wants this notice after the answer to initialize and before the requests that follow.
  await greet()
  let toolCount = 0
  let cursor: unknown
  // A server that names no tools among its capabilities isn't asked for them and counts 0. A page
  // without a cursor for the next one is the last.
  for (let page = 0; capabilities?.tools && page < MAX_PAGES; page++) {
    const list = await ask<{ tools?: unknown; nextCursor?: unknown }>('tools/list', cursor ? { cursor } : {})
    toolCount += Array.isArray(list.tools) ? list.tools.length : 0
    cursor = list.nextCursor
    if (!cursor) break
  }
  return { toolCount, serverName: wordOf(serverInfo?.name), version: wordOf(serverInfo?.version) }
}

async function askProgram(
  { id, name, transport }: McpServer & { transport: McpTransport & { kind: 'stdio' } },
  cwd: string,
  signal: AbortSignal,
  clean: (text: string) => string,
): Promise<ServerInfo> {
  const { args, command, env } = transport
  const program = findProgram(command) ?? command
  const server = new AgentProcess({ id, name, program, args, env, startMs: LIMIT_MS }, cwd)
  const end = (reason: string) => {
    // Takes at most the last three lines of the error output, cut to their final 300 characters.
    const words = server.lastErrors.trim().split('\n').slice(-3).join('\n').slice(-MAX_WORDS)
    connection.close(new Error(words ? `${reason}\n${words}` : reason))
  }
  const connection = new AgentConnection(server.output, server.input, {
    // The server may ask, too: a ping gets its empty answer, anything else a refusal.
    request: method => (method === 'ping' ? Promise.resolve({}) : Promise.reject(methodNotFound(method))),
    notification() {},
    fault: what => end(`The server ${what}.`),
    clean,
  })
  server.onFailedStart(({ message }) =>
    end(message.includes('ENOENT') ? `The program "${command}" was not found.` : message),
  )
  server.onEnd(how => connection.whenRead(() => end(`The server ended by itself (${how}).`)))
  const late = () => end(`The server did not answer within ${LIMIT_MS / 1000} seconds.`)
  signal.addEventListener('abort', late)
  try {
    return await getAcquainted(
      (method, params) => connection.request(method, params),
      () => connection.notify('notifications/initialized', {}),
    )
  } finally {
    // Without this, the time limit could still call end after the check is over.
    signal.removeEventListener('abort', late)
    connection.close(new Error('The check is over.'))
    void server.end()
  }
}
async function askAddress(
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<ServerInfo> {
  const exchange = new HttpExchange(url, headers, signal)
  try {
    return await getAcquainted(
      (method, params) => exchange.request(method, params),
      () => exchange.notify('notifications/initialized'),
    )
  } catch (error) {
    // Comes first, so that a request stopped by the time limit is reported as late, whatever error
    // the stop caused.
    if (signal.aborted) throw new Error(`The server did not answer within ${LIMIT_MS / 1000} seconds.`)
    const { cause } = error as { cause?: unknown }
    // An error with a cause is told by that cause, and one without goes on as it is.
    throw cause ? new Error(`The server can't be reached: ${toErrorMessage(cause)}`) : error
  } finally {
    exchange.close()
  }
}

const withToken = (
  headers: Record<string, string>,
  token: string | null | undefined,
): Record<string, string> => (token ? { ...headers, Authorization: `Bearer ${token}` } : headers)

/** Asks an MCP server for its name and its tools. Errors don't contain the server's keys. */
export async function askServer(
  server: McpServer,
  { cwd = homedir(), token }: { cwd?: string; token?: string | null } = {},
): Promise<ServerInfo> {
  const { transport } = server
  const isProgram = transport.kind === 'stdio'
  // Must come before askProgram, which starts a process in this folder.
  if (isProgram) await requireTrustedFiles(cwd)
  const secrets = new SecretFilter([
    ...Object.entries(isProgram ? transport.env : transport.headers),
    ...(isProgram ? namedArguments(transport.args) : [['url', transport.url] as const]),
    ['token', token ?? ''],
  ])
  const signal = AbortSignal.timeout(LIMIT_MS)
  try {
    if (isProgram) return await askProgram({ ...server, transport }, cwd, signal, text => secrets.clean(text))
    return await askAddress(transport.url, withToken(transport.headers, token), signal)
  } catch (error) {
    // Passed on unchanged, so that the caller can still recognise its type.
    if (error instanceof SignInNeeded) throw error
    throw new Error(secrets.clean(toErrorMessage(error)), { cause: error })
  }
}
