import type {
  ArtifactDataChange,
  ArtifactDataCollection,
  ArtifactDataDoc,
  ArtifactDataOp,
  ArtifactDataPage,
  ArtifactDataQuery,
  ArtifactDataWriteResult,
  ArtifactDataWriter,
  ArtifactFileWrite,
  ArtifactLookup,
  ArtifactScope,
  LibraryArtifactFile,
  LibraryArtifactSummary,
  LibraryOverviewGroup,
} from '../library/artifact-records.ts'
import type { Command } from './define.ts'
import type { ScreenshotCaptureMode } from './screenshots.ts'
import type { AppDataChange, LibraryItem } from './workspace.ts'

export interface ScreenshotDraft {
  id: string
  path: string
  name: string
  mimeType: string
  size: number
  width: number
  height: number
  captureMode: string
}
export type LibraryItemOrigin =
  | { kind: 'manual' }
  | { kind: 'task'; projectId: string; taskId: string; number: number }
  | {
      kind: 'aiThread'
      threadId: string
      provider: string
      cwd: string
      projectRootPath: string | null
      label: string
    }

export interface LibraryChange {
  id: string
  kind: 'created' | 'updated' | 'moved' | 'deleted'
  contentChanged: boolean
  /** The artifact's own page made the change, so it needn't be reloaded. */
  viaDataApi: boolean
  revision: number
  scope: { projectId: string | null; previousProjectId: string | null }
}

export interface LibraryCommands {
  save_annotated_screenshot: Command<
    { mode: ScreenshotCaptureMode; name: string; dataBase64: string; width: number; height: number },
    ScreenshotDraft
  >
  save_library_screenshot: Command<
    { draft: ScreenshotDraft; projectId: string | null; origin: LibraryItemOrigin },
    AppDataChange
  >
  /** Items are images. The commands for artifacts follow below. */
  list_library_items: Command<{ projectId: string | null; filter?: { type?: string } | null }, LibraryItem[]>
  export_library_item_file: Command<{ itemId: string; destinationPath: string }, null>
  /** Items of projects that don't exist any more. */
  count_orphan_library_items: Command<null, number>
  cleanup_orphan_library_items: Command<null, { data: AppDataChange; removedCount: number }>

  list_library_artifacts: Command<{ scope: ArtifactScope }, LibraryArtifactSummary[]>
  get_library_artifact_overview: Command<
    { scope: ArtifactScope; recentLimit: number },
    LibraryOverviewGroup[]
  >
  /** This command and the following ones fail with "Not found…" if the artifact doesn't exist. */
  get_library_artifact: Command<ArtifactLookup, LibraryArtifactSummary>
  move_library_artifact: Command<ArtifactLookup & { projectId: string | null }, null>
  delete_library_artifact: Command<ArtifactLookup, null>
  resolve_library_artifact_file: Command<ArtifactLookup & { path: string }, string>
  list_library_artifact_files: Command<ArtifactLookup, LibraryArtifactFile[]>
  /** Fails with "Revision conflict…" if the artifact has changed since `baseRevision`. */
  write_library_artifact_files: Command<
    ArtifactLookup & {
      writes?: ArtifactFileWrite[]
      removals?: string[]
      baseRevision?: number
      writer: ArtifactDataWriter
    },
    LibraryArtifactSummary
  >

  /** Lets the artifact's page load from another site. */
  allow_library_artifact_site: Command<ArtifactLookup & { site: string }, null>

  artifact_data_collections: Command<ArtifactLookup, ArtifactDataCollection[]>
  /** With `register`, the collection is listed even while it is empty. */
  artifact_data_get: Command<
    ArtifactLookup & { collection: string; docId: string; register?: boolean },
    ArtifactDataDoc | null
  >
  artifact_data_query: Command<
    ArtifactLookup & { collection: string; query?: ArtifactDataQuery; register?: boolean },
    ArtifactDataPage
  >
  /** Either all operations succeed, or nothing is changed. */
  artifact_data_write: Command<
    ArtifactLookup & { ops: ArtifactDataOp[]; writer: ArtifactDataWriter },
    ArtifactDataWriteResult
  >
  export_library_artifact_data: Command<ArtifactLookup & { path: string }, null>
}

export interface LibraryEvents {
  'library:artifacts-changed': LibraryChange
  'library:artifact-data-changed': ArtifactDataChange
  'library:artifact-files-written': {
    id: string
    revision: number
    paths: string[]
    writer: ArtifactDataWriter
  }
  /** An agent wants to show the artifact to the person. */
  'library:artifact-open-requested': { artifactId: string }
}
