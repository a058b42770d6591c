/*
 * Works out what the person sees of an extension from its stored record, its settings and the last
 * link error. Nothing is saved here, so each call reflects the record that it is given.
 * `isEnabled` rests on the same status that is shown, so the display and the permission to run
 * can't differ.
 */
import type { ExtensionStatus, InstalledExtension } from '@shared/extensions/installed.ts'
import { commandsOf, isIncompatible, panesOf, railItemsOf, setupOf } from '../packages/describe-manifest.ts'
import { findMissing, type WholeConfig } from '../settings/config-edits.ts'
import { asksForMore } from './installations.ts'
import type { ActiveExtension, StoredExtension } from './stored-extension.ts'

/**
 * The first case that applies wins. An incompatible extension is shown as such even if it is
 * turned off, and one that is turned off hides that it is broken.
 */
export function statusOf({ active, broken, enabled }: StoredExtension): ExtensionStatus {
  if (!active) return { kind: 'needsApproval' }
  if (isIncompatible(active.manifest))
    return { kind: 'incompatible', minOrvoVersion: active.manifest.minOrvoVersion }
  if (!enabled) return { kind: 'disabled' }
  return broken === undefined ? { kind: 'enabled' } : { kind: 'broken', message: broken }
}
/**
 * Being enabled implies an active version, because a missing one gives `needsApproval` first. That
 * is why the narrower type holds.
 */
export function isEnabled(extension: StoredExtension): extension is ActiveExtension {
  return statusOf(extension).kind === 'enabled'
}

/**
 * Tells if the person still has to set up an extension: required settings are missing, or they have never completed its setup.
 */
export function needsSetup({ active, isSetUp }: ActiveExtension, config: WholeConfig): boolean {
  // Without a setup in the manifest, nothing is asked for, even if required settings are missing.
  const { settings, setup } = active.manifest
  if (!setup) return false
  // With at least one required setting, only missing values count and `isSetUp` is ignored. With
  // none, `isSetUp` alone decides.
  const hasRequired = [...settings.global, ...settings.account].some(({ required }) => required)
  return hasRequired ? findMissing(active.manifest, config) !== null : !isSetUp
}

export function describeExtension(
  extension: StoredExtension,
  config: WholeConfig,
  linkError: string | undefined,
): InstalledExtension {
  const { active, extensionId, installationId, pending } = extension
  // `take` creates records with a pending version, and `discard` deletes those that have no active
  // one, so one of the two exists. If both do, the running version is described and the other
  // appears only as `pendingUpdate`.
  const shown = active ?? pending!
  const { manifest } = shown
  const setup = setupOf(manifest)
  return {
    installationId,
    extensionId,
    name: manifest.title,
    version: manifest.version,
    ...(manifest.description && { description: manifest.description }),
    status: statusOf(extension),
    ...(active &&
      pending && {
        pendingUpdate: {
          version: pending.manifest.version,
          needsApproval: asksForMore(extension, pending),
        },
      }),
    needsSetup: !!active && needsSetup({ ...extension, active }, config),
    ...(setup && { setup }),
    ...(shown.linkedPath && { linkedPath: shown.linkedPath }),
    ...(linkError && { linkError }),
    panes: panesOf(manifest),
    railItems: railItemsOf(manifest),
    commands: commandsOf(manifest),
    projectsGranted: !!active?.manifest.permissions.projects,
    ...(manifest.links && { links: manifest.links.lookup ? { lookup: manifest.links.lookup } : {} }),
  }
}
