import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { onScopeDispose, type Ref, shallowReadonly, shallowRef, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'

export interface BackendValueCell<T> {
  value: Readonly<Ref<T>>
  apply: (next: T) => void
  /** Sends the command and applies its reply. Resolves with null if a newer value has arrived meanwhile. */
  read: <N extends CommandName>(
    command: N,
    ...payload: null extends CommandPayload<N> ? [payload?: CommandPayload<N>] : [payload: CommandPayload<N>]
  ) => Promise<CommandResult<N> | null>
}

/**
 * Holds the latest value from the backend, whether it came as an event or as a reply. The value is cleared while `isOpen` is
 * false.
 */
export function createBackendValueCell<T>(isOpen: () => boolean, empty: T): BackendValueCell<T> {
  const value = shallowRef(empty)
  let revision = 0
  let isDisposed = false
  const isLive = () => isOpen() && !isDisposed
  watch(
    isOpen,
    open => {
      revision++
      if (!open) value.value = empty
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => {
    isDisposed = true
    revision++
  })
  return {
    value: shallowReadonly(value),
    apply(next) {
      if (!isLive()) return
      revision++
      value.value = next
    },
    async read(command, ...payload) {
      if (!isLive()) return null
      const own = ++revision
      const reply = await invokeBackend(command, ...(payload as [never]))
      if (revision !== own || !isLive()) return null
      value.value = reply as T
      return reply
    },
  }
}
