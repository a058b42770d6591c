/*
 * Saves MCP server lists through the settings draft and checks that they were really stored. `run`
 * guards tasks with a shared busy and error state, and `saveServers` writes the draft, flushes it
 * and compares the stored settings with the wanted list.
 */
import type { McpServer } from '@shared/settings/agent-settings.ts'
import { onScopeDispose, type Ref } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'
import { settingValuesEqual } from '@/settings/schema-engine.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { normalizeMcpServers } from '@/settings/values/mcp-servers.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface McpServerSaves {
  busy: Readonly<Ref<boolean>>
  error: Ref<string>
  run: (task: () => Promise<unknown>) => Promise<boolean>
  /** Saves the list of servers. Throws an error if it wasn't stored. */
  saveServers: (servers: McpServer[]) => Promise<void>
}

export function useMcpServerSaves(): McpServerSaves {
  const { flushSettingsAutosave, state } = useVelmora()
  const { attempt, error, pending: busy } = useAttempt()
  let isGone = false
  onScopeDispose(() => (isGone = true))
  return {
    busy,
    error,
    // Gives `false` without starting the task while another one is running or after the scope is
    // disposed.
    run: async task => !busy.value && !isGone && attempt(task),
    async saveServers(servers) {
      const before = state.settingsDraft.mcpServers
      state.settingsDraft.mcpServers = servers
      await flushSettingsAutosave({ source: 'user' })
      // Compares normalized lists, because the stored one may differ in form from `servers`.
      const wanted = normalizeMcpServers(servers)
      if (settingValuesEqual(state.settings.mcpServers, wanted)) return
      // Puts the old list back only if the draft still holds this one, so that a newer edit made
      // during the flush is not lost.
      if (settingValuesEqual(normalizeMcpServers(state.settingsDraft.mcpServers), wanted))
        state.settingsDraft.mcpServers = before
      const [blocking] = validateSettings(state.settingsDraft)
      throw new Error(blocking?.message || state.error || 'Could not save MCP servers')
    },
  }
}
