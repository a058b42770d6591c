import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { listRuntimeKeys, type PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** A pane with all its threads would fill half a phone's page. */
const MAX_TOLD = 4

interface LayoutStep {
  title: string
  /** One of each thing that it took away; the first ones are told. */
  description: readonly string[]
  /** Its number in the history; without one there is nothing to take back. */
  step: number | null
  /** The panes that it took out of the layout. */
  panes?: readonly string[]
  /** What left the page with it. */
  gone: readonly PaneRuntime[]
  /** Brings back only what it took away, after other steps. */
  putBack: () => unknown
}

/** What left the page unfinished: an agent that has ended with its question still open does nothing by itself. */
export const tellUnfinished = (thread: Pick<AiThreadSummary, 'busy'> | undefined): string =>
  thread?.busy === false ? 'waits for you' : 'still runs'

/**
 * Notes in the names of panes that left the page which of them run on out of sight, and adds the threads behind the one
 * that a pane showed. Answers where it did so.
 */
export function noteLeftRunning(
  context: Pick<WorkspaceContext, 'getOpenPanesForScript' | 'isAtWork' | 'state'>,
  gone: readonly PaneRuntime[],
  names: Map<string, string>,
): string[] {
  return gone.flatMap(pane =>
    listRuntimeKeys(pane).flatMap(key => {
      const id = key === pane.key ? pane.paneId : key
      const session = context.state.aiSessions[key]
      // One without a turn is in no list.
      const words = session?.turns.length === 0 && session.composer?.text.trim()
      if (words) names.set(id, `“${truncateAtWord(words, 60)}” not sent`)
      if (!context.isAtWork(key) || context.getOpenPanesForScript(key).length) return []
      const thread = context.state.aiThreadSummaries[threadIdOfSessionKey(key) ?? '']
      names.set(id, `${names.get(id) ?? `“${thread?.title}”`} ${tellUnfinished(thread)}`)
      return id
    }),
  )
}

/** Offers to take a step back. What left with it is let go of once that is over. */
export function showUndoToastFor(
  context: Pick<
    WorkspaceContext,
    'activateTab' | 'isLastStep' | 'queuePaneDetach' | 'showUndoToast' | 'state' | 'undo'
  >,
  { description, gone, panes = [], putBack, step, title }: LayoutStep,
): void {
  const finalize = () => context.queuePaneDetach(gone)
  if (step === null) return finalize()
  const undo = async () => {
    if (context.isLastStep(step)) {
      await context.undo()
      // A phone shows only what somebody turns to.
      const { activeTabId } = context.state
      if (gone.some(({ paneId }) => findPaneNode(context.state, paneId)?.tab.id === activeTabId))
        context.activateTab(activeTabId)
      return
    }
    await putBack()
    // What has no place any more mustn't run on unseen.
    return finalize()
  }
  const isBack = () => panes.every(id => findPaneNode(context.state, id))
  const others = description.length - MAX_TOLD
  const told = others > 1 ? [...description.slice(0, MAX_TOLD), `${others} others`] : description
  const offer = { title, description: told.join(', '), finalize, undo }
  // One that was only emptied is still there.
  context.showUndoToast(isBack() ? offer : { ...offer, isBack })
}
