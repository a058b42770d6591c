/*
 * Takes packages from reading to approval, running and removal. `take` stores a package by
 * installation and digest, then either switches to it or leaves it pending until `approve` or
 * `discard`. Work on files runs one step at a time through `inTurn`, and the callbacks in `around`
 * stop code, clear data and announce changes. A record has at most one active and one pending
 * version, and files of other digests are deleted.
 */
import { randomUUID } from 'node:crypto'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { remove } from '@system/files.ts'
import type { ExtensionImport } from '@shared/contract/extensions.ts'
import type { PendingExtension } from '@shared/extensions/permissions.ts'
import { isEmptyPermissionSet, permissionsBeyond } from '@shared/extensions/permission-sets.ts'
import { isNewer } from '@shared/versions.ts'
import { isIncompatible, permissionsOf } from '../packages/describe-manifest.ts'
import { readManifest } from '../packages/manifest.ts'
import { type ExtensionPackage, storePackage } from '../packages/package-files.ts'
import type { ExtensionRecords, StoredExtension, StoredVersion } from './stored-extension.ts'

/**
 * The latest approvals come first and the oldest drop out. A package that has dropped out may have
 * to be approved again if it returns.
 */
const MAX_APPROVED = 50

export interface AroundInstallations {
  /**
   * Gets a record that still has the running version as `active`, because its digest tells which
   * code to stop.
   */
  stop: (extension: StoredExtension) => void
  /** Called before another version of the extension runs with the same settings. */
  beforeSwitch: (extension: StoredExtension, next: StoredVersion) => void
  /**
   * Called when the record has already been deleted, so it must not look the extension up.
   */
  forget: (extension: StoredExtension) => void
  changed: () => void
}

/** Tells if a version wants more rights than the one that runs. The person has to approve it then. */
export function asksForMore({ active }: StoredExtension, next: StoredVersion): boolean {
  return (
    !active ||
    !isEmptyPermissionSet(permissionsBeyond(permissionsOf(next.manifest), permissionsOf(active.manifest)))
  )
}

/**
 * If the active version has permissions A and B and the next one B and C, C is added and A is
 * removed. For a first installation, the request is compared with itself, so nothing counts as
 * removed. The installation id is enough as `pendingId`, because only one version can wait.
 */
function reviewOf({ active, installationId }: StoredExtension, next: StoredVersion): PendingExtension {
  const { manifest } = next
  const requested = permissionsOf(manifest)
  const before = active && permissionsOf(active.manifest)
  return {
    pendingId: installationId,
    review: {
      name: manifest.title,
      version: manifest.version,
      update: !!active,
      downgrade: !!active && isNewer(active.manifest.version, manifest.version),
      ...(isIncompatible(manifest) && { incompatible: manifest.minOrvoVersion }),
      added: permissionsBeyond(requested, before),
      removed: permissionsBeyond(before ?? requested, requested),
      requested,
      reviewDigest: next.digest,
    },
  }
}

/** Installs packages of extensions. Nothing in a package runs before the person has approved it. */
export class Installations {
  /**
   * End of the queue. It never rejects, because `inTurn` catches errors before keeping it.
   */
  private last: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly folder: () => string,
    private readonly records: ExtensionRecords,
    private readonly around: AroundInstallations,
  ) {}

  /**
   * Each digest has its own folder, so a pending version can lie beside the one that runs.
   */
  filesOf({ installationId }: StoredExtension, { digest }: StoredVersion): string {
    return join(this.folder(), installationId, digest)
  }

  /** Installs a package. If the person has to approve it first, it is only stored. */
  take(read: () => Promise<ExtensionPackage>, linkedPath?: string): Promise<ExtensionImport> {
    return this.inTurn(async () => {
      // If reading or the manifest fails, nothing has been stored or changed yet.
      const found = await read()
      const next: StoredVersion = {
        digest: found.digest,
        manifest: readManifest(found.files),
        ...(linkedPath !== undefined && { linkedPath }),
      }
      // An extension is recognized by the id in its manifest. An update therefore keeps the
      // installation id, and with it the settings.
      const known = this.records.named(next.manifest.extensionId)
      const extension: StoredExtension = known ?? {
        installationId: randomUUID(),
        extensionId: next.manifest.extensionId,
        active: null,
        pending: null,
        enabled: true,
        approved: [],
      }
      const { active, installationId, pending } = extension
      // The folder counts, too. If the same package is now linked, or no longer linked, the record
      // has to be written again.
      const isSame = (version: StoredVersion | null) =>
        version?.digest === next.digest && version.linkedPath === linkedPath
      // A linked folder is read after every change in it, even if the package stays the same.
      if (isSame(pending)) return { activated: false, ...reviewOf(extension, next) }
      // A broken extension doesn't end here, so taking the same package again activates it and
      // removes `broken`. The same goes for a pending version, which is dropped when the active
      // package returns.
      if (isSame(active) && !pending && extension.broken === undefined)
        return { activated: true, installationId }
      // The files come before the record, which would otherwise name a version that isn't there
      // yet.
      await storePackage(join(this.folder(), installationId), found)
      // Reads the extension's record again, because the person may have turned it off or set it up meanwhile.
      const latest = known ? this.records.find(installationId) : extension
      const isFollowed = linkedPath !== undefined && active?.linkedPath === linkedPath
      // A version goes live without a question if its digest was approved before, or if it comes
      // from the folder that the active version is linked to and wants no further rights.
      const isKnown = latest.approved.includes(next.digest) || (isFollowed && !asksForMore(latest, next))
      // A first installation always waits, and so does an incompatible version. Otherwise
      // `latest.enabled` is kept, so an update doesn't turn on what the person has turned off.
      if (active && isKnown && !isIncompatible(next.manifest)) {
        await this.activate(latest, next, latest.enabled)
        return { activated: true, installationId }
      }
      // Replaces a version that was already waiting, whose files are deleted next.
      const waiting = { ...latest, pending: next }
      this.records.put(waiting)
      await this.removeOldFiles(waiting)
      this.around.changed()
      return { activated: false, ...reviewOf(waiting, next) }
    })
  }

  review(installationId: string): PendingExtension {
    const extension = this.records.find(installationId)
    if (!extension.pending) throw new Error('There is nothing to review.')
    return reviewOf(extension, extension.pending)
  }
  approve(installationId: string, digest: string): Promise<StoredExtension> {
    return this.inTurn(async () => {
      const extension = this.records.find(installationId)
      const { pending } = extension
      // The digest is that of the review which the person saw. If another package has taken its
      // place since, or none waits any more, approval fails.
      if (pending?.digest !== digest) throw new Error('This package has changed. Review it again.')
      if (isIncompatible(pending.manifest))
        throw new Error(`This extension requires Orvo ${pending.manifest.minOrvoVersion}.`)
      return this.activate(extension, pending, true)
    })
  }
  discard(installationId: string): Promise<void> {
    return this.inTurn(async () => {
      const extension = this.records.find(installationId)
      // Without an active version, nothing would be left, so the whole installation goes.
      if (!extension.active) return this.removeWhole(extension)
      // The linked folder still contains this version, so the person can still approve it.
      if (extension.pending?.linkedPath && extension.pending.linkedPath === extension.active.linkedPath)
        return
      const kept = this.records.change(installationId, { pending: null })
      await this.removeOldFiles(kept)
      this.around.changed()
    })
  }
  /**
   * Touches no files and therefore doesn't wait for its turn. It can run in the middle of `take`,
   * which reads the record again for that reason. Code and frames are stopped in both directions.
   */
  setEnabled(installationId: string, enabled: boolean): void {
    const { broken: _, ...extension } = this.records.find(installationId)
    this.records.put({ ...extension, enabled })
    this.around.stop(extension)
    this.around.changed()
  }
  unlink(installationId: string): Promise<void> {
    return this.inTurn(async () => {
      const { active, pending } = this.records.find(installationId)
      // Digest and manifest stay, so the stored files go on running as an ordinary installation.
      const unlinked = (version: StoredVersion | null) => {
        if (!version) return null
        const { linkedPath: _, ...rest } = version
        return rest
      }
      this.records.change(installationId, { active: unlinked(active), pending: unlinked(pending) })
      this.around.changed()
    })
  }
  uninstall(installationId: string): Promise<void> {
    return this.inTurn(() => this.removeWhole(this.records.find(installationId)))
  }
  removeStrayFiles(): Promise<void> {
    // Takes a turn of its own, so that files of a package which is just being stored aren't
    // mistaken for strays.
    return this.inTurn(async () => {
      const known = new Map(this.records.list().map(one => [one.installationId, one]))
      for (const name of await readdir(this.folder()).catch(() => [])) {
        const extension = known.get(name)
        if (extension) await this.removeOldFiles(extension)
        else await remove(join(this.folder(), name))
      }
    })
  }

  private async activate(extension: StoredExtension, next: StoredVersion, enabled: boolean) {
    const { broken: _, ...rest } = extension
    // Runs while the record still has the old version, so secrets are sorted out before the next
    // one can be called.
    this.around.beforeSwitch(extension, next)
    const changed: StoredExtension = {
      ...rest,
      active: next,
      pending: null,
      enabled,
      approved: [...new Set([next.digest, ...extension.approved])].slice(0, MAX_APPROVED),
    }
    this.records.put(changed)
    // Gets the old record, whose digest belongs to the code that still runs. Old files are deleted
    // only after that.
    this.around.stop(extension)
    await this.removeOldFiles(changed)
    this.around.changed()
    return changed
  }
  private async removeWhole(extension: StoredExtension): Promise<void> {
    // The record goes first, so no new call can start. If deleting the files fails at the end,
    // `removeStrayFiles` finds a folder without a record and tries again.
    this.records.delete(extension.installationId)
    this.around.stop(extension)
    this.around.forget(extension)
    this.around.changed()
    await remove(join(this.folder(), extension.installationId))
  }
  private async removeOldFiles({ active, installationId, pending }: StoredExtension): Promise<void> {
    const own = join(this.folder(), installationId)
    // A missing version gives undefined, which equals no file name.
    const kept = [active?.digest, pending?.digest]
    const names = await readdir(own).catch(() => [])
    const old = names.filter(name => !kept.includes(name))
    await Promise.all(old.map(name => remove(join(own, name))))
  }
  /** Runs one change after another. If two overlapped, one could delete files that the other has just stored. */
  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    // Work in a turn must not wait for `inTurn` itself, because it would wait for its own end.
    // `activate` and `removeWhole` are called within a turn and so don't ask for one.
    const done = this.last.then(work, work)
    // The caller gets the error through `done`, while the queue goes on without it.
    this.last = done.catch(() => {})
    return done
  }
}
