/*
 * Frees a TCP port from a dialog. The processes on the port are listed first, the person is asked
 * about them by name, and the ids from that list go into the kill request. The dialog's state is
 * part of the shared app state. A valid port is remembered on success and on cancel, while a
 * refused confirmation or an error leaves the dialog open.
 */
import type { CommandResult } from '@shared/contract/index.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { isValidKillPort, saveLastKillPort } from './last-kill-port.ts'

export interface KillPortSlice {
  openKillProcessOnPortDialog: () => void
  cancelKillProcessOnPortDialog: () => void
  /**
   * Names the processes that listen on the port, and ends them if the person agrees. Resolves with null on failure; `state.error` has
   * the reason.
   */
  killProcessOnPort: (
    port: number | null,
  ) => Promise<CommandResult<'kill_processes_on_port'> | 'cancelled' | null>
}

type Listeners = CommandResult<'list_processes_on_port'>
/**
 * Gives, for example, `node (412), sh (97)`.
 */
export const nameListeners = (listeners: Listeners): string =>
  listeners.map(({ name, pid }) => `${name} (${pid})`).join(', ')
/** A port may belong to a program that the person needs for more, such as Docker for all containers. */
const askAbout = (listeners: Listeners, port: number) =>
  askConfirmation({
    title: `Kill ${nameListeners(listeners)}?`,
    description: `This frees port ${port}, and ends all else that the program does.`,
    confirmLabel: 'Kill',
    confirmColor: 'error',
  })

export function createKillPortSlice(state: AppState): KillPortSlice {
  function rememberKillPort(port: number | null): void {
    // Null, 0 or 70000 would otherwise replace the last valid port.
    if (!isValidKillPort(port)) return
    state.killProcessOnPortLastPort = port
    saveLastKillPort(port)
  }
  function close(): void {
    state.killProcessOnPortDialogOpen = false
    state.killProcessOnPortDraftPort = null
    state.killProcessOnPortPending = false
  }
  return {
    openKillProcessOnPortDialog() {
      state.killProcessOnPortDraftPort = state.killProcessOnPortLastPort
      state.killProcessOnPortPending = false
      state.killProcessOnPortDialogOpen = true
    },
    cancelKillProcessOnPortDialog() {
      // Must come before `close`, which sets the draft to null.
      rememberKillPort(state.killProcessOnPortDraftPort)
      close()
    },
    async killProcessOnPort(port) {
      if (!isValidKillPort(port)) state.error = 'Enter a TCP port from 1 to 65535.'
      else if (!hasBackend()) state.error = 'Kill process on port requires a connected desktop backend.'
      else {
        state.killProcessOnPortPending = true
        state.error = ''
        try {
          const found = await invokeBackend('list_processes_on_port', { port })
          // With no listener there is nothing to ask, and the request below goes out with an empty
          // `pids`.
          if (found.length && !(await askAbout(found, port))) return 'cancelled'
          const pids = found.map(({ pid }) => pid)
          const result = await invokeBackend('kill_processes_on_port', { port, pids })
          rememberKillPort(port)
          close()
          return result
        } catch (error) {
          state.error = toErrorMessage(error)
        } finally {
          // Also runs after the 'cancelled' return, so the dialog that stays open is no longer
          // pending.
          state.killProcessOnPortPending = false
        }
      }
      return null
    },
  }
}
