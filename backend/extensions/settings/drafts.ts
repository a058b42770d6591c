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
  /** Version and revision of the settings that the draft started from. */
  base: string
  edits: Edit[]
}

const MAX_DRAFTS = 20

/** Settings that are being edited. A draft is a list of edits, which can be applied again to newer settings. */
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
    // Pages that closed without a notice leave their drafts behind.
    if (this.drafts.size > MAX_DRAFTS) this.drafts.delete(this.drafts.keys().next().value!)
    return id
  }
  /** Deletes typed secrets that another version would send elsewhere. */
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
    // Throws if the edit isn't valid.
    applyEdits(this.store.read(draft.installationId), edits, this.manifestOf(draft.installationId))
    draft.edits = edits
  }
  /**
   * Applies the edits to the current settings. Those that no longer fit are dropped, and the reason for the first is returned.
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
        // For example, the account was removed meanwhile.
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
  /** The draft for the page, which learns only whether a secret is set. */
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
  /** The settings including unsaved edits, while the person edits them. */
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
    // Moves the draft to the end, because the least recently used one is dropped first.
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
