/*
 * Turns the links a script has printed and its tunnels into menu entries. First the links are
 * matched with tunnels by local origin, and tunnels without a link are added. Then each pair
 * becomes one main entry, followed by entries for QR codes and for stopping. The main entry
 * depends on the tunnel's status alone, so these functions keep no state.
 */
import type { CloudflareTunnel, TerminalLink } from '@shared/contract/terminals.ts'
import { localOriginOfUrl, withPublicOrigin } from '@shared/terminals/local-origins.ts'
import type { MenuEntry } from '../app/menu-entry.ts'
import type { ScriptRuntimeEntry } from './state.ts'

/** A local URL of a script that a tunnel can make public. */
export interface TerminalTunnelAction {
  url: string
  localOrigin: string
  /** The tunnel for the URL's port, with the public address of the same page; null if there is none yet. */
  tunnel: CloudflareTunnel | null
}
export type TunnelMenuAction =
  | { type: 'create'; url: string }
  | { type: 'open' | 'showQr' | 'stop'; tunnel: CloudflareTunnel }

/** The local URLs that a running script has printed, and its other open tunnels. */
export function listTunnelActions(
  links: readonly TerminalLink[],
  tunnels: readonly CloudflareTunnel[],
  runtime: ScriptRuntimeEntry | null,
): TerminalTunnelAction[] {
  if (!runtime?.sessionId) return []
  // Failed tunnels stay in the list, because their entry offers to create them again.
  const live = tunnels.filter(({ runtimeKey, status }) => runtimeKey === runtime.key && status !== 'stopped')
  const offers = links.flatMap((link): TerminalTunnelAction[] => {
    // Becomes falsy for links that aren't URLs, for scripts that aren't running and for URLs
    // without a local origin, all of which yield no offer.
    const localOrigin = link.kind === 'url' && runtime.status === 'running' && localOriginOfUrl(link.url)
    if (!localOrigin) return []
    const { url } = link
    // Two pages on one port find the same tunnel but keep separate offers, so each opens its own
    // page.
    const tunnel = live.find(held => held.localOrigin === localOrigin)
    if (!tunnel) return [{ url, localOrigin, tunnel: null }]
    const { publicOrigin } = tunnel
    const publicUrl = publicOrigin ? withPublicOrigin(url, publicOrigin) : tunnel.publicUrl
    return [{ url, localOrigin, tunnel: { ...tunnel, sourceUrl: url, publicUrl } }]
  })
  // Leaves out tunnels that a link already covers, which would otherwise be listed twice. When the
  // script isn't running there are no offers, so all its live tunnels end up in `others`.
  const offered = new Set(offers.map(({ localOrigin }) => localOrigin))
  const others = live.filter(({ localOrigin }) => !offered.has(localOrigin))
  return [
    ...offers,
    ...others.map(tunnel => ({ url: tunnel.sourceUrl, localOrigin: tunnel.localOrigin, tunnel })),
  ]
}

/**
 * A running tunnel may still lack its address. Until it has one, its main entry shows it as
 * starting and it gets no QR code.
 */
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
  const isInstalling = tunnel.status === 'installing'
  // This entry has no action, since there is nothing to open yet.
  return {
    label: isInstalling ? `Installing cloudflared for ${localOrigin}` : `Starting tunnel for ${localOrigin}`,
    loading: true,
  }
}
export function buildTunnelMenuItems(offers: readonly TerminalTunnelAction[]): MenuEntry<TunnelMenuAction>[] {
  const qrCodes = offers.flatMap(({ localOrigin, tunnel }): MenuEntry<TunnelMenuAction>[] =>
    tunnel && isOpen(tunnel)
      ? [
          {
            label: `Show QR code for ${localOrigin}`,
            icon: 'i-lucide-qr-code',
            action: { type: 'showQr', tunnel },
          },
        ]
      : [],
  )
  // A tunnel can be stopped while it is still starting, but not while it is installing.
  const stops = offers.flatMap(({ localOrigin, tunnel }): MenuEntry<TunnelMenuAction>[] =>
    tunnel?.status === 'running' || tunnel?.status === 'starting'
      ? [
          {
            label: `Stop public tunnel for ${localOrigin}`,
            icon: 'i-lucide-cloud-off',
            action: { type: 'stop', tunnel },
          },
        ]
      : [],
  )
  return [...offers.map(tunnelMenuItem), ...qrCodes, ...stops]
}
