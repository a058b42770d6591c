/*
 * Joins the parts that store, run and show extensions, and decides when an extension's code may be
 * called. A call goes through `run`, which checks that the extension is enabled, lists the call in
 * `calls` while it lasts and hands it to the runner under a key of installation and digest.
 * Requests that come back from that code are matched to the same key and answered according to
 * `calls`. Changes to records or settings end in `follow`, which brings schedules, pipelines,
 * watched folders and frames in line with the present state.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { toErrorMessage } from '@shared/errors.ts'
import type { InstalledExtension } from '@shared/extensions/installed.ts'
import type { UnavailableReason } from '@shared/extensions/pipelines.ts'
import { explainFolder } from '../explain-folder.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { ExtensionInbox } from './events/inbox.ts'
import { Schedules } from './events/schedules.ts'
import { FrameSessions } from './frames/frame-sessions.ts'
import { describeExtension, isEnabled, needsSetup } from './installations/describe-extension.ts'
import { asksForMore, Installations } from './installations/installations.ts'
import { canLinkFolders, LinkedFolders, stampFolder } from './installations/linked-folders.ts'
import {
  type ActiveExtension,
  ExtensionRecords,
  type StoredExtension,
} from './installations/stored-extension.ts'
import { readFolder } from './packages/read-folder.ts'
import { Pipelines } from './pipelines/pipelines.ts'
import { Diagnostics } from './running/diagnostics.ts'
import { ExtensionEndedError, ExtensionRunner } from './running/extension-runner.ts'
import { ExtensionStorage } from './running/extension-storage.ts'
import { answerExtension, type AroundServices } from './running/offered-services.ts'
import { ConfigStore, keptSecrets } from './settings/config-store.ts'
import { SettingsDrafts } from './settings/drafts.ts'

/** If an extension has to be killed this often within ten minutes, it is turned off. */
const MAX_ENDED = 3

/**
 * Why an extension's code is called. That decides what it may do meanwhile: only after a command by the person, it can open a
 * pane, for example.
 */
type CallKind = 'commands' | 'lookups' | 'pipelines' | 'request' | 'schedules' | 'validate'

/**
 * Thrown inside the queue of `installations.take` when a folder is no longer linked. `readLinked`
 * skips the extension then, so that this never shows up as a link error.
 */
class UnlinkedError extends Error {}

/** Returns a text for one version of an extension. The code of one version must never answer for another. */
const keyOf = ({ active, installationId }: ActiveExtension) => `${installationId}/${active.digest}`

export class ExtensionHost {
  readonly records: ExtensionRecords
  readonly config: ConfigStore
  readonly drafts: SettingsDrafts
  readonly installations: Installations
  readonly frames: FrameSessions
  readonly inbox: ExtensionInbox
  readonly diagnostics: Diagnostics
  readonly schedules: Schedules
  readonly pipelines: Pipelines
  private readonly runner: ExtensionRunner
  private readonly offered: AroundServices
  private readonly storage: ExtensionStorage
  private readonly linked: LinkedFolders
  /**
   * Why an installation's linked folder couldn't be read, by installation id. No entry means that
   * there is nothing to report.
   */
  private readonly linkErrors = new Map<string, string>()
  /** For extensions that are read from a folder (linked), the state of the folder when it was last read. */
  private readonly linkStamps = new Map<string, string>()
  /**
   * JSON of the paths that are watched now. The empty text differs even from an empty list, which
   * gives `[]`, so the first call of `follow` always passes its paths on.
   */
  private followed = ''
  /**
   * Reasons noted while an extension's code ran. They are deleted before pipelines are asked
   * again, so that an old reason doesn't outlive a new attempt.
   */
  private readonly problems = new Map<string, UnavailableReason>()
  /**
   * Calls that are running now, with one entry per call, so an extension can be listed several
   * times. `hasOpened` marks a command that has been used up by `takeCommand`.
   */
  private readonly calls: { installationId: string; kind: CallKind; hasOpened?: boolean }[] = []
  private begun: Promise<void> | undefined

  /**
   * Some callbacks refer to fields that are assigned further down, such as `pipelines` in the one
   * for drafts. That works only as long as none of them is called during construction.
   */
  constructor(private readonly backend: Backend) {
    this.records = new ExtensionRecords(backend)
    this.config = new ConfigStore(backend)
    this.drafts = new SettingsDrafts(backend, this.records, this.config, id => {
      this.pipelines.forgetAge(id)
      this.changed()
    })
    this.diagnostics = new Diagnostics(id => backend.emit('extensions:diagnostics', id))
    this.inbox = new ExtensionInbox(backend)
    this.frames = new FrameSessions(
      (token, { draftId }) => {
        // A draft of settings ends with the frame that belongs to it.
        if (draftId) this.drafts.drop(draftId)
        backend.emit('extensions:frame-closed', { token })
      },
      installationId => backend.emit('extensions:frames-revoked', { installationId }),
    )
    this.installations = new Installations(() => join(backend.folder, 'extensions'), this.records, {
      stop: extension => this.stop(extension),
      beforeSwitch: ({ active, installationId }, next) => {
        if (!active) return
        // Saved settings and open drafts get the same test, so that a secret which isn't kept for
        // the next version doesn't survive in one of them.
        const isKept = keptSecrets(active.manifest, next.manifest)
        this.config.forgetMovedSecrets(installationId, isKept)
        this.drafts.forgetSecrets(installationId, isKept)
      },
      forget: extension => this.forget(extension),
      changed: () => this.changed(),
    })
    this.storage = new ExtensionStorage(backend)
    this.offered = {
      backend,
      storage: this.storage,
      diagnostics: this.diagnostics,
      inbox: this.inbox,
      // While settings are being edited, the extension gets those that the person has typed, even if they aren't saved yet.
      configOf: id =>
        this.isCalled(id, 'lookups', 'validate') ? this.drafts.latestConfig(id) : this.config.read(id),
      // Stays true as long as a command runs, even if `takeCommand` has already used it up.
      isCommanded: id => this.isCalled(id, 'commands'),
      // Uses up one running command of the extension. While two commands run, the first two calls
      // return true and the third returns false.
      takeCommand: id => {
        const command = this.calls.find(
          one => one.installationId === id && one.kind === 'commands' && !one.hasOpened,
        )
        if (command) command.hasOpened = true
        return command !== undefined
      },
      noteProblem: (id, reason) => this.problems.set(id, reason),
    }
    this.runner = new ExtensionRunner(
      async key => {
        // Throws if another version has become active since the key was made, so the new version's
        // program is never loaded under the old key.
        const extension = this.owner(key)
        const { main } = extension.active.manifest
        if (!main) throw new Error('This extension has no program.')
        return readFile(join(this.installations.filesOf(extension, extension.active), main), 'utf8')
      },
      async ({ args, key, name }) => answerExtension(this.offered, this.owner(key), name, args),
    )
    this.schedules = new Schedules(
      backend,
      (installationId, id) =>
        this.run(installationId, 'schedules', id, { links: this.linksOf(installationId) }),
      id => backend.emit('extensions:diagnostics', id),
    )
    this.pipelines = new Pipelines({
      list: () => this.working(),
      linksOf: id => this.linksOf(id),
      ask: (id, channel, links) => {
        this.problems.delete(id)
        return this.run(id, 'pipelines', channel, { links })
      },
      problemOf: id => this.problems.get(id),
      changed: revision => backend.emit('pipelines:changed', { revision }),
    })
    this.linked = new LinkedFolders(() => void this.readLinked())
    // Before `begin`, changed settings are ignored here, because `begin` reads them itself.
    backend.onEvent('settings:changed', () => this.begun && this.follow())
  }

  /**
   * Starts what extensions need, such as schedules. Called when it is first needed, so that people without extensions pay nothing
   * for it.
   */
  begin(): Promise<void> {
    // The promise is kept at once, so callers that overlap share one start and wait for the same
    // result.
    return (this.begun ??= (async () => {
      // If old files can't be deleted, that does no harm, because nothing runs from them.
      await this.installations.removeStrayFiles().catch(() => {})
      this.follow()
    })())
  }
  close(): void {
    this.schedules.close()
    this.pipelines.close()
    this.linked.close()
    this.runner.close()
    this.storage.close()
  }

  list(): InstalledExtension[] {
    return this.records.list().map(one => this.describe(one))
  }
  describe(extension: StoredExtension): InstalledExtension {
    const { installationId } = extension
    return describeExtension(extension, this.config.read(installationId), this.linkErrors.get(installationId))
  }
  /** Returns an extension if it may run. Otherwise, throws with the reason. */
  enabled(extension: StoredExtension | undefined): ActiveExtension {
    // The order decides which reason is given: no approved version first, then the switch for all
    // extensions, then the extension's own status.
    if (!extension?.active) throw new Error('NotInstalled')
    if (!this.areOn()) throw new Error('Disabled')
    if (isEnabled(extension)) return extension
    // Approval has been checked above, so only broken, incompatible and disabled are left here.
    const { kind } = this.describe(extension).status
    throw new Error(kind === 'broken' ? 'Broken' : kind === 'incompatible' ? 'Incompatible' : 'Disabled')
  }
  /**
   * The check comes before the call is listed, so a refused call leaves no entry and doesn't count
   * as a failure. Errors of the extension's code are noted and still reach the caller.
   */
  async run(installationId: string, kind: CallKind, name: string, ...args: unknown[]): Promise<unknown> {
    const extension = this.enabled(this.records.find(installationId))
    // This very object is looked up again in `finally`. If two equal calls overlap, each removes
    // its own entry and not the other's.
    const call = { installationId, kind }
    this.calls.push(call)
    try {
      return await this.runner.call(keyOf(extension), kind, name, ...args)
    } catch (error) {
      // A schedule called `daily` gives "schedules daily: …". A request has an empty name and
      // gives "request: …".
      this.noteFailure(extension, `${kind}${name && ` ${name}`}: ${toErrorMessage(error)}`, error)
      throw error
    } finally {
      this.calls.splice(this.calls.indexOf(call), 1)
    }
  }

  private owner(key: string): ActiveExtension {
    // A key is the installation id, a slash and the digest, so the id ends before the first slash.
    const extension = this.enabled(this.records.find(key.slice(0, key.indexOf('/'))))
    // Code of an old version may still be running after an update. Its requests are refused
    // instead of being answered with the rights of the new version.
    if (keyOf(extension) !== key) throw new Error('Another version of this extension runs now.')
    return extension
  }
  private isCalled(installationId: string, ...kinds: CallKind[]): boolean {
    return this.calls.some(one => one.installationId === installationId && kinds.includes(one.kind))
  }
  private noteFailure({ installationId }: ActiveExtension, message: string, error: unknown): void {
    const ended = this.diagnostics.failed(installationId, message, error instanceof ExtensionEndedError)
    // With `MAX_ENDED` at 3, counts of 1 and 2 end here. The extension may also have been
    // uninstalled while its call was running, and then there is no record to change.
    if (ended < MAX_ENDED || !this.isInstalled(installationId)) return
    this.diagnostics.forgive(installationId)
    // `broken` makes `isEnabled` false, so further calls are refused until `setEnabled` or a new
    // activation removes it.
    this.stop(this.records.change(installationId, { broken: toErrorMessage(error) }))
    this.changed()
  }
  private isInstalled(installationId: string): boolean {
    return this.records.list().some(one => one.installationId === installationId)
  }
  private stop({ active, installationId }: StoredExtension): void {
    // Has to be the same text as `keyOf` returns, or the runner is given a key that it doesn't
    // know. Without an active version, there is no code to stop.
    if (active) this.runner.stop(`${installationId}/${active.digest}`)
    this.frames.revoke(installationId)
  }
  /**
   * Deletes what is kept by installation id outside of the record. A new map or store with such
   * data needs a line here, too.
   */
  private forget({ installationId }: StoredExtension): void {
    this.config.delete(installationId)
    this.inbox.forget(installationId)
    this.schedules.forget(installationId)
    this.diagnostics.forget(installationId)
    this.linkErrors.delete(installationId)
    this.linkStamps.delete(installationId)
    this.problems.delete(installationId)
    this.storage.forget(installationId)
  }
  changed(): void {
    this.backend.emit('extensions:changed', this.list())
    this.follow()
  }

  /** Returns how an extension's records belong to projects. Empty if it may not know the projects. */
  private linksOf(installationId: string) {
    // Only the active version counts. Permissions of a version that still waits for approval give
    // nothing.
    const isAllowed = this.records.find(installationId).active?.manifest.permissions.projects
    return isAllowed ? this.config.read(installationId).links : []
  }
  private areOn(): boolean {
    return !!readSettings(this.backend.database.documents).extensionsEnabled
  }
  /**
   * Extensions that work on their own, without being opened. They have to be set up, while
   * `enabled` doesn't ask for that.
   */
  private working(): ActiveExtension[] {
    if (!this.areOn()) return []
    return this.records
      .list()
      .filter(isEnabled)
      .filter(one => !needsSetup(one, this.config.read(one.installationId)))
  }
  private follow(): void {
    const settings = readSettings(this.backend.database.documents)
    const { extensionsEnabled, pipelinesRail } = settings
    this.schedules.follow(this.working())
    this.pipelines.follow(!!extensionsEnabled && !!pipelinesRail)
    // An extension without a linked folder gives an empty list, which `flatMap` drops.
    const linked = this.records.list().flatMap(({ active, pending }) => (active ?? pending)?.linkedPath ?? [])
    const paths = extensionsEnabled && canLinkFolders(settings) ? linked : []
    // Without this comparison, each change that `readLinked` reports would come back here and
    // start another reading.
    if (this.followed !== JSON.stringify(paths)) {
      this.followed = JSON.stringify(paths)
      void this.linked.follow(paths)
      // Reads the folders now, because they may have changed while nobody watched them.
      if (paths.length) void this.readLinked()
    }
    if (extensionsEnabled) return
    this.frames.revokeAll()
    this.runner.close()
  }
  /** Reads linked folders again that have changed since the last time. */
  private async readLinked(): Promise<void> {
    // Checked again, because a notice from the watcher can arrive after the settings were changed.
    if (!canLinkFolders(readSettings(this.backend.database.documents))) return
    for (const { active, installationId, pending } of this.records.list()) {
      const path = (pending ?? active)?.linkedPath
      if (path === undefined) continue
      try {
        // The path is part of the stamp, so linking another folder counts as a change even if both
        // folders have the same state. The stamp is taken before reading, so a change during the
        // reading is noticed next time.
        const stamp = `${path}\n${await stampFolder(path)}`
        if (this.linkStamps.get(installationId) === stamp) continue
        // Kept to tell a newly found package from one that was already waiting, so that the person
        // isn't told twice about it.
        const before = pending?.digest
        const taken = await this.installations.take(() => {
          // The person may have removed the link to the folder while this waited for its turn.
          if (!this.isLinked(installationId, path)) throw new UnlinkedError()
          return readFolder(path)
        }, path)
        this.linkStamps.set(installationId, stamp)
        this.tellLinkError(installationId, undefined)
        if (taken.activated || !active || taken.review.reviewDigest === before) continue
        // A version can also wait because it is incompatible. If it wants no further rights, no
        // review is announced.
        if (asksForMore(this.records.find(installationId), this.records.find(installationId).pending!))
          this.backend.emit('extensions:linked-review', { installationId })
      } catch (error) {
        if (error instanceof UnlinkedError) continue
        // Without a stamp, the next reading tries again even if the folder hasn't changed.
        this.linkStamps.delete(installationId)
        this.tellLinkError(installationId, explainFolder(path) ?? toErrorMessage(error))
      }
    }
  }
  /**
   * Also false if the extension itself has been removed meanwhile.
   */
  private isLinked(id: string, path: string): boolean {
    const extension = this.records.list().find(({ installationId }) => installationId === id)
    return (extension?.pending ?? extension?.active)?.linkedPath === path
  }
  private tellLinkError(installationId: string, message: string | undefined): void {
    // The same message again changes nothing, so repeated failures don't announce a new list each
    // time.
    if (this.linkErrors.get(installationId) === message) return
    if (message === undefined) this.linkErrors.delete(installationId)
    else this.linkErrors.set(installationId, message)
    this.changed()
  }
}
