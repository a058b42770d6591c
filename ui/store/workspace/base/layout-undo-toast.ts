import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { listRuntimeKeys, type PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** More lines would fill half of a phone's screen. */
const MAX_LISTED = 4

interface LayoutStep {
  title: string
  /** Names of what was closed; the toast lists the first ones. */
  description: readonly string[]
  /** The step's number in the layout history; null if there is nothing to undo. */
  step: number | null
  /** The panes that the step removed from the layout. */
  panes?: readonly string[]
  /** Threads and terminals that are no longer shown. */
  gone: readonly PaneRuntime[]
  /** Restores only what this step closed, when later steps make a plain undo impossible. */
  putBack: () => unknown
}

/** An agent whose turn has ended with an open question doesn't run: it waits. */
export const tellUnfinished = (thread: Pick<AiThreadSummary, 'busy'> | undefined): string =>
  thread?.busy === false ? 'waits for you' : 'still runs'

/**
 * Adds to the names of closed panes that their thread or command still runs, or that a prompt wasn't sent. Background threads of
 * a pane get a name too. Returns the ids of those that still run.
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
      // A thread without turns appears in no list, so its unsent prompt would be lost.
      const words = session?.turns.length === 0 && session.composer?.text.trim()
      if (words) names.set(id, `“${truncateAtWord(words, 60)}” not sent`)
      if (!context.isAtWork(key) || context.getOpenPanesForScript(key).length) return []
      const thread = context.state.aiThreadSummaries[threadIdOfSessionKey(key) ?? '']
      names.set(id, `${names.get(id) ?? `“${thread?.title}”`} ${tellUnfinished(thread)}`)
      return id
    }),
  )
}

/** Shows a toast with Undo. When it expires, threads and terminals of the closed panes are released. */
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
      // On a phone, a tab is shown only once it is activated.
      const { activeTabId } = context.state
      if (gone.some(({ paneId }) => findPaneNode(context.state, paneId)?.tab.id === activeTabId))
        context.activateTab(activeTabId)
      return
    }
    await putBack()
    // `putBack` may have skipped panes whose tab is gone. Releases their threads and terminals.
    return finalize()
  }
  const isBack = () => panes.every(id => findPaneNode(context.state, id))
  const others = description.length - MAX_LISTED
  const told = others > 1 ? [...description.slice(0, MAX_LISTED), `${others} others`] : description
  const offer = { title, description: told.join(', '), finalize, undo }
  // A pane that was only emptied is in the layout already, so `isBack` would end the offer at once.
  context.showUndoToast(isBack() ? offer : { ...offer, isBack })
}
