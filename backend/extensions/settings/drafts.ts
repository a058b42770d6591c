import { randomUUID } from 'node:crypto'
import { toErrorMessage } from '@shared/errors.ts'
import type { DraftEditKind, ExtensionSettingsDraft } from '@shared/extensions/settings.ts'
import type { Backend } from '../../service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import type { ExtensionRecords } from '../installations/stored-extension.ts'
import type { Manifest } from '../packages/manifest.ts'
import { applyEdits, type Edit, findMissing, readEdit, type WholeConfig } from './config-edits.ts'
import type { ConfigStore } from './config-store.ts'

interface Draft {
  id: string
  installationId: string
  /** Version of the extension and state of its settings when the person began to edit them. */
  base: string
  edits: Edit[]
}

const MAX_DRAFTS = 20

/**
 * Settings that the person is editing. A draft is a list of changes, so that these can be made again if the settings change
 * meanwhile.
 */
export class SettingsDrafts {
  private readonly drafts = new Map<string, Draft>()

  constructor(
    private readonly backend: Pick<Backend, 'database'>,
    private readonly records: ExtensionRecords,
    private readonly store: ConfigStore,
    private readonly committed: (installationId: string) => void,
  ) {}

  begin(installationId: string): string {
    const id = randomUUID()
    this.drafts.set(id, { id, installationId, base: this.baseOf(installationId), edits: [] })
    // If there are too many drafts, the one that wasn't used for longest is dropped. Pages that were closed without a notice
    // leave theirs behind.
    if (this.drafts.size > MAX_DRAFTS) this.drafts.delete(this.drafts.keys().next().value!)
    return id
  }
  /** Deletes secrets that the person has typed, if another version of the extension would send them somewhere else. */
  forgetSecrets(installationId: string, isKept: (scope: string, field: string) => boolean): void {
    for (const draft of this.drafts.values())
      if (draft.installationId === installationId)
        draft.edits = draft.edits.filter(
          ({ given, kind }) => kind !== 'stageSecret' || isKept(given.scope, given.key),
        )
  }
  drop(draftId: string): void {
    this.drafts.delete(draftId)
  }
  edit(draftId: string, kind: DraftEditKind, args: unknown): void {
    const draft = this.find(draftId)
    const edits = [...draft.edits, readEdit(kind, args, randomUUID())]
    // Makes the change once, because that throws if it isn't valid.
    applyEdits(this.store.read(draft.installationId), edits, this.manifestOf(draft.installationId))
    draft.edits = edits
  }
  /**
   * Makes the person's changes again, on top of the current settings. Those that no longer fit are dropped. Returns the reason
   * for the first of them.
   */
  rebase(draftId: string): string | null {
    const draft = this.find(draftId)
    const manifest = this.manifestOf(draft.installationId)
    const stored = this.store.read(draft.installationId)
    const kept: Edit[] = []
    let problem: string | null = null
    for (const edit of draft.edits) {
      try {
        applyEdits(stored, [...kept, edit], manifest)
        kept.push(edit)
      } catch (error) {
        // The change no longer fits, for example because the account was removed meanwhile.
        problem ??= toErrorMessage(error)
      }
    }
    draft.edits = kept
    draft.base = this.baseOf(draft.installationId)
    return problem
  }
  commit(draftId: string): void {
    const draft = this.find(draftId)
    if (draft.base !== this.baseOf(draft.installationId)) throw new Error('Stale settings')
    if (draft.edits.length) {
      this.store.write(draft.installationId, this.configOf(draftId))
      this.committed(draft.installationId)
    }
    this.drafts.delete(draftId)
  }
  missing(draftId: string): string | null {
    return findMissing(this.manifestOf(this.find(draftId).installationId), this.configOf(draftId))
  }
  /** Returns a draft for the page. Of a secret, the page only learns if it is set. */
  view(draftId: string): ExtensionSettingsDraft {
    const { installationId } = this.find(draftId)
    const { secrets, ...config } = this.configOf(draftId)
    const { links, permissions, pipelines, settings } = this.manifestOf(installationId)
    const canLink = permissions.projects && (links !== undefined || pipelines.length > 0)
    const areSet = (own: Record<string, string>) =>
      Object.fromEntries(Object.keys(own).map(field => [field, true]))
    return {
      draftId,
      schema: settings,
      config: {
        ...config,
        secrets: Object.fromEntries(Object.entries(secrets).map(([scope, own]) => [scope, areSet(own)])),
      },
      projects: canLink
        ? listProjects(this.backend.database.documents).map(({ id, name }) => ({ id, name }))
        : [],
    }
  }
  /** Returns the settings. If the person is editing them, that includes changes which aren't saved yet. */
  latestConfig(installationId: string): WholeConfig {
    const open = [...this.drafts.values()].findLast(draft => draft.installationId === installationId)
    return open ? this.configOf(open.id) : this.store.read(installationId)
  }

  private configOf(draftId: string): WholeConfig {
    const { edits, installationId } = this.find(draftId)
    return applyEdits(this.store.read(installationId), edits, this.manifestOf(installationId))
  }
  private find(draftId: string): Draft {
    const draft = this.drafts.get(draftId)
    if (!draft) throw new Error('These settings are no longer open.')
    // Moves the draft to the end of the list, because the first one is dropped when there are too many.
    this.drafts.delete(draftId)
    this.drafts.set(draftId, draft)
    return draft
  }
  private manifestOf(installationId: string): Manifest {
    const { active } = this.records.find(installationId)
    if (!active) throw new Error('NotInstalled')
    return active.manifest
  }
  private baseOf(installationId: string): string {
    return `${this.records.find(installationId).active?.digest} ${this.store.revision(installationId)}`
  }
}
