import type {
  Automation,
  AutomationDebugRun,
  AutomationDebugRunSummary,
  AutomationGraph,
} from '../automations/records.ts'
import type { PreparedStructuredRequest } from './ai.ts'
import type { Command } from './define.ts'
import type { AppDataChange } from './workspace.ts'

type ChangesAutomation<More> = Command<{ automationId: string } & More, AppDataChange>
/** Something that only the page can do for a run. */
export interface AutomationActionRequest {
  actionId: string
  kind: 'openShellPane' | 'runCommandPalette'
  payload: Record<string, unknown>
}
export interface SystemVariableSchema {
  name: string
  type: string
  description: string
  children: SystemVariableSchema[]
}

/** A request to an agent that changes a graph. */
export interface GraphModificationRequest {
  graph: AutomationGraph
  currentName: string
  cwd: string
  /** What the person wants. */
  prompt: string
  allowRename: boolean
  /** What is wrong with the graph now. */
  diagnostics: readonly { severity: string; message: string; nodeId: string | null }[]
}

/** Commands and events of this area. */
export interface AutomationsCommands {
  /** Null when no agent can be asked. */
  prepare_automation_graph_modification: Command<
    { request: GraphModificationRequest },
    PreparedStructuredRequest | null
  >
  normalize_automation_graph_modification_reply: Command<
    { raw: unknown; allowRename: boolean; currentName: string },
    { graph: AutomationGraph; name: string | null } | null
  >
  add_automation: Command<{ automation: Automation }, AppDataChange>
  /** With `base`, the graph that was edited, it keeps what somebody else has changed since. */
  update_automation_graph: ChangesAutomation<{ graph: AutomationGraph; base?: AutomationGraph }>
  rename_automation: ChangesAutomation<{ name: string }>
  set_automation_enabled: ChangesAutomation<{ enabled: boolean }>
  delete_automation: ChangesAutomation<unknown>
  /** Answered when the run has begun. */
  fire_automation_trigger: Command<
    { automationId: string; triggerNodeId: string; focus: boolean | null },
    null
  >
  /** The person lets automations go on that have started each other. */
  continue_automation_chain: Command<{ chainId: string }, null>
  list_running_automation_executions: Command<null, { executionId: string; automationId: string }[]>
  cancel_automation_execution: Command<{ executionId: string }, null>
  list_automation_debug_runs: Command<{ automationId: string; limit: number }, AutomationDebugRunSummary[]>
  get_automation_debug_run: Command<{ executionId: string }, AutomationDebugRun | null>
  kill_automation_debug_step_process: Command<{ executionId: string; stepId: string }, null>
  /** The page answers requests of runs from now on. */
  notify_automation_frontend_ready: Command<null, null>
  complete_automation_action: Command<{ actionId: string; result?: unknown; error?: string }, null>
  preview_automation_cron_expression: Command<
    { cron: string; count: number },
    { validationError?: string; description?: string; nextRuns: string[] }
  >
  automation_system_variable_schema: Command<null, SystemVariableSchema[]>
  automation_validate_expression: Command<{ source: string }, { ok: boolean; error?: string }>
}

export interface AutomationsEvents {
  'automation:execution:started': { executionId: string; automationId: string }
  'automation:execution:finished': { executionId: string }
  'automation:debug:run-updated': { run: AutomationDebugRun }
  'automation:action:request': AutomationActionRequest
  'automation:notification': {
    title: string
    body: string
    urgency: 'low' | 'normal' | 'high'
    /** The automation that it is about. */
    automationId?: string
    /** It asks whether these automations shall go on. */
    chainId?: string
  }
}
