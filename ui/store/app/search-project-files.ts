/*
 * Asks the backend for up to ten matching files; without a folder or backend, or after a failure,
 * the list is empty.
 */
import type { CommandResult } from '@shared/contract/index.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

export type ProjectFileMatch = CommandResult<'search_project_files'>[number]

export async function searchProjectFiles(cwd: string, query: string): Promise<ProjectFileMatch[]> {
  if (!cwd || !hasBackend()) return []
  return invokeBackend('search_project_files', { cwd, query, limit: 10 }).catch(() => [])
}
