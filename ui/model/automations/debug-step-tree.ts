/*
 * Turns the flat list of run steps into a tree in two passes. The first places each step by its
 * iteration path, under the latest loop recorded for the enclosing path. The second sorts the
 * iterations and works out their statuses, which has to wait until every step has been placed.
 */
import type { AutomationDebugStep, AutomationExecutionStatus } from '@shared/automations/records.ts'

export interface DebugStepTreeNode {
  step: AutomationDebugStep
  /** For a loop: the steps of each iteration. */
  iterations: DebugStepIteration[]
}
export interface DebugStepIteration {
  index: number
  path: string
  status: Extract<AutomationExecutionStatus, 'failed' | 'running' | 'succeeded'>
  nodes: DebugStepTreeNode[]
}

/**
 * Nested nodes are settled before the statuses are read, because an outer iteration also takes in
 * the statuses of the iterations inside it. A failure wins over a running step: failed, running
 * and succeeded together give failed.
 */
function settle(node: DebugStepTreeNode): void {
  node.iterations.sort((a, b) => a.index - b.index)
  for (const iteration of node.iterations) {
    iteration.nodes.forEach(settle)
    const statuses = iteration.nodes.flatMap(({ iterations, step }) => [
      step.status,
      ...iterations.map(({ status }) => status),
    ])
    iteration.status = statuses.includes('failed')
      ? 'failed'
      : statuses.includes('running')
        ? 'running'
        : 'succeeded'
  }
}
/** The steps of a run as a tree: a loop contains its iterations, to any depth. */
export function buildDebugStepTree(steps: readonly AutomationDebugStep[]): DebugStepTreeNode[] {
  const roots: DebugStepTreeNode[] = []
  /** The latest loop for each iteration path. */
  const loops = new Map<string, DebugStepTreeNode>()
  for (const step of steps) {
    const node: DebugStepTreeNode = { step, iterations: [] }
    const path = step.iterationPath ?? ''
    // The part before the last dot names the enclosing path: "1.0" looks up "1" and yields index
    // 0. For "1" there is no dot, so `Math.max` turns -1 into 0 and the lookup uses the empty
    // top-level path.
    const dot = path.lastIndexOf('.')
    const loop = path ? loops.get(path.slice(0, Math.max(dot, 0))) : undefined
    // A loop must precede its steps in the list, since a step whose loop is not yet recorded
    // becomes a root.
    if (loop) {
      let iteration = loop.iterations.find(known => known.path === path)
      if (!iteration) {
        // The status is provisional; `settle` replaces it.
        iteration = { index: Number(path.slice(dot + 1)), path, status: 'succeeded', nodes: [] }
        loop.iterations.push(iteration)
      }
      iteration.nodes.push(node)
    } else roots.push(node)
    // Recorded only after the loop itself has been placed. A later loop on the same path takes
    // over, so the steps that follow go to it.
    if (step.nodeType === 'forEachAction') loops.set(path, node)
  }
  roots.forEach(settle)
  return roots
}
