import type { AgentTool } from '../ai/tools/tool-server.ts'
import type { Backend, Invoke, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { createAutomationAgentTools } from './automation-agent-tools.ts'
import { createAutomationStorage } from './automation-storage.ts'
import { normalizeGraphModification, prepareGraphModification } from './graph-modification.ts'

export function createAssistantService(
  backend: Backend,
  invoke: Invoke,
  offerTools: (tools: readonly AgentTool[]) => void,
): Service {
  const storage = createAutomationStorage(backend)
  offerTools(createAutomationAgentTools(backend, invoke, storage))
  return {
    handlers: {
      describe_automation_storage_write: ({ input }) => storage.describeWrite(input),
      run_automation_storage_write: ({ input, precondition }) => storage.runWrite(input, precondition),
      prepare_automation_graph_modification: ({ request }) =>
        prepareGraphModification(readSettings(backend.database.documents), request),
      normalize_automation_graph_modification_reply: ({ raw, allowRename, currentName }) =>
        normalizeGraphModification(raw, allowRename, currentName),
    },
  }
}
