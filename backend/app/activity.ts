import type { ActivityItem } from '@shared/contract/app.ts'
import type { ProjectScript } from '@shared/contract/workspace.ts'
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingTitle } from '@shared/workspace/pane-bindings.ts'
import type { Thread } from '../ai/thread.ts'
import { threadTitle } from '../ai/read-view.ts'
import type { TerminalSession } from '../terminals/terminal-session.ts'

type FindScript = (scriptId: string) => ProjectScript | null

/** Describes a terminal for the list of everything that is running. Null if it doesn't belong there. */
export function describeTerminal(
  session: TerminalSession,
  { findScript, isShown }: { findScript: FindScript; isShown: boolean },
): ActivityItem | null {
  const { key, binding, cwd, id, running, kind, display, integrated, exitCode } = session
  // A shell that has ended is listed if a pane shows it, because it may just not have been started again since a restart of Orvo.
  // It is also listed if its end has interrupted a command.
  const wasCutOff = session.hasLostWork && !isShown
  if (!wasCutOff && !(kind === 'shell' ? running || isShown : id)) return null
  const { lastLine, leftRunning: left } = session
  const { atWork = [], lasting = [] } = running
    ? (integrated && session.blocks) || {}
    : { atWork: left, lasting: left }
  return {
    key,
    kind: binding.kind,
    label: getBindingTitle(binding, findScript),
    binding,
    cwd,
    displayStatus: display,
    live: session.isAtWork || left.length > 0,
    ...(id && { sessionId: id }),
    exitCode,
    ...(atWork.length && { command: atWork.join(', ') }),
    ...(lasting.length && { ending: atWork.filter(command => !lasting.includes(command)).join(', ') }),
    ...((running || left.length) && { stop: 'terminalSession' }),
    ...(lastLine && { lastLine }),
  }
}

function linkedTask({ link }: Thread['record']['view']): ActivityItem['task'] {
  if (link?.kind !== 'task' || !link.taskNumber) return undefined
  return { projectId: String(link.projectId), taskId: String(link.taskId), number: Number(link.taskNumber) }
}
/**
 * Describes a thread for the same list. Null if its agent doesn't run and everything is stored, or if it belongs to the turn of
 * another one.
 */
export function describeThread({ agent, record, isWorking }: Thread): ActivityItem | null {
  const { view, details } = record
  // The assistant's work for another agent is part of that agent's turn.
  if ((!isWorking && !agent.session && !record.isUnsaved) || view.purpose === 'orvoCompanion') return null
  const task = linkedTask(view)
  const label = threadTitle(view, details)
  const { cwd, projectRootPath, provider, threadId } = view
  return {
    key: `ai:${threadId}`,
    kind: 'aiThread',
    label,
    binding: createAiBinding(provider, cwd, label, threadId, { projectRootPath }),
    cwd: projectRootPath ?? cwd,
    displayStatus: isWorking ? 'running' : 'idle',
    live: isWorking || agent.isServing,
    ...((isWorking || agent.session) && { stop: isWorking ? 'aiTurn' : 'aiAgentProcess' }),
    ...(record.isUnsaved && { isUnsaved: true }),
    threadId,
    ...(task && { task }),
  }
}
