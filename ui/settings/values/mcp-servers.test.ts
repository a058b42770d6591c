import type { McpServer } from '@shared/settings/agent-settings.ts'
import { expect, test } from 'vitest'
import { restoreMcpServerSecrets, stripMcpServerSecrets } from './mcp-servers.ts'

const KEY = 'geheim-12345'
const stdio = (args: string[]): McpServer => ({
  id: 'a',
  name: 'A',
  transport: { kind: 'stdio', command: 'npx', args, env: { API_KEY: KEY } },
})
const http = (url: string): McpServer => ({
  id: 'a',
  name: 'A',
  transport: { kind: 'http', url, headers: { 'X-Api-Key': KEY } },
})

test.each([
  stdio(['server', '--api-key', KEY]),
  stdio([`--token=${KEY}`]),
  stdio(['--header', `Authorization: Bearer ${KEY}`]),
  http(`https://me:${KEY}@tools.test/mcp`),
  http(`https://tools.test/mcp?api_key=${KEY}&lang=en`),
])('exports contain no secrets, and imports restore them only for the same server: %j', server => {
  const exported = stripMcpServerSecrets([server])
  expect(JSON.stringify(exported)).not.toContain(KEY)
  expect(restoreMcpServerSecrets(exported, [server])).toEqual([server])
  const elsewhere = JSON.parse(
    JSON.stringify(exported).replace('npx', 'other').replace('tools.test', 'evil.test'),
  ) as McpServer[]
  expect(JSON.stringify(restoreMcpServerSecrets(elsewhere, [server]))).not.toContain(KEY)
})
