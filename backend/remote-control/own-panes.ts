import type { CommandPayload, EventName, EventPayload } from '@shared/contract/index.ts'
import type { TerminalPaneState, TerminalsCommands } from '@shared/contract/terminals.ts'

interface OfPanes {
  paneId?: string
  paneIds?: string[]
  request?: { paneId: string }
}
type PaneCommand = {
  [N in keyof TerminalsCommands]: CommandPayload<N> extends
    | { paneId: string }
    | { paneIds: string[] }
    | { request: { paneId: string } }
    ? N
    : never
}[keyof TerminalsCommands]

const COMMANDS: ReadonlySet<string> = new Set(
  Object.keys({
    set_terminal_interest: true,
    terminal_attach: true,
    write_terminal_input: true,
    can_rerun_shell_command: true,
    resize_terminal_view: true,
    confirm_terminal_output: true,
    detach_terminal_view: true,
    ensure_terminal_pane: true,
    start_terminal_panes: true,
    restart_terminal_panes: true,
    stop_terminal_panes: true,
    drop_terminal_pane: true,
    clear_terminal_pane: true,
    terminal_block_output: true,
  } satisfies Record<PaneCommand, true>),
)
const ELSEWHERE = 'elsewhere:'
const beginningOf = (device: string) => `device:${device}:`

/**
 * Gives the panes of a device ids of their own. All pages use the same ids for the panes of a dashboard, so a device would
 * otherwise change those of the desktop.
 */
export function namePanes(device: string, command: string, payload: unknown): unknown {
  if (!COMMANDS.has(command) || typeof payload !== 'object') return payload
  const { paneId, paneIds, request } = payload as OfPanes
  const name = (id: unknown) => beginningOf(device) + String(id)
  return {
    ...payload,
    ...(paneId !== undefined && { paneId: name(paneId) }),
    ...(Array.isArray(paneIds) && { paneIds: paneIds.map(name) }),
    ...(request && { request: { ...request, paneId: name(request.paneId) } }),
  }
}
/** Returns a pane with the id that the device knows. Panes of other pages are marked by the beginning of their id. */
function callPane<T extends { paneId: string }>(device: string, pane: T): T {
  const own = beginningOf(device)
  const { paneId } = pane
  return { ...pane, paneId: paneId.startsWith(own) ? paneId.slice(own.length) : ELSEWHERE + paneId }
}

/** Returns an answer in which panes have the ids that the device knows. */
export function callPanes(device: string, command: string, result: unknown): unknown {
  if (command !== 'list_terminal_pane_states' && !COMMANDS.has(command)) return result
  const call = (pane: TerminalPaneState) => callPane(device, pane)
  if (Array.isArray(result)) return result.map(call)
  if (typeof result !== 'object' || result === null) return result
  if ('paneId' in result) return call(result as TerminalPaneState)
  return 'state' in result ? { ...result, state: call(result.state as TerminalPaneState) } : result
}
export function callPanesOfEvent<N extends EventName>(
  device: string,
  event: N,
  payload: EventPayload<N>,
): EventPayload<N> {
  if (event === 'terminal:data')
    return callPane(device, payload as EventPayload<'terminal:data'>) as EventPayload<N>
  if (event !== 'terminal:state') return payload
  const { state } = payload as EventPayload<'terminal:state'>
  return { state: callPane(device, state) } as EventPayload<N>
}
export const isPaneOf = (device: string, paneId: string): boolean => paneId.startsWith(beginningOf(device))
