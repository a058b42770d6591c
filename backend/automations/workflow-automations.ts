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
  /** The automations that led to what is being done for the task now. */
  chain: AutomationChain | undefined
  task: Record<string, unknown>
  /** The folder in which the task is worked on. The automation uses it in place of the project's. */
  folder: string
  work: AgentWork
  setProgress: (count: number) => void
}
export interface WorkflowAutomations {
  list(): readonly Automation[]
  save(automations: readonly Automation[]): AppDataChange
  /** Calls the listener when automations have changed, and when the page is ready for them. */
  onChange(listener: () => void): void
  /** Runs an automation. Resolves to its result, or to null if it was cancelled. */
  run(request: TaskStepRequest): Promise<TaskStepResult | null>
  cancel(executionId: string): void
  /** Stores and shows other work in the form of a run, for example a step of a task. */
  showRun(run: AutomationDebugRun, cancel: () => void): void
}
