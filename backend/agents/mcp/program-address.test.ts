/*
 * Starts a real program behind an HTTP address and talks to it with the same client that is used
 * for other HTTP servers. Each test takes the URL and the key header from the offered server, and
 * closes the offer when it finishes, even if an expectation fails.
 */
import { resolve } from 'node:path'
import type { McpServerHttp } from '@agentclientprotocol/sdk'
import { expect, onTestFinished, test } from 'vitest'
import { askServer } from './ask-server.ts'
import { SignInNeeded } from './http-exchange.ts'
import { offerAtAddress } from './program-address.ts'

const program = { name: 'shelf', command: process.execPath, env: [] }
/**
 * Resolved against the working directory, so the tests have to run from the folder that contains
 * `tests`.
 */
const script = resolve('tests/support/mcp-server.mjs')

test('an MCP server that runs as a program can be reached over HTTP, with its key only', async () => {
  const { close, server } = await offerAtAddress({ ...program, args: [script] }, process.cwd())
  onTestFinished(close)
  const {
    headers: [header],
    url,
  } = server as McpServerHttp
  const ask = (headers: Record<string, string>) =>
    askServer({ id: 'shelf', name: 'shelf', transport: { kind: 'http', url, headers } })
  expect(await ask({ [header!.name]: header!.value })).toMatchObject({
    toolCount: 3,
    serverName: 'Test tools',
  })
  await expect(ask({})).rejects.toThrow(SignInNeeded)
  await expect(ask({ [header!.name]: header!.value, Origin: 'http://127.0.0.1' })).rejects.toThrow(
    SignInNeeded,
  )
})

test('a program that ends is reported as an error', async () => {
  // The offer succeeds even though the program ends, because it waits only for the port and not
  // for the program.
  const { close, server } = await offerAtAddress({ ...program, args: [script, 'die'] }, process.cwd())
  onTestFinished(close)
  const {
    headers: [header],
    url,
  } = server as McpServerHttp
  const transport = { kind: 'http' as const, url, headers: { [header!.name]: header!.value } }
  await expect(askServer({ id: 'shelf', name: 'shelf', transport })).rejects.toThrow('ended (exit code 4)')
})
