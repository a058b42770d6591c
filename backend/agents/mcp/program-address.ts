/*
 * Bridges HTTP to a program that speaks over its input and output. Starting an offer launches the
 * program, connects to its streams and opens a local port. Each accepted post is passed on as a
 * request or notification, and the program's reply goes back as JSON. If the program fails to
 * start or ends, the connection is closed with the reason, while the port stays open until `close`
 * is called.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import type { McpServer, McpServerStdio } from '@agentclientprotocol/sdk'
import { toErrorMessage } from '@shared/errors.ts'
import { findProgram } from '@system/programs.ts'
import { AgentConnection, AgentRefusal, methodNotFound } from '../agent-connection.ts'
import { AgentProcess } from '../agent-process.ts'

const INTERNAL_ERROR = -32603
/**
 * `timingSafeEqual` throws if its inputs differ in length. Digests have 32 bytes each, whatever
 * the header contains, even if it is missing.
 */
const digest = (text = '') => createHash('sha256').update(text).digest()
/**
 * Tells if a request has the key that only Orvo's agents get. Requests with an Origin header are refused: only browsers send it,
 * and no web page may use these servers.
 */
export const isFromAgent = ({ headers: { authorization, origin } }: IncomingMessage, key: string): boolean =>
  !origin && timingSafeEqual(digest(authorization), digest(key))

/**
 * Runs an MCP server that is a program, and offers it at an address on localhost. For agents that don't start such programs
 * themselves.
 */
export async function offerAtAddress(
  { args, command, env, name }: McpServerStdio,
  cwd: string,
): Promise<{ server: McpServer; close: () => void }> {
  const variables = Object.fromEntries(env.map(variable => [variable.name, variable.value]))
  const program = new AgentProcess(
    { id: name, name, program: findProgram(command) ?? command, args, env: variables, startMs: 0 },
    cwd,
  )
  const connection = new AgentConnection(program.output, program.input, {
    // The program can send requests too. Only `ping` gets a result, since no agent is reachable
    // from here to answer others.
    request: method => (method === 'ping' ? Promise.resolve({}) : Promise.reject(methodNotFound(method))),
    notification() {},
    fault: what => connection.close(new Error(`The server ${what}.`)),
    clean: text => text,
  })
  program.onFailedStart(error => connection.close(error))
  program.onEnd(how => connection.whenRead(() => connection.close(new Error(`The server ended (${how}).`))))

  const key = `Bearer ${randomBytes(24).toString('hex')}`
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The key is checked before the body is read, so a stranger's message never gets to the
    // program.
    if (!isFromAgent(request, key)) return void response.writeHead(401).end()
    if (request.method !== 'POST') return void response.writeHead(405).end()
    const {
      id,
      method,
      params = {},
    } = (await json(request)) as { id?: unknown; method: string; params?: object }
    // A message without an id is a notification, which gets no reply, so 202 is sent at once. An
    // id of null still counts as a request.
    if (id === undefined) {
      connection.notify(method, params)
      return void response.writeHead(202).end()
    }
    const reply = await connection.request(method, params).then(
      result => ({ result }),
      (error: unknown) => {
        // Failures are sent with status 200 as JSON-RPC errors, so the client can read the
        // message. A refusal by the program keeps its code; others get -32603.
        const code = error instanceof AgentRefusal ? error.code : INTERNAL_ERROR
        return { error: { code, message: toErrorMessage(error) } }
      },
    )
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ jsonrpc: '2.0', id, ...reply }))
  }
  const door = createServer(
    (request, response) => void answer(request, response).catch(() => response.writeHead(400).end()),
  )
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  // `unref` keeps the server from holding the process open.
  await once(door.listen(0, '127.0.0.1').unref(), 'listening')
  const { port } = door.address() as AddressInfo
  return {
    server: {
      type: 'http',
      name,
      url: `http://127.0.0.1:${port}/mcp`,
      headers: [{ name: 'Authorization', value: key }],
    },
    close() {
      door.close()
      // `door.close` only stops new connections; requests that still wait for the program would
      // stay open without this.
      door.closeAllConnections()
      connection.close(new Error('The agent has ended.'))
      void program.end()
    },
  }
}
