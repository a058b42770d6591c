import type { SessionConfigOption } from '@agentclientprotocol/sdk'
import { expect, test } from 'vitest'
import type { AgentWire } from './agent-connection.ts'
import { SessionOptions } from './session-options.ts'

test('a mode that an agent reports is set in the option that lists its modes', () => {
  const modes = ['modes#agent', 'modes#plan'].map(value => ({ value, name: value }))
  const mode: SessionConfigOption = {
    type: 'select',
    id: 'mode',
    name: 'Mode',
    category: 'mode',
    currentValue: 'modes#agent',
    options: modes,
  }
  const options = new SessionOptions({ id: 'copilot', name: 'Copilot' }, {} as AgentWire, () => {})
  options.begin({ sessionId: 's', configOptions: [mode] })
  options.setMode('modes#plan')
  expect(options.list).toMatchObject([{ id: 'mode', currentValue: 'modes#plan' }])
})
