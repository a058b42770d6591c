import type { EventPayload } from '@shared/contract/index.ts'
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { Invoke } from '../service.ts'
import type { Judges, Needed } from './judge.ts'

const SCRIPT: Needed = ['allowScripts']
const ANY: Needed = ['allowTerminals']

/**
 * Returns the permission for a terminal. Only scripts that are stored in a project count as scripts. In any other terminal, a
 * device could run everything.
 */
const ofKey = (key: string | undefined): Needed => (key?.startsWith('script:') ? SCRIPT : ANY)
const ofBinding = (binding: PaneBinding): Needed => (binding.kind === 'script' ? SCRIPT : ANY)

/** Decides which permissions a device needs to use terminals. Who may use terminals may also use scripts. */
export function createTerminalJudges(invoke: Invoke) {
  const find = async (isWanted: (state: TerminalPaneState) => boolean) =>
    (await invoke('list_terminal_pane_states', null)).find(isWanted)?.key
  const ofPane = async ({ paneId }: { paneId: string }) => ofKey(await find(state => state.paneId === paneId))
  async function ofPanes({ paneIds }: { paneIds: string[] }): Promise<Needed> {
    const all = await Promise.all(paneIds.map(paneId => ofPane({ paneId })))
    return all.includes(ANY) ? ANY : SCRIPT
  }
  return {
    terminal_attach: ({ paneId, binding }) => (binding ? ofBinding(binding) : ofPane({ paneId })),
    ensure_terminal_pane: ({ request }) => ofBinding(request.binding),
    start_terminal_panes: ofPanes,
    restart_terminal_panes: ofPanes,
    stop_terminal_panes: ofPanes,
    drop_terminal_pane: ofPane,
    clear_terminal_pane: ofPane,
    terminal_block_output: ofPane,
    clear_terminal_history: ({ key }) => ofKey(key),
    read_terminal_log: ({ key }) => ofKey(key),
    search_terminal_pane: ({ key }) => ofKey(key),
    stop_session: async ({ sessionId }) => ofKey(await find(state => state.sessionId === sessionId)),
    list_terminal_pane_states: () => SCRIPT,
    list_cloudflare_tunnels: () => SCRIPT,
  } satisfies Partial<Judges>
}

/** Tells if the key of a terminal contains a command. That is so for commands that were made by the person. */
export const holdsCommand = (key: string): boolean => key.startsWith('customScript:')
const telling = (key: string): Needed => (holdsCommand(key) ? ANY : [])

export function createTerminalEventJudges(findKey: (paneId: string) => string | undefined) {
  return {
    'pane-status:changed': ({ status }: EventPayload<'pane-status:changed'>) => telling(status.key),
    'session:registered': ({ session }: EventPayload<'session:registered'>) => telling(session.spec.key),
    'terminal:data': ({ paneId }: EventPayload<'terminal:data'>) => ofKey(findKey(paneId)),
    'terminal:state': ({ state }: EventPayload<'terminal:state'>) => ofKey(state.key),
  }
}
