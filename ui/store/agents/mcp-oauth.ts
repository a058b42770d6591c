import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, shallowRef } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const CANCELLED = 'Sign-in cancelled'
/** The servers at which the person is signing in. */
const pending = shallowRef<ReadonlySet<string>>(new Set())

export interface McpOAuth {
  pending: Readonly<Ref<ReadonlySet<string>>>
  signIn: (serverId: string) => Promise<void>
  cancel: (serverId: string) => Promise<void>
  signOut: (serverId: string) => Promise<void>
}
/** Signs in at servers of tools, in the person's own browser. */
export function useMcpOAuth(): McpOAuth {
  const toasts = useToastQueue()
  const tellFailure = (error: unknown) => {
    const description = toErrorMessage(error)
    if (description !== CANCELLED) toasts.add({ title: 'MCP sign-in failed', description, color: 'error' })
  }
  return {
    pending,
    async signIn(serverId) {
      if (pending.value.has(serverId)) return
      pending.value = new Set([...pending.value, serverId])
      await invokeBackend('start_mcp_oauth', { serverId }).catch(tellFailure)
      pending.value = new Set([...pending.value].filter(id => id !== serverId))
    },
    async cancel(serverId) {
      await invokeBackend('cancel_mcp_oauth', { serverId }).catch(tellFailure)
    },
    async signOut(serverId) {
      await invokeBackend('sign_out_mcp_server', { serverId }).catch(tellFailure)
    },
  }
}
