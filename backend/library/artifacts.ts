import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { LibraryChange, LibraryItemOrigin } from '@shared/contract/library.ts'
import { isArtifactId } from '@shared/library/artifact-paths.ts'
import type {
  ArtifactDataWriter,
  ArtifactScope,
  LibraryArtifactFile,
  LibraryArtifactSummary,
  LibraryOverviewGroup,
} from '@shared/library/artifact-records.ts'
import { groupLibraryArtifacts } from '@shared/library/group-artifacts.ts'
import type { Backend } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { ArtifactFiles, type FileChange, type PendingFile } from './artifact-files.ts'

const MAX_TITLE = 200
const START_PAGE = 'index.html'

const noArtifact = (): Error => new Error('Not found: this artifact no longer exists.')

interface Row {
  body: string
  pending: string | null
}
const newestFirst = (one: LibraryArtifactSummary, other: LibraryArtifactSummary) =>
  other.updatedAtMs - one.updatedAtMs || (one.id < other.id ? 1 : -1)

function readTitle(title: unknown): string {
  const text = typeof title === 'string' ? title.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE) : ''
  if (!text) throw new Error('An artifact needs a title.')
  return text
}

/** Artifacts are small web pages that agents have written. Each has a record in the database, and files. */
export class Artifacts {
  private readonly files: ArtifactFiles

  constructor(private readonly backend: Pick<Backend, 'database' | 'emit' | 'folder'>) {
    this.files = new ArtifactFiles(join(backend.folder, 'library', 'artifacts'))
  }
  private get sql() {
    return this.backend.database.sql
  }

  private read(id: unknown): LibraryArtifactSummary {
    const row = isArtifactId(id)
      ? (this.sql.prepare('SELECT body, pending FROM artifact WHERE id = ?').get(id) as Row | undefined)
      : undefined
    if (!row) throw noArtifact()
    const summary = JSON.parse(row.body) as LibraryArtifactSummary
    return row.pending ? this.settle(summary, JSON.parse(row.pending) as PendingFile[]) : summary
  }
  private put(summary: LibraryArtifactSummary, pending: readonly PendingFile[] = []): void {
    this.sql
      .prepare(
        `INSERT INTO artifact (id, body, pending) VALUES (?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET body = excluded.body, pending = excluded.pending`,
      )
      .run(summary.id, JSON.stringify(summary), pending.length ? JSON.stringify(pending) : null)
  }
  /** Completes a change of files. Once the artifact's record names the new files, even a crash can't undo the change. */
  private settle(known: LibraryArtifactSummary, pending: readonly PendingFile[]): LibraryArtifactSummary {
    this.files.settle(known.id, pending)
    const files = this.files.list(known.id)
    const totalBytes = files.reduce((sum, { size }) => sum + size, 0)
    const summary = { ...known, fileCount: files.length, totalBytes }
    this.put(summary)
    return summary
  }
  private tell(
    { id, projectId, revision }: LibraryArtifactSummary,
    change: Partial<LibraryChange> & Pick<LibraryChange, 'kind'>,
    previousProjectId = projectId,
  ): void {
    this.backend.emit('library:artifacts-changed', {
      id,
      contentChanged: false,
      viaDataApi: false,
      revision,
      scope: { projectId, previousProjectId },
      ...change,
    })
  }

  get(id: string): LibraryArtifactSummary {
    return this.read(id)
  }
  list(scope: ArtifactScope): LibraryArtifactSummary[] {
    const rows = this.sql.prepare('SELECT body FROM artifact').pluck().all() as string[]
    const known = new Set(listProjects(this.backend.database.documents).map(({ id }) => id))
    return rows
      .map(body => JSON.parse(body) as LibraryArtifactSummary)
      .filter(({ projectId }) => {
        if (scope.kind === 'project') return projectId === scope.projectId
        return scope.kind === 'all' || projectId === null || !known.has(projectId)
      })
      .toSorted(newestFirst)
  }
  overview(scope: ArtifactScope, recentLimit: number): LibraryOverviewGroup[] {
    const projects = new Set(listProjects(this.backend.database.documents).map(({ id }) => id))
    return groupLibraryArtifacts(this.list(scope), projects, recentLimit)
  }
  listFiles(id: string): LibraryArtifactFile[] {
    return this.files.list(this.read(id).id)
  }
  resolve(id: string, path: string): string {
    const found = this.files.find(this.read(id).id, path)
    if (!found) throw new Error(`Not found: the artifact has no file "${path}".`)
    return found
  }

  create(
    fields: { title: unknown; projectId: string | null; origin: LibraryItemOrigin },
    changes: readonly FileChange[],
  ): LibraryArtifactSummary {
    if (!changes.some(({ path }) => path === START_PAGE))
      throw new Error(`An artifact begins with its ${START_PAGE}, and that is missing.`)
    const summary: LibraryArtifactSummary = {
      id: randomUUID(),
      type: 'webPage',
      ...fields,
      title: readTitle(fields.title),
      revision: 0,
      updatedAtMs: 0,
      fileCount: 0,
      totalBytes: 0,
    }
    const made = this.change(summary, changes)
    this.tell(made, { kind: 'created', contentChanged: true })
    return made
  }
  rename(id: string, title: unknown): LibraryArtifactSummary {
    const summary = { ...this.read(id), title: readTitle(title), updatedAtMs: Date.now() }
    this.put(summary)
    this.tell(summary, { kind: 'updated' })
    return summary
  }
  write(
    id: string,
    changes: readonly FileChange[],
    { baseRevision, writer }: { baseRevision?: number; writer: ArtifactDataWriter },
  ): LibraryArtifactSummary {
    const known = this.read(id)
    if (baseRevision !== undefined && baseRevision !== known.revision)
      throw new Error(
        `Revision conflict: the artifact is at revision ${known.revision} by now, not at ${baseRevision}.`,
      )
    const summary = this.change(known, changes)
    const { revision } = summary
    this.backend.emit('library:artifact-files-written', {
      id,
      revision,
      paths: changes.map(({ path }) => path),
      writer,
    })
    this.tell(summary, { kind: 'updated', contentChanged: true, viaDataApi: writer.kind === 'page' })
    return summary
  }
  private change(known: LibraryArtifactSummary, changes: readonly FileChange[]): LibraryArtifactSummary {
    const { id } = known
    const now = { ...known, revision: known.revision + 1, updatedAtMs: Date.now() }
    let pending: PendingFile[]
    try {
      pending = this.files.prepare(id, changes)
      this.put(now, pending)
    } catch (error) {
      this.files.abandon(id)
      throw error
    }
    return this.settle(now, pending)
  }

  allowSite(id: string, site: string): void {
    if (!/^https?:/.test(site) || new URL(site).origin !== site) throw new Error(`"${site}" is no site.`)
    const { allowedSites = [], ...known } = this.read(id)
    const summary = { ...known, allowedSites: [...new Set([...allowedSites, site])] }
    this.put(summary)
    // Open pages load again, this time with what they need from the site.
    this.tell(summary, { kind: 'updated', contentChanged: true })
  }
  move(id: string, projectId: string | null): void {
    const before = this.read(id)
    if (before.projectId === projectId) return
    const summary = { ...before, projectId }
    this.put(summary)
    this.tell(summary, { kind: 'moved' }, before.projectId)
  }
  delete(id: string): void {
    const summary = this.read(id)
    // Deletes the record first. If there is a crash after that, only unused files are left. A record without its files would do
    // harm.
    this.backend.database.transaction(() => {
      this.sql.prepare('DELETE FROM artifact_doc WHERE artifact = ?').run(id)
      this.sql.prepare('DELETE FROM artifact_collection WHERE artifact = ?').run(id)
      this.sql.prepare('DELETE FROM artifact WHERE id = ?').run(id)
    })
    this.tell(summary, { kind: 'deleted', contentChanged: true })
    this.files.remove(id)
  }
}
