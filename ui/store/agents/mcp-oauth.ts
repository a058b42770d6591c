/*
 * Starts, cancels and ends MCP sign-ins through the backend and shows failures as toasts. The set
 * of pending sign-ins belongs to the module, so components that call this share it. Failures are
 * caught, so the returned promises resolve either way.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, shallowRef } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

/**
 * Compared with the text of the error, so a different wording from the backend would turn a
 * cancelled sign-in into a failure toast.
 */
const CANCELLED = 'Sign-in cancelled'
const pending = shallowRef<ReadonlySet<string>>(new Set())

export interface McpOAuth {
  pending: Readonly<Ref<ReadonlySet<string>>>
  signIn: (serverId: string) => Promise<void>
  cancel: (serverId: string) => Promise<void>
  signOut: (serverId: string) => Promise<void>
}
export function useMcpOAuth(): McpOAuth {
  const toasts = useToastQueue()
  const showFailure = (error: unknown) => {
    const description = toErrorMessage(error)
    if (description !== CANCELLED) toasts.add({ title: 'MCP sign-in failed', description, color: 'error' })
  }
  return {
    pending,
    async signIn(serverId) {
      if (pending.value.has(serverId)) return
      // A shallowRef doesn't notice changes inside a set, so a new one is assigned.
      pending.value = new Set([...pending.value, serverId])
      await invokeBackend('start_mcp_oauth', { serverId }).catch(showFailure)
      // Cancelling leaves the set alone. The id goes here, when the sign-in call itself has ended.
      pending.value = new Set([...pending.value].filter(id => id !== serverId))
    },
    async cancel(serverId) {
      await invokeBackend('cancel_mcp_oauth', { serverId }).catch(showFailure)
    },
    async signOut(serverId) {
      await invokeBackend('sign_out_mcp_server', { serverId }).catch(showFailure)
    },
  }
}
