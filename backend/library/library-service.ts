import type { Backend, Service } from '../service.ts'
import { ArtifactData } from './artifact-data.ts'
import { type ArtifactAsker, createArtifactTools } from './artifact-tools.ts'
import { Artifacts } from './artifacts.ts'
import { createItemHandlers } from './library-items.ts'
import type { AgentTool } from '../ai/tools/tool-server.ts'

export function createLibraryService(backend: Backend): Service & {
  createTools: (
    describeAsker: (threadId: string) => ArtifactAsker,
    pageTools: readonly AgentTool[],
  ) => AgentTool[]
} {
  const artifacts = new Artifacts(backend)
  const data = new ArtifactData(backend, artifacts)
  return {
    createTools(describeAsker, pageTools) {
      const show = (artifactId: string) => backend.emit('library:artifact-open-requested', { artifactId })
      return createArtifactTools(artifacts, data, describeAsker, show, pageTools)
    },
    handlers: {
      ...createItemHandlers(backend),
      list_library_artifacts: ({ scope }) => artifacts.list(scope),
      get_library_artifact_overview: ({ recentLimit, scope }) => artifacts.overview(scope, recentLimit),
      get_library_artifact: ({ id }) => artifacts.get(id),
      move_library_artifact({ id, projectId }) {
        artifacts.move(id, projectId)
        return null
      },
      delete_library_artifact({ id }) {
        artifacts.delete(id)
        return null
      },
      resolve_library_artifact_file: ({ id, path }) => artifacts.resolve(id, path),
      list_library_artifact_files: ({ id }) => artifacts.listFiles(id),
      write_library_artifact_files: ({ baseRevision, id, removals = [], writer, writes = [] }) =>
        artifacts.write(
          id,
          [
            ...writes.map(({ content, encoding, path }) => ({ path, bytes: Buffer.from(content, encoding) })),
            ...removals.map(path => ({ path, bytes: null })),
          ],
          { baseRevision, writer },
        ),
      allow_library_artifact_site({ id, site }) {
        artifacts.allowSite(id, site)
        return null
      },
      artifact_data_collections: ({ id }) => data.collections(id),
      artifact_data_get: ({ collection, docId, id, register }) => data.get(id, collection, docId, register),
      artifact_data_query: ({ collection, id, query, register }) =>
        data.query(id, collection, query, register),
      artifact_data_write: ({ id, ops, writer }) => data.write(id, ops, writer),
      async export_library_artifact_data({ id, path }) {
        await data.export(id, path)
        return null
      },
    },
  }
}
