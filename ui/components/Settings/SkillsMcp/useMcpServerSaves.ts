import type { McpServer } from '@shared/settings/agent-settings.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { onScopeDispose, type Ref, ref } from 'vue'
import { settingValuesEqual } from '@/settings/schema-engine.ts'
import { validateSettings } from '@/settings/validate-settings.ts'
import { normalizeMcpServers } from '@/settings/values/mcp-servers.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface McpServerSaves {
  busy: Readonly<Ref<boolean>>
  error: Ref<string | null>
  /** Answers whether it was done; why not is told on the page. */
  run: (task: () => Promise<unknown>) => Promise<boolean>
  /** Fails unless the list is really stored. */
  saveServers: (servers: McpServer[]) => Promise<void>
}

export function useMcpServerSaves(): McpServerSaves {
  const { flushSettingsAutosave, state } = useVelmora()
  const busy = ref(false)
  const error = ref<string | null>(null)
  let isGone = false
  onScopeDispose(() => (isGone = true))
  return {
    busy,
    error,
    async run(task) {
      if (busy.value || isGone) return false
      busy.value = true
      error.value = null
      try {
        await task()
        return true
      } catch (failure) {
        if (!isGone) error.value = toErrorMessage(failure)
        return false
      } finally {
        busy.value = false
      }
    },
    async saveServers(servers) {
      const before = state.settingsDraft.mcpServers
      state.settingsDraft.mcpServers = servers
      await flushSettingsAutosave({ source: 'user' })
      const wanted = normalizeMcpServers(servers)
      if (settingValuesEqual(state.settings.mcpServers, wanted)) return
      if (settingValuesEqual(normalizeMcpServers(state.settingsDraft.mcpServers), wanted))
        state.settingsDraft.mcpServers = before
      const [blocking] = validateSettings(state.settingsDraft)
      throw new Error(blocking?.message || state.error || 'Could not save MCP servers')
    },
  }
}
