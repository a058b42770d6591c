import type { PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { WorkspaceContext } from './workspace-context.ts'

interface LayoutStep {
  title: string
  description: string
  /** Its number in the history; without one there is nothing to take back. */
  step: number | null
  /** What left the page with it. */
  gone: readonly PaneRuntime[]
}

/** Offers to take a step back for as long as it is the last one. What left with it is let go of once that is over. */
export function showUndoToastFor(
  context: Pick<WorkspaceContext, 'isLastStep' | 'queuePaneDetach' | 'showUndoToast' | 'undo'>,
  { gone, step, ...toast }: LayoutStep,
): void {
  const finalize = () => context.queuePaneDetach(gone)
  if (step === null) return finalize()
  // After another step it would take back that one: what left stays away, and mustn't run on unseen.
  const undo = () => (context.isLastStep(step) ? context.undo() : finalize())
  context.showUndoToast({ ...toast, finalize, undo })
}
