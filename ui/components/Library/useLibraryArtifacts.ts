/*
 * Gives the artifacts of a scope as a library resource, which is an empty list until the backend
 * has answered.
 */
import type { ArtifactScope, LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { type LibraryResource, useLibraryResource } from './useLibraryResource.ts'

export function useLibraryArtifacts(
  scope: () => ArtifactScope,
  isActive?: () => boolean,
): LibraryResource<LibraryArtifactSummary[]> {
  return useLibraryResource({
    scope,
    family: () => 'list',
    // `place` is the scope the data was held for, even if `scope` gives another by now.
    read: place => invokeBackend('list_library_artifacts', { scope: place }),
    initial: () => [],
    isActive,
  })
}
