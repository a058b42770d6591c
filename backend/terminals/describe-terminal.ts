import type { ActivityItem } from '@shared/contract/app.ts'
import type { ProjectScript } from '@shared/contract/workspace.ts'
import { getBindingTitle } from '@shared/workspace/pane-bindings.ts'
import type { TerminalSession } from './terminal-session.ts'

type FindScript = (scriptId: string) => ProjectScript | null

/** Describes a terminal for the list of everything that is running. Null if it doesn't belong there. */
export function describeTerminal(
  session: TerminalSession,
  { findScript, isShown }: { findScript: FindScript; isShown: boolean },
): ActivityItem | null {
  const { key, binding, cwd, id, running, kind, display, integrated, exitCode } = session
  // A shell that has ended is listed if a pane shows it, because it may just not have been started again since a restart of Orvo.
  // A shell whose end has interrupted a command is listed without a pane, too.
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
