/*
 * Keeps the records of installed extensions as documents in the database, one for each
 * installation id. ExtensionRecords holds no copy of its own, so each call reads or writes the
 * database directly.
 */
import type { Backend } from '../../service.ts'
import type { Manifest } from '../packages/manifest.ts'

export interface StoredVersion {
  digest: string
  manifest: Manifest
  linkedPath?: string
}
export interface StoredExtension {
  installationId: string
  extensionId: string
  /** The version that runs. Null until the person has approved one. */
  active: StoredVersion | null
  pending: StoredVersion | null
  enabled: boolean
  /** Digests of packages that the person has approved. These can be installed again without asking. */
  approved: string[]
  broken?: string
  isSetUp?: boolean
}
/**
 * An extension whose active version is known to be there, so code that takes this type needs no
 * null check.
 */
export type ActiveExtension = StoredExtension & { active: StoredVersion }

const KIND = 'extension'

export class ExtensionRecords {
  constructor(private readonly backend: Pick<Backend, 'database'>) {}

  list(): StoredExtension[] {
    return this.backend.database.documents.list<StoredExtension>(KIND)
  }
  /**
   * Throws for an unknown id, while named returns undefined. So change also throws for a removed
   * extension and doesn't create it again.
   */
  find(installationId: string): StoredExtension {
    const known = this.backend.database.documents.get<StoredExtension>(KIND, installationId)
    if (!known) throw new Error('This extension is no longer installed.')
    return known
  }
  named(extensionId: string): StoredExtension | undefined {
    return this.list().find(one => one.extensionId === extensionId)
  }
  put(extension: StoredExtension): void {
    this.backend.database.documents.put(KIND, extension.installationId, extension)
  }
  /**
   * Merges only the top level: a new active version replaces the old one whole. The fields must
   * not hold another installationId, because put stores the record under the id of the merged
   * result.
   */
  change(installationId: string, fields: Partial<StoredExtension>): StoredExtension {
    const changed = { ...this.find(installationId), ...fields }
    this.put(changed)
    return changed
  }
  delete(installationId: string): void {
    this.backend.database.documents.delete(KIND, installationId)
  }
}
