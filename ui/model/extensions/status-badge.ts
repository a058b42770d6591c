/*
 * Reduces the state of an installed extension to at most one badge. The status decides first. A
 * pending update, and after it missing setup, is looked at only for an enabled extension, so a
 * disabled or broken one doesn't advertise its update.
 */
import type { InstalledExtension } from '@shared/extensions/installed.ts'

export interface ExtensionStatusBadge {
  label: string
  icon: string
  tone: string
}

/** The most important notice about an extension; null if there is none. */
export function extensionStatusBadge({
  needsSetup,
  pendingUpdate,
  status,
}: InstalledExtension): ExtensionStatusBadge | null {
  const badge = (label: string, icon: string, tone: string) => ({ label, icon: `i-lucide-${icon}`, tone })
  switch (status.kind) {
    case 'needsApproval':
      return badge('Needs approval', 'shield-alert', 'text-warning')
    case 'broken':
      return badge(status.message, 'triangle-alert', 'text-error')
    case 'incompatible':
      return badge(`Requires Orvo ${status.minOrvoVersion}`, 'triangle-alert', 'text-error')
    case 'disabled':
      return badge('Disabled', 'pause', 'text-muted')
    // Leaves the switch without a badge, so that the checks below run.
    case 'enabled':
  }
  if (pendingUpdate) {
    const { needsApproval, version } = pendingUpdate
    // Version 1.2.0 gives `Update 1.2.0 needs approval` or `Update 1.2.0 available`.
    const words = ['Update', version, needsApproval ? 'needs approval' : 'available']
    return badge(words.join(' '), 'circle-arrow-up', 'text-warning')
  }
  return needsSetup ? badge('Needs setup', 'settings-2', 'text-warning') : null
}
