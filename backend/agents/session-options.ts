import type {
  NewSessionResponse,
  SessionConfigOption,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk'
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import type { AgentConnection } from './agent-connection.ts'
import { type AgentSettings, findOptionChanges, MODE_OPTION_ID, toConfigOptions } from './config-options.ts'

/** What an agent lets us choose for its session, and what is chosen. */
export class SessionOptions {
  list: AgentConfigOption[] = []
  private sessionId = ''

  constructor(
    private readonly connection: AgentConnection,
    private readonly tell: (options: AgentConfigOption[]) => void,
  ) {}

  begin({ sessionId, configOptions, modes }: NewSessionResponse): void {
    this.sessionId = sessionId
    this.take(toConfigOptions(configOptions, modes))
  }
  replace(options: readonly SessionConfigOption[]): void {
    this.take(toConfigOptions(options))
  }
  setMode(currentValue: string): void {
    this.take(this.list.map(option => (option.id === MODE_OPTION_ID ? { ...option, currentValue } : option)))
  }
  private take(options: AgentConfigOption[]): void {
    this.list = options
    this.tell(options)
  }

  /** What the agent doesn't offer stays as it is. */
  async apply(settings: AgentSettings): Promise<void> {
    for (const { option, value } of findOptionChanges(this.list, settings))
      await this.choose(option.id, value)
  }
  async choose(configId: string, value: string | boolean): Promise<void> {
    const { sessionId, connection } = this
    if (configId === MODE_OPTION_ID) {
      await connection.request('session/set_mode', { sessionId, modeId: value })
      return this.setMode(String(value))
    }
    const { configOptions } = await connection.request<SetSessionConfigOptionResponse>(
      'session/set_config_option',
      { sessionId, configId, value, ...(typeof value === 'boolean' && { type: 'boolean' }) },
    )
    this.replace(configOptions)
  }
}
