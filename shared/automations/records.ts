import type { AutomationNodeType } from './node-catalog.ts'

export interface AutomationNode {
  id: string
  type: AutomationNodeType
  position: { x: number; y: number }
  /** The node's name and the fields of its type. */
  data: { label: string; [field: string]: unknown }
}
export interface AutomationEdge {
  id: string
  source: string
  target: string
  /** The output of the source node, if it has several. */
  sourceHandle: string | null
}
export interface AutomationViewport {
  x: number
  y: number
  zoom: number
}
export interface AutomationGraph {
  nodes: AutomationNode[]
  edges: AutomationEdge[]
  viewport: AutomationViewport | null
  /** Types that this version doesn't know. */
  unavailableNodeTypes?: string[]
}
export interface Automation {
  id: string
  projectId: string
  name: string
  enabled: boolean
  graph: AutomationGraph
  updatedAt: string
  /** The built-in workflow from which it was copied. */
  customizedFrom?: { builtinId: string; automationId: string; version: number }
  /** Set for built-in workflows, which can't be edited. */
  system?: { version: number }
}

export type AutomationExecutionStatus = 'running' | 'succeeded' | 'failed' | 'canceled' | 'skipped'
/** A value at a certain moment. Long values are shortened. */
export interface DebugValue {
  value: unknown
  truncated: boolean
}
export interface AutomationDebugStep {
  stepId: string
  nodeId: string
  nodeType: AutomationNodeType
  label: string
  status: AutomationExecutionStatus
  /** Iterations of the surrounding loops, such as "2.0". */
  iterationPath?: string
  inputs: DebugValue
  output?: DebugValue
  variablesBefore: DebugValue
  variablesAfter: DebugValue
  variableChanges: DebugValue
  runtimeTarget?: { kind: 'terminalSession'; key: string }
  outHandle?: string
  error?: string
  durationMs?: number
  startedAtMs: number
  finishedAtMs?: number
}
/** Record of a run, which people read as its log. */
export interface AutomationDebugRun {
  executionId: string
  automationId: string
  triggerNodeId: string
  startedAtMs: number
  finishedAtMs?: number | null
  status: AutomationExecutionStatus
  error?: string | null
  subject?: { kind: string; id: string }
  /** Id of the chain at whose end the run waits. Removed when the person lets the chain go on, which starts the run anew. */
  heldChain?: string
  /** The variables with which such a run starts. */
  seeds?: Record<string, unknown>
  steps: AutomationDebugStep[]
  /** Number of loop iterations that weren't stored. */
  omittedSteps?: number
  /** Folders in which the run commits or pushes. The branch that is checked out there should stay until it ends. */
  gitFolders?: string[]
}
export type AutomationDebugRunSummary = Omit<AutomationDebugRun, 'seeds' | 'steps'> & { stepCount: number }

/** A report of an automation to the person. */
export interface AutomationNotification {
  id: string
  automationId: string
  /** The run that the text is about. */
  executionId: string
  title: string
  body: string
  urgency: 'low' | 'normal' | 'high'
  atMs: number
}
