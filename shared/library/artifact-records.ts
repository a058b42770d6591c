import type { LibraryItemOrigin } from '../contract/library.ts'

// An artifact is a small web site that an agent has written and that keeps data of its own.

export interface ArtifactLookup {
  id: string
}
/** Which of them: "global" are those that belong to no known project. */
export type ArtifactScope = { kind: 'all' } | { kind: 'project'; projectId: string } | { kind: 'global' }

export interface LibraryArtifactSummary {
  id: string
  type: string
  title: string
  projectId: string | null
  /** Rises with every change of its files. */
  revision: number
  updatedAtMs: number
  fileCount: number
  totalBytes: number
  origin: LibraryItemOrigin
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
/** What a project has. */
export interface LibraryOverviewGroup {
  projectId: string | null
  /** By their type. */
  countsByKind: Record<string, number>
  /** The newest first. */
  recent: RecentArtifact[]
}

export type ArtifactDataWriter =
  | { kind: 'page'; clientId?: string }
  | { kind: 'user' }
  | { kind: 'thread'; threadId: string }
export type ArtifactDocData = Record<string, unknown>

/** One document of a collection. */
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
  /** Removes every document. */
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
  /** `next` of the page before. */
  after?: string
}
export interface ArtifactDataPage {
  docs: ArtifactDataDoc[]
  next: string | null
}
export interface ArtifactDataWriteResult {
  /** Rises with every write to this artifact's data. */
  seq: number
  docs: ArtifactDataDoc[]
}
export interface ArtifactDataChange {
  id: string
  collection: string
  /** All that was there before the changes is gone. */
  cleared: boolean
  changes: { docId: string; doc: ArtifactDataDoc | null }[]
  seq: number
  writer: ArtifactDataWriter
}
