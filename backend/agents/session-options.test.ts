import type { SessionConfigOption } from '@agentclientprotocol/sdk'
import { expect, test } from 'vitest'
import type { AgentWire } from './agent-connection.ts'
import { SessionOptions } from './session-options.ts'

test('the mode that an agent tells is that of the option in which it lists its modes', () => {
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
