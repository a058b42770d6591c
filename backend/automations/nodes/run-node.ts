import type { AutomationStepType } from '@shared/automations/node-catalog.ts'
import type { RunNode } from '../run-context.ts'
import { aiNodes } from './ai.ts'
import { contextNodes } from './context-gathering.ts'
import { controlNodes } from './control.ts'
import { networkNodes } from './network.ts'
import { scriptNodes } from './scripts.ts'
import { storageNodes } from './storage.ts'
import { systemNodes } from './system.ts'
import { taskNodes } from './tasks.ts'

/** The functions of all nodes. Only loops are missing, because `AutomationRun` runs them itself. */
const NODES: Readonly<Record<AutomationStepType, RunNode>> = {
  ...scriptNodes,
  ...aiNodes,
  ...controlNodes,
  ...storageNodes,
  ...networkNodes,
  ...contextNodes,
  ...systemNodes,
  ...taskNodes,
}
export const runNode: RunNode = context => {
  const { type } = context.node
  // A trigger in the middle of a graph does nothing.
  return type in NODES ? NODES[type as AutomationStepType](context) : undefined
}
