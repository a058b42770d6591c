import { isTriggerNode } from '@shared/automations/graph.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import type { RunNode } from '../run-context.ts'
import { agentNodes } from './agents.ts'
import { desktopNodes } from './desktop.ts'
import { fileNodes } from './files.ts'
import { flowNodes } from './flow.ts'
import { recordNodes } from './records.ts'
import { requestNodes } from './requests.ts'
import { scriptNodes } from './scripts.ts'
import { shellNodes } from './shell-commands.ts'
import { taskNodes } from './tasks.ts'

/** What each node does. Loops are the run's own business. */
const NODES: Partial<Record<AutomationNodeType, RunNode>> = {
  ...scriptNodes,
  ...shellNodes,
  ...fileNodes,
  ...requestNodes,
  ...recordNodes,
  ...agentNodes,
  ...taskNodes,
  ...desktopNodes,
  ...flowNodes,
}
export const runNode: RunNode = context => {
  // One that lies in the way has nothing to do.
  if (isTriggerNode(context.node)) return
  const run = NODES[context.node.type]
  if (!run) throw new Error('This step can’t be run here.')
  return run(context)
}
