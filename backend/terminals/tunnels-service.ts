/*
 * Keeps the tunnels in memory and ties each to the session of the script it serves. Session events
 * maintain the set of running sessions, which a start request is checked against, and begin or
 * cancel the countdown that ends a tunnel. Callbacks from the cloudflared process move a record
 * from `starting` to `running` or `error`, and each change is emitted to the backend's listeners.
 */
import { randomUUID } from 'node:crypto'
import type { CloudflareTunnel } from '@shared/contract/terminals.ts'
import { localOriginOfUrl, withPublicOrigin } from '@shared/terminals/local-origins.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { startCloudflared } from './cloudflared.ts'

/**
 * Applies only if the setting is null or undefined. A setting of 0 counts and ends the tunnel
 * without a wait.
 */
const GRACE_SECONDS = 60

interface HeldTunnel {
  /**
   * Replaced as a whole on each change, so a record handed out earlier keeps its old values.
   */
  record: CloudflareTunnel
  sessionId: string
  /**
   * Does nothing until cloudflared has started, so a stop before that is made up for once the
   * start returns.
   */
  end: () => void
  /** Timer that ends the tunnel, unless its script is started again before. */
  grace?: NodeJS.Timeout
}

/** Gives servers that scripts run on this machine a public address. Each tunnel ends with its script. */
export function createTunnelsService(backend: Backend): Service {
  const tunnels = new Map<string, HeldTunnel>()
  const running = new Set<string>()
  const settings = () => readSettings(backend.database.documents)

  function change(tunnel: HeldTunnel, changes: Partial<CloudflareTunnel>): void {
    tunnel.record = { ...tunnel.record, ...changes }
    backend.emit('cloudflare-tunnel:changed', { tunnel: tunnel.record })
  }
  // The status must be `stopped` before the process ends, or its `ended` callback would report an
  // error.
  function stop(tunnel: HeldTunnel): void {
    clearTimeout(tunnel.grace)
    tunnels.delete(tunnel.record.id)
    if (tunnel.record.status !== 'stopped') change(tunnel, { status: 'stopped' })
    tunnel.end()
  }

  backend.onEvent('session:registered', ({ session: { id, spec, status } }) => {
    // A short script may have ended before this event arrived.
    if (status !== 'running') return
    running.add(id)
    // A restarted script has a new session id but the same key. If `s1` stops and `s2` registers
    // 20 seconds later, the timer is cleared and the tunnel follows `s2`.
    for (const tunnel of tunnels.values()) {
      if (tunnel.record.runtimeKey !== spec.key) continue
      clearTimeout(tunnel.grace)
      tunnel.sessionId = id
    }
  })
  backend.onEvent('session:status', ({ sessionId, status }) => {
    if (status === 'running') return
    running.delete(sessionId)
    for (const tunnel of tunnels.values()) {
      if (tunnel.sessionId !== sessionId) continue
      const seconds = settings().cloudflareTunnelGracePeriodSeconds ?? GRACE_SECONDS
      // A further status other than `running` starts the countdown anew, so there is one timer per
      // tunnel at most.
      clearTimeout(tunnel.grace)
      tunnel.grace = setTimeout(stop, seconds * 1000, tunnel)
    }
  })

  return {
    handlers: {
      list_cloudflare_tunnels: () => [...tunnels.values()].map(({ record }) => record),
      async start_cloudflare_tunnel({ sessionId, runtimeKey, sourceUrl }) {
        const localOrigin = localOriginOfUrl(sourceUrl)
        if (!localOrigin) throw new Error(`${sourceUrl} is no address of this machine.`)
        if (!running.has(sessionId))
          throw new Error('Cloudflare tunnels can only be created for running script sessions.')
        const known = [...tunnels.values()].find(
          ({ record }) => record.runtimeKey === runtimeKey && record.localOrigin === localOrigin,
        )
        // A tunnel that is still starting is returned as it is, with an empty `publicUrl`. A
        // failed one is replaced under its old id.
        if (known && known.record.status !== 'error') return known.record

        const id = known?.record.id ?? randomUUID()
        const tunnel: HeldTunnel = {
          record: { id, runtimeKey, localOrigin, sourceUrl, publicUrl: '', status: 'starting' },
          sessionId,
          end: () => {},
        }
        // Nothing is awaited before this, so two requests at once can't both miss the other's
        // tunnel.
        tunnels.set(id, tunnel)
        let settle!: (failure?: string) => void
        const started = new Promise<void>((resolve, reject) => {
          settle = failure => (failure === undefined ? resolve() : reject(new Error(failure)))
        })
        try {
          tunnel.end = await startCloudflared(
            settings().cloudflaredExecutablePath || 'cloudflared',
            localOrigin,
            {
              opened(publicOrigin) {
                if (tunnel.record.status !== 'starting') return
                const publicUrl = withPublicOrigin(sourceUrl, publicOrigin)
                change(tunnel, { status: 'running', publicOrigin, publicUrl })
                settle()
              },
              ended(error) {
                if (tunnel.record.status === 'stopped') return settle()
                change(tunnel, { status: 'error', error, publicUrl: '', publicOrigin: undefined })
                // Rejects the pending start. After `opened` has settled it this has no effect, and
                // only the record tells of the failure.
                settle(error)
              },
            },
          )
        } catch (error) {
          tunnels.delete(id)
          throw error
        }
        // The person may have stopped the tunnel while cloudflared was starting.
        if (tunnel.record.status === 'stopped') tunnel.end()
        else change(tunnel, {})
        // Throws if the tunnel never worked.
        await started
        return tunnel.record
      },
      stop_cloudflare_tunnel({ tunnelId }) {
        const tunnel = tunnels.get(tunnelId)
        if (!tunnel) throw new Error('This tunnel has ended already.')
        stop(tunnel)
        return tunnel.record
      },
    },
    // A Map allows entries to be deleted during `forEach`, as `stop` does here.
    close: () => tunnels.forEach(stop),
  }
}
