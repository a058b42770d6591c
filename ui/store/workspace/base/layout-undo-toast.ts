import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { listRuntimeKeys, type PaneRuntime } from '@/model/workspace/panes/pane-runtime-entries.ts'
import { findPaneNode } from '@/model/workspace/tabs/tab-lookup.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { UndoToast } from '../../app/undo-toasts.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** How many names of closed panes the toast lists. More would fill half of a phone's screen. */
const MAX_LISTED = 4

interface LayoutStep {
  title: string
  /** Names of everything that was closed. The toast only lists the first ones. */
  description: readonly string[]
  /** Number of the undo step, as returned by the layout history. Null if there is nothing to undo. */
  step: number | null
  /** Ids of the panes that were closed by this step. */
  panes?: readonly string[]
  /** Threads and terminals that are no longer shown. */
  gone: readonly PaneRuntime[]
  /** Restores only what this step has closed. Used when later steps make a plain undo impossible. */
  putBack: () => unknown
}

/** Says how a closed thread goes on. If its agent has ended its turn with a question, it doesn't run, but waits. */
export const tellUnfinished = (thread: Pick<AiThreadSummary, 'busy'> | undefined): string =>
  thread?.busy === false ? 'waits for you' : 'still runs'

/**
 * Completes the names of closed panes: whether their thread or command still runs, or that a prompt wasn't sent. A pane's
 * background threads get a name, too. Returns the ids of those that still run.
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
      // A thread without messages appears in no list, so the user must learn here that its prompt wasn't sent.
      const words = session?.turns.length === 0 && session.composer?.text.trim()
      if (words) names.set(id, `“${truncateAtWord(words, 60)}” not sent`)
      if (!context.isAtWork(key) || context.getOpenPanesForScript(key).length) return []
      const thread = context.state.aiThreadSummaries[threadIdOfSessionKey(key) ?? '']
      // The name of a shell is that of its project, and doesn't tell that somebody is still logged in somewhere.
      const command = context.state.terminalPanes[pane.paneId]?.command
      const name = (command && `“${truncateAtWord(command, 60)}”`) ?? names.get(id) ?? `“${thread?.title}”`
      names.set(id, `${name} ${tellUnfinished(thread)}`)
      return id
    }),
  )
}

/** Offers to end the programs in closed terminals. Undefined if there are none, or if other panes show them, too. */
function offerEnd(
  { getOpenPanesForScript, isAtWork, state }: Parameters<typeof noteLeftRunning>[0],
  gone: readonly PaneRuntime[],
): UndoToast['instead'] {
  const sessionIds = gone.flatMap(({ key, paneId }) => {
    const isLeft = key !== null && isAtWork(key) && !getOpenPanesForScript(key).length
    return (isLeft && state.terminalPanes[paneId]?.sessionId) || []
  })
  if (!sessionIds.length) return undefined
  const end = (sessionId: string) => invokeBackend('stop_session', { sessionId })
  return { label: sessionIds.length > 1 ? 'End them' : 'End it', run: () => Promise.all(sessionIds.map(end)) }
}

/**
 * After panes were closed, shows a toast with Undo. When the toast disappears, the threads and terminals of these panes are
 * released.
 */
export function showUndoToastFor(
  context: Pick<
    WorkspaceContext,
    | 'activateTab'
    | 'getOpenPanesForScript'
    | 'isAtWork'
    | 'isLastStep'
    | 'queuePaneDetach'
    | 'showUndoToast'
    | 'state'
    | 'undo'
  >,
  { description, gone, panes = [], putBack, step, title }: LayoutStep,
): void {
  const finalize = () => context.queuePaneDetach(gone)
  if (step === null) return finalize()
  const undo = async () => {
    if (context.isLastStep(step)) {
      await context.undo()
      // A phone doesn't show the restored tab until it is activated.
      const { activeTabId } = context.state
      if (gone.some(({ paneId }) => findPaneNode(context.state, paneId)?.tab.id === activeTabId))
        context.activateTab(activeTabId)
      return
    }
    await putBack()
    // `putBack` skips panes whose tab is gone. Their threads and terminals are then released.
    return finalize()
  }
  const isBack = () => panes.every(id => findPaneNode(context.state, id))
  const others = description.length - MAX_LISTED
  const told = others > 1 ? [...description.slice(0, MAX_LISTED), `${others} others`] : description
  const instead = offerEnd(context, gone)
  const offer = { title, description: told.join(', '), panes: gone, finalize, undo, instead }
  // If the pane was only emptied, it still exists. `isBack` would then be true from the start and remove the toast, so it is left
  // out.
  context.showUndoToast(isBack() ? offer : { ...offer, isBack })
}
