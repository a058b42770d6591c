/*
 * Starts, stops and lists Cloudflare tunnels through the backend and keeps the known ones in the
 * state, keyed by tunnel id. Data enters that map in two ways: a load replaces it as a whole, and
 * a change event sets a single entry.
 */
import type { TerminalsEvents } from '@shared/contract/terminals.ts'
import { findScriptKey } from '@/model/terminals/script-ids.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'

export interface TunnelsSlice {
  startCloudflareTunnel: (runtimeKey: string, sourceUrl: string) => Promise<void>
  stopCloudflareTunnel: (tunnelId: string) => Promise<void>
  loadCloudflareTunnels: () => Promise<void>
  handleCloudflareTunnelChanged: (event: TerminalsEvents['cloudflare-tunnel:changed']) => void
}

export function createTunnelsSlice(state: AppState): TunnelsSlice {
  // Starting or stopping a tunnel doesn't update the state. The backend's event does that, because a reply could arrive after a
  // newer event.
  return {
    async startCloudflareTunnel(runtimeKey, sourceUrl) {
      // An unknown key gives an empty object, so it ends in the same error as a script that isn't
      // running. The request then uses the key stored in the entry found, which may differ from
      // the one passed in.
      const { key, sessionId, status } =
        state.scriptRuntime[findScriptKey(state.scriptRuntime, runtimeKey)] ?? {}
      if (!key || !sessionId || status !== 'running')
        throw new Error('Cloudflare tunnels can only be created for running script sessions.')
      await invokeBackend('start_cloudflare_tunnel', { sessionId, runtimeKey: key, sourceUrl })
    },
    async stopCloudflareTunnel(tunnelId) {
      await invokeBackend('stop_cloudflare_tunnel', { tunnelId })
    },
    async loadCloudflareTunnels() {
      // Must be created before the request, so that a reply that arrives after the state has moved
      // on is dropped.
      const isCurrent = createStaleResultGuard(state)
      const tunnels = await invokeBackend('list_cloudflare_tunnels')
      if (isCurrent())
        state.cloudflareTunnels = Object.fromEntries(tunnels.map(tunnel => [tunnel.id, tunnel]))
    },
    // Adds the tunnel or replaces the entry with the same id. Nothing is removed here; a full load
    // drops tunnels that are missing from the backend's list.
    handleCloudflareTunnelChanged({ tunnel }) {
      state.cloudflareTunnels[tunnel.id] = tunnel
    },
  }
}
