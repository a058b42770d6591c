import { useOverlay } from '@nuxt/ui/composables'
import type { TerminalLink } from '@shared/contract/terminals.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef } from 'vue'
import {
  listTunnelActions,
  type TerminalTunnelAction,
  type TunnelMenuAction,
} from '@/model/terminals/tunnel-offers.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { openLink } from '@/store/open-link.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const FAILURES: Record<TunnelMenuAction['type'], string> = {
  create: 'Tunnel failed to start',
  open: 'Could not open tunnel',
  showQr: 'Could not show the QR code',
  stop: 'Could not stop tunnel',
}

/** Public addresses that a script's pane offers for the script's servers. */
export function useTerminalTunnels(
  paneId: () => string,
  links: () => readonly TerminalLink[],
): {
  tunnelActions: ComputedRef<TerminalTunnelAction[]>
  /** Runs an action of the menu. Errors are shown in a toast and never thrown. */
  runTunnelAction: (action: TunnelMenuAction) => Promise<void>
} {
  const store = useVelmora()
  const overlay = useOverlay()
  const runtimeKey = computed(() => {
    const binding = store.getPaneBinding(paneId())
    return binding?.kind === 'script' || binding?.kind === 'customScript'
      ? getBindingRuntimeKey(binding, paneId())
      : null
  })

  async function run(action: TunnelMenuAction): Promise<unknown> {
    switch (action.type) {
      case 'create':
        return store.startCloudflareTunnel(runtimeKey.value ?? '', action.url)
      case 'open':
        return openLink(action.tunnel.publicUrl)
      case 'stop':
        return store.stopCloudflareTunnel(action.tunnel.id)
      case 'showQr': {
        const { localOrigin, publicUrl } = action.tunnel
        const { default: TunnelQrModal } = await import('./TunnelQrModal.vue')
        return overlay.create(TunnelQrModal, { destroyOnClose: true }).open({ localOrigin, publicUrl })
      }
    }
  }
  return {
    tunnelActions: computed(() =>
      listTunnelActions(
        links(),
        Object.values(store.state.cloudflareTunnels),
        runtimeKey.value ? store.getScriptRuntime(runtimeKey.value) : null,
      ),
    ),
    async runTunnelAction(action) {
      const icon = 'i-lucide-cloud-off'
      if (action.type === 'create' && !runtimeKey.value) {
        const description = 'No active script runtime for this terminal pane.'
        useToastQueue().add({ title: 'Cannot create tunnel', description, icon, color: 'warning' })
        return
      }
      try {
        await run(action)
      } catch (error) {
        const description = toErrorMessage(error)
        useToastQueue().add({ title: FAILURES[action.type], description, icon, color: 'error' })
      }
    },
  }
}
