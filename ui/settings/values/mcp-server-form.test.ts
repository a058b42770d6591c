/*
 * Tests the form for MCP servers: which input is refused and with what message, and what survives
 * the way from a stored server to the form and back.
 */
import type { McpServer } from '@shared/settings/agent-settings.ts'
import { expect, test } from 'vitest'
import {
  fromMcpServerForm,
  type McpServerForm,
  toMcpServerForm,
  validateMcpServerForm,
} from './mcp-server-form.ts'

/**
 * The argument with outer spaces checks that arguments aren't trimmed, and `note` stands for a
 * field that the form doesn't know.
 */
const server = {
  id: 'docs',
  name: 'Docs',
  projectId: 'shop',
  note: 'kept',
  transport: { kind: 'stdio', command: 'docs', args: ['--root', ' a b '], env: { KEY: 'x' } },
} as McpServer

test.each<[string, Partial<McpServerForm>]>([
  ['Name is required', { name: ' ' }],
  ['orvo is reserved', { id: 'orvo' }],
  ['orvo is reserved', { id: 'My_Docs' }],
  ['already exists', { id: 'docs' }],
  ['Command is required', { command: ' ' }],
  ['Put the arguments', { command: 'npx -y docs' }],
  ['names cannot be empty', { env: { ' ': 'x' } }],
  ['HTTP or HTTPS', { kind: 'http', url: 'file:///etc/passwd' }],
  ['Headers must be', { kind: 'http', url: 'https://a.test', headers: '["a"]' }],
  ['Headers must be', { kind: 'http', url: 'https://a.test', headers: '{"a": 1}' }],
])('a server is refused: %s', (message, changes) => {
  // The base form is valid, so each case fails only because of its own changes.
  const form = { ...toMcpServerForm(), name: 'New', id: 'new', command: 'x', ...changes }
  expect(validateMcpServerForm(form, [server])).toContain(message)
})

test("an edited server keeps fields that the dialog doesn't show, except those of another transport", () => {
  const form = toMcpServerForm(server)
  // Passing the server's own id as the edited one keeps it from clashing with itself.
  expect(validateMcpServerForm(form, [server], 'docs')).toBeNull()
  // Blank lines after the arguments are dropped, so the result equals the original server.
  expect(fromMcpServerForm({ ...form, args: `${form.args}\n\n` }, server)).toEqual(server)
  // Changing the kind drops the command, arguments and environment, and the scope `all` drops the
  // project.
  const moved = fromMcpServerForm({ ...form, kind: 'http', url: ' https://a.test ', scope: 'all' }, server)
  expect(moved).toEqual({
    id: 'docs',
    name: 'Docs',
    note: 'kept',
    transport: { kind: 'http', url: 'https://a.test', headers: {} },
  })
})
