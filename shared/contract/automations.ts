import type {
  Automation,
  AutomationDebugRun,
  AutomationNotification,
  AutomationDebugRunSummary,
  AutomationGraph,
} from '../automations/records.ts'
import type { PreparedStructuredRequest } from './ai.ts'
import type { Command } from './define.ts'
import type { AppDataChange } from './workspace.ts'

type ChangesAutomation<More> = Command<{ automationId: string } & More, AppDataChange>
/** A step of a run that only the page can do. */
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

export interface GraphModificationRequest {
  graph: AutomationGraph
  currentName: string
  cwd: string
  /** The change to the graph that the person has asked for, in their own words. */
  prompt: string
  allowRename: boolean
  /** Current problems of the graph. */
  diagnostics: readonly { severity: string; message: string; nodeId: string | null }[]
}

export interface AutomationsCommands {
  /** Null if no agent is available. */
  prepare_automation_graph_modification: Command<
    { request: GraphModificationRequest },
    PreparedStructuredRequest | null
  >
  normalize_automation_graph_modification_reply: Command<
    { raw: unknown; allowRename: boolean; currentName: string },
    { graph: AutomationGraph; name: string | null } | null
  >
  add_automation: Command<{ automation: Automation }, AppDataChange>
  /** With `base`, the graph before the edit, changes that others made meanwhile are kept. */
  update_automation_graph: ChangesAutomation<{ graph: AutomationGraph; base?: AutomationGraph }>
  rename_automation: ChangesAutomation<{ name: string }>
  set_automation_enabled: ChangesAutomation<{ enabled: boolean }>
  delete_automation: ChangesAutomation<unknown>
  /** Returns when the run has started. */
  fire_automation_trigger: Command<
    { automationId: string; triggerNodeId: string; focus: boolean | null },
    null
  >
  /** Lets automations continue that keep starting each other. */
  continue_automation_chain: Command<{ chainId: string }, null>
  list_running_automation_executions: Command<null, { executionId: string; automationId: string }[]>
  cancel_automation_execution: Command<{ executionId: string }, null>
  list_automation_debug_runs: Command<{ automationId: string; limit: number }, AutomationDebugRunSummary[]>
  get_automation_debug_run: Command<{ executionId: string }, AutomationDebugRun | null>
  list_automation_notifications: Command<null, AutomationNotification[]>
  kill_automation_debug_step_process: Command<{ executionId: string; stepId: string }, null>
  /** Tells the backend that the page can handle requests of runs from now on. */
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
  /** The latest reports of automations, which the inbox lists. */
  'automation:notifications:changed': { notifications: AutomationNotification[] }
  'automation:notification': Omit<AutomationNotification, 'atMs' | 'id'> & {
    /** The message asks whether the automations of this chain may continue. */
    chainId?: string
    /** The notification is about the automation's state, which its pane shows, too. */
    isState?: true
  }
}
