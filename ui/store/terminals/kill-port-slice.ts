import type { CommandResult } from '@shared/contract/index.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { isValidKillPort, saveLastKillPort } from './last-kill-port.ts'

export interface KillPortSlice {
  openKillProcessOnPortDialog: () => void
  cancelKillProcessOnPortDialog: () => void
  /** Ends the processes that listen on the port. Resolves with null on failure; `state.error` has the reason. */
  killProcessOnPort: (port: number | null) => Promise<CommandResult<'kill_processes_on_port'> | null>
}

export function createKillPortSlice(state: AppState): KillPortSlice {
  function rememberKillPort(port: number | null): void {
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
          const result = await invokeBackend('kill_processes_on_port', { port })
          rememberKillPort(port)
          close()
          return result
        } catch (error) {
          state.error = toErrorMessage(error)
        } finally {
          state.killProcessOnPortPending = false
        }
      }
      return null
    },
  }
}
