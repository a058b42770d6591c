/*
 * Derives from a manifest what other parts of the app may show or ask about: buttons, panes,
 * commands, setup and permissions. The functions are pure and pick fields by name, so paths of
 * pages inside the package mostly stay behind. permissionsOf combines the others into one object.
 */
import type { ExtensionRailItem, ExtensionSetup } from '@shared/extensions/installed.ts'
import type { ExtensionPermissions } from '@shared/extensions/permissions.ts'
import { APP_VERSION } from '@shared/version.ts'
import { isNewer } from '@shared/versions.ts'
import type { Manifest } from './manifest.ts'

export function isIncompatible({ minOrvoVersion }: Manifest): boolean {
  return isNewer(minOrvoVersion, APP_VERSION)
}

/**
 * Gives an object to spread, which is empty without an icon, so the key is left out and isn't set
 * to undefined.
 */
const withIcon = <T extends { icon?: string | undefined }>({ icon }: T) => (icon ? { icon } : {})

/**
 * The tooltip is a page's path in the manifest, but only true here. The panel's path is dropped.
 */
export function railItemsOf({ railItems }: Manifest): ExtensionRailItem[] {
  return railItems.map(({ action, entry, id, placement, title, tooltip, ...item }) => ({
    id,
    title,
    action,
    ...withIcon(item),
    ...(placement && { placement }),
    ...(entry && { entry }),
    ...(tooltip && { tooltip: true }),
  }))
}
export function panesOf({ panes }: Manifest) {
  return panes.map(({ id, title, ...pane }) => ({ id, title, ...withIcon(pane) }))
}
export function commandsOf({ commands }: Manifest) {
  return commands.map(({ id, title, ...command }) => ({ id, title, ...withIcon(command) }))
}
/**
 * A custom setup loses its entry page, while a schema setup is passed on with its fields.
 */
export function setupOf({ setup }: Manifest): ExtensionSetup | undefined {
  return setup?.kind === 'custom' ? { kind: 'custom' } : setup
}

/**
 * Background work isn't declared in the manifest. It follows from having at least one schedule or
 * pipeline.
 */
export function permissionsOf(manifest: Manifest): ExtensionPermissions {
  const { credentials, externalLinks, network, notifications, projects, schedules } = manifest.permissions
  return {
    network,
    credentials,
    externalLinks,
    projects,
    notifications,
    background: schedules.length > 0 || manifest.pipelines.length > 0,
    schedules,
    panes: panesOf(manifest),
    railItems: railItemsOf(manifest),
    pipelines: manifest.pipelines,
    commands: commandsOf(manifest),
    eventKinds: manifest.eventKinds,
  }
}
