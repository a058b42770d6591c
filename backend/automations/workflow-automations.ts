import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Automation, AutomationDebugRun, AutomationNode } from '@shared/automations/records.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { TaskStepResult } from './run-context.ts'

export interface TaskStepRequest {
  automation: Automation
  trigger: AutomationNode
  executionId: string
  taskId: string
  /** The automations that led to the task's current work. */
  chain: AutomationChain | undefined
  task: Record<string, unknown>
  /** The task's folder, used in place of the project's. */
  folder: string
  work: AgentWork
  setProgress: (count: number) => void
}
export interface WorkflowAutomations {
  list(): readonly Automation[]
  save(automations: readonly Automation[]): AppDataChange
  /** The listener is also called when the page is ready for automations. */
  onChange(listener: () => void): void
  /** Resolves when the run has ended; null when it was cancelled. */
  run(request: TaskStepRequest): Promise<TaskStepResult | null>
  cancel(executionId: string): void
  /** Stores and shows a run that no automation has made. */
  showRun(run: AutomationDebugRun, cancel: () => void): void
}
