#!/usr/bin/env node
// A small MCP server over stdio. Its argument selects how it fails: "hang", "flood" or "die".
import { createInterface } from 'node:readline'

const manner = process.argv[2]
const tools = ['find_book', 'lend_book', 'return_book'].map(name => ({
  name,
  inputSchema: { type: 'object' },
}))
const answers = {
  initialize: () => ({
    protocolVersion: '2025-06-18',
    capabilities: { tools: {} },
    serverInfo: { name: 'Test tools', version: '1.2' },
  }),
  // Two pages, as for a server with many tools.
  'tools/list': ({ cursor }) =>
    cursor ? { tools: tools.slice(2) } : { tools: tools.slice(0, 2), nextCursor: '2' },
  'tools/call': ({ name }) => ({ content: [{ type: 'text', text: `${name} says hello` }] }),
}

if (manner === 'die') {
  console.error(`No database at ${process.env.TOOLS_API_KEY}`)
  process.exit(4)
}
if (manner === 'flood') {
  const noise = `${JSON.stringify({ jsonrpc: '2.0', method: 'notifications/message', params: { data: 'x'.repeat(500) } })}\n`
  const pour = () => {
    while (process.stdout.write(noise));
    process.stdout.once('drain', pour)
  }
  pour()
}
createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params = {} } = JSON.parse(line)
  const result = answers[method]?.(params)
  if (id !== undefined && manner !== 'hang')
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`)
})
