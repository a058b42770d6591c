import type { CloudflareTunnel, TerminalLink } from '@shared/contract/terminals.ts'
import { localOriginOfUrl, withPublicOrigin } from '@shared/terminals/local-origins.ts'
import type { MenuEntry } from '../app/menu-entry.ts'
import type { ScriptRuntimeEntry } from './state.ts'

/** A local address of a script, which a public one can lead to. */
export interface TerminalTunnelAction {
  url: string
  localOrigin: string
  /** The one that does, as it is for this very page. */
  tunnel: CloudflareTunnel | null
}
export type TunnelMenuAction =
  | { type: 'create'; url: string }
  | { type: 'open' | 'showQr' | 'stop'; tunnel: CloudflareTunnel }

/** What a script serves now, by the addresses that it printed, and what still has a public address. */
export function listTunnelActions(
  links: readonly TerminalLink[],
  tunnels: readonly CloudflareTunnel[],
  runtime: ScriptRuntimeEntry | null,
): TerminalTunnelAction[] {
  if (!runtime?.sessionId) return []
  const live = tunnels.filter(({ runtimeKey, status }) => runtimeKey === runtime.key && status !== 'stopped')
  const offers = links.flatMap((link): TerminalTunnelAction[] => {
    const localOrigin = link.kind === 'url' && runtime.status === 'running' && localOriginOfUrl(link.url)
    if (!localOrigin) return []
    const { url } = link
    const tunnel = live.find(held => held.localOrigin === localOrigin)
    if (!tunnel) return [{ url, localOrigin, tunnel: null }]
    const { publicOrigin } = tunnel
    const publicUrl = publicOrigin ? withPublicOrigin(url, publicOrigin) : tunnel.publicUrl
    return [{ url, localOrigin, tunnel: { ...tunnel, sourceUrl: url, publicUrl } }]
  })
  const offered = new Set(offers.map(({ localOrigin }) => localOrigin))
  const others = live.filter(({ localOrigin }) => !offered.has(localOrigin))
  return [
    ...offers,
    ...others.map(tunnel => ({ url: tunnel.sourceUrl, localOrigin: tunnel.localOrigin, tunnel })),
  ]
}

const isOpen = ({ publicUrl, status }: CloudflareTunnel) => status === 'running' && publicUrl !== ''

export function tunnelMenuItem({
  localOrigin,
  tunnel,
  url,
}: TerminalTunnelAction): MenuEntry<TunnelMenuAction> {
  if (!tunnel || tunnel.status === 'stopped' || tunnel.status === 'error')
    return {
      label: `Create public tunnel for ${localOrigin}`,
      icon: 'i-lucide-cloud',
      action: { type: 'create', url },
    }
  if (isOpen(tunnel))
    return {
      label: `Open public tunnel ${tunnel.publicUrl}`,
      icon: 'i-lucide-cloud-check',
      action: { type: 'open', tunnel },
    }
  const deed = tunnel.status === 'installing' ? 'Installing cloudflared' : 'Starting tunnel'
  return { label: `${deed} for ${localOrigin}`, loading: true }
}
export function buildTunnelMenuItems(offers: readonly TerminalTunnelAction[]): MenuEntry<TunnelMenuAction>[] {
  const entriesOf = (
    type: 'showQr' | 'stop',
    icon: string,
    label: string,
    fits: (tunnel: CloudflareTunnel) => boolean,
  ) =>
    offers.flatMap(({ localOrigin, tunnel }) =>
      tunnel && fits(tunnel)
        ? { label: `${label} for ${localOrigin}`, icon, action: { type, tunnel } as const }
        : [],
    )
  return [
    ...offers.map(tunnelMenuItem),
    ...entriesOf('showQr', 'i-lucide-qr-code', 'Show QR code', isOpen),
    ...entriesOf(
      'stop',
      'i-lucide-cloud-off',
      'Stop public tunnel',
      ({ status }) => status === 'running' || status === 'starting',
    ),
  ]
}
