import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Automation, AutomationDebugRun, AutomationNode } from '@shared/automations/records.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { TaskStepResult } from './run-context.ts'

/** A step of a task that an automation is to carry out. */
export interface TaskStepRequest {
  automation: Automation
  trigger: AutomationNode
  executionId: string
  taskId: string
  /** The automations that have led to the task. */
  chain: AutomationChain | undefined
  /** What the nodes read under the name "task". */
  task: Record<string, unknown>
  /** The nodes find the project there, so that they work where the task is worked on. */
  folder: string
  work: AgentWork
  setProgress: (count: number) => void
}
/** What tasks need of the automations. */
export interface WorkflowAutomations {
  list(): readonly Automation[]
  /** Adds those that are new, and changes the others. */
  save(automations: readonly Automation[]): AppDataChange
  /** Also called when there is a window in which they can work. */
  onChange(listener: () => void): void
  /** Settles when the run is over; null when somebody ended it. */
  run(request: TaskStepRequest): Promise<TaskStepResult | null>
  cancel(executionId: string): void
  /** Keeps and shows a run that isn't an automation's own. */
  showRun(run: AutomationDebugRun, cancel: () => void): void
}
