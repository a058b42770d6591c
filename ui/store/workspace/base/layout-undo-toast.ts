import { isAiRuntimeKey, type PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { WorkspaceContext } from './workspace-context.ts'

interface LayoutStep {
  title: string
  description: string
  /** Its number in the history; without one there is nothing to take back. */
  step: number | null
  /** What left the page with it. */
  gone: readonly PaneRuntime[]
  /** Brings back only what it took away, after other steps. */
  putBack: () => unknown
}

/** The panes, of those that left the page, whose script or command runs on out of sight. Threads tell of themselves. */
export function listLeftRunning(
  context: Pick<WorkspaceContext, 'getOpenPanesForScript' | 'isAtWork'>,
  gone: readonly PaneRuntime[],
): string[] {
  return gone.flatMap(({ key, paneId }) => {
    const runsOn = key && !isAiRuntimeKey(key) && context.isAtWork(key)
    return runsOn && !context.getOpenPanesForScript(key).length ? paneId : []
  })
}

/** Offers to take a step back. What left with it is let go of once that is over. */
export function showUndoToastFor(
  context: Pick<WorkspaceContext, 'isLastStep' | 'queuePaneDetach' | 'showUndoToast' | 'undo'>,
  { gone, putBack, step, ...toast }: LayoutStep,
): void {
  const finalize = () => context.queuePaneDetach(gone)
  if (step === null) return finalize()
  const undo = async () => {
    if (context.isLastStep(step)) return context.undo()
    await putBack()
    // What has no place any more mustn't run on unseen.
    return finalize()
  }
  context.showUndoToast({ ...toast, finalize, undo })
}
