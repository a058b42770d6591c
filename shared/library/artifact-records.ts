import type { LibraryItemOrigin } from '../contract/library.ts'

// An artifact is a small website that an agent has written, with data of its own.

export interface ArtifactLookup {
  id: string
}
/** "global" selects artifacts without a known project. */
export type ArtifactScope = { kind: 'all' } | { kind: 'project'; projectId: string } | { kind: 'global' }

export interface LibraryArtifactSummary {
  id: string
  type: string
  title: string
  projectId: string | null
  /** Increases with every change of its files. */
  revision: number
  updatedAtMs: number
  fileCount: number
  totalBytes: number
  origin: LibraryItemOrigin
  /** Origins of other sites, such as "https://example.com", from which the person lets its page load. */
  allowedSites?: string[]
}
export interface LibraryArtifactFile {
  path: string
  size: number
  updatedAtMs: number
}
export interface ArtifactFileWrite {
  path: string
  content: string
  encoding: 'utf8' | 'base64'
}

export type RecentArtifact = Pick<
  LibraryArtifactSummary,
  'id' | 'type' | 'title' | 'updatedAtMs' | 'projectId'
>
export interface LibraryOverviewGroup {
  projectId: string | null
  countsByKind: Record<string, number>
  /** Newest first. */
  recent: RecentArtifact[]
}

export type ArtifactDataWriter =
  | { kind: 'page'; clientId?: string }
  | { kind: 'user' }
  | { kind: 'thread'; threadId: string }
export type ArtifactDocData = Record<string, unknown>

export interface ArtifactDataDoc {
  id: string
  data: ArtifactDocData
  createdAtMs: number
  updatedAtMs: number
  updatedBy: ArtifactDataWriter
}
export interface ArtifactDataCollection {
  name: string
  count: number
}
export type ArtifactDataOp =
  /** Without an id the document gets a new one. */
  | { op: 'set'; collection: string; id?: string; data: ArtifactDocData }
  | { op: 'update'; collection: string; id: string; patch: ArtifactDocData }
  | { op: 'delete'; collection: string; id: string }
  /** Removes all documents. */
  | { op: 'clear'; collection: string }
  /** Removes the collection itself. */
  | { op: 'drop'; collection: string }

export interface ArtifactDataClause {
  /** "id", "createdAtMs", "updatedAtMs", or a field of the data, such as "address.city". */
  field: string
  op: string
  value: unknown
}
export interface ArtifactDataQuery {
  where?: ArtifactDataClause[]
  orderBy?: { field: string; direction?: string }
  limit?: number
  /** Continues an earlier query: the value of `next` in its result. */
  after?: string
}
export interface ArtifactDataPage {
  docs: ArtifactDataDoc[]
  next: string | null
}
export interface ArtifactDataWriteResult {
  /** Increases with every write to the artifact's data. */
  seq: number
  docs: ArtifactDataDoc[]
}
export interface ArtifactDataChange {
  id: string
  collection: string
  /** The collection was cleared before these changes. */
  cleared: boolean
  changes: { docId: string; doc: ArtifactDataDoc | null }[]
  seq: number
  writer: ArtifactDataWriter
}
