/*
 * Loads file histories and blames from the backend into the git state, and runs the search behind
 * the palette that lists tracked files. The getters only look up what an earlier refresh has
 * stored. Both refreshes go through `readLatest`, which drops a result if a newer read for the
 * same key has begun or the project's scope no longer matches. Palette searches have one list to
 * fill, so a counter is enough to drop their outdated results.
 */
import type { GitBlame, GitFileHistory } from '@shared/contract/git.ts'
import { markRaw } from 'vue'
import { gitBlameKey, gitFileHistoryKey } from '@/model/git/state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { createCwdRevisionReader } from './cwd-revisions.ts'
import type { GitStoreContext } from './git-store-context.ts'
import { putLookedAt } from './diff-cache.ts'

const TRACKED_FILE_LIMIT = 100

export interface GitHistoryReads {
  getGitFileHistory: (projectId: string, cwd: string, path: string) => GitFileHistory | null
  isGitFileHistoryLoading: (projectId: string, cwd: string, path: string) => boolean
  /** Loads the commits that changed a file. With `more`, appends the next page. Rejects on failure, as `refreshGitBlame` does. */
  refreshGitFileHistory: (
    projectId: string,
    cwd: string,
    path: string,
    options?: { more?: boolean },
  ) => Promise<GitFileHistory | null>
  getGitBlame: (projectId: string, cwd: string, path: string, rev?: string | null) => GitBlame | null
  isGitBlameLoading: (projectId: string, cwd: string, path: string, rev?: string | null) => boolean
  /**
   * `ignoreWhitespace` isn't part of the key under which the blame is stored, so a read with the
   * other setting replaces the blame that `getGitBlame` returns.
   */
  refreshGitBlame: (
    projectId: string,
    cwd: string,
    path: string,
    rev?: string | null,
    ignoreWhitespace?: boolean,
  ) => Promise<GitBlame | null>
  listGitTrackedFiles: (cwd: string, query: string) => Promise<string[]>
  openGitPathPalette: (
    projectId: string,
    mode: 'history' | 'blame',
    from?: { cwd?: string | null; query?: string },
  ) => void
  closeGitPathPalette: () => void
  searchGitPathPalette: (query: string) => Promise<void>
}

export function createGitHistoryReads(context: GitStoreContext): GitHistoryReads {
  const { state, captureScope, fail, whileLoading } = context
  const { git } = state
  const reader = createCwdRevisionReader()
  /** By file, the latest read. Results of earlier reads aren't published. */
  const latest = new Map<string, string>()
  // By blame key, the place and whitespace setting of the blame stored last. The key is built from
  // neither, so without this map a blame read with another setting would pass for the wanted one.
  const publishedBlames = new Map<string, string>()
  // Number of the newest palette search. Closing the palette raises it too, which makes a running
  // search outdated.
  let searches = 0

  // Resolves to true only if the reader reports the result as current. Without a scope for the
  // project, nothing is read and it resolves to false. `details` must hold whatever changes the
  // answer, such as the cursor or the revision, because reads are told apart by it.
  async function readLatest<T>(
    kind: 'history' | 'blame',
    key: string,
    [projectId, cwd]: readonly [string, string],
    details: readonly unknown[],
    { read, publish }: { read: () => Promise<T>; publish: (value: T) => void },
  ): Promise<boolean> {
    const scope = captureScope(projectId)
    if (!scope) return false
    const id = JSON.stringify([scope.key, cwd, ...details])
    latest.set(key, id)
    const loading = kind === 'history' ? git.loadingFileHistoryKeys : git.loadingBlameKeys
    const outcome = await whileLoading(loading, key, () =>
      reader.run([kind, id], cwd, {
        read,
        // Checked when the answer arrives, not when it was asked for: by then a read with another
        // cursor or whitespace setting may have replaced the ID in `latest`.
        publish: value => scope.isSamePlace() && latest.get(key) === id && publish(value),
      }),
    )
    return outcome.status === 'current'
  }

  const listGitTrackedFiles: GitHistoryReads['listGitTrackedFiles'] = async (cwd, query) => {
    if (!hasBackend() || !cwd) return []
    const payload = { cwd, query, limit: TRACKED_FILE_LIMIT }
    // A failure is reported here and becomes an empty list, so that the palette search still
    // reaches the line that ends its loading state.
    return await invokeBackend('list_git_tracked_files', payload).catch((error: unknown) => {
      fail(error)
      return []
    })
  }
  async function searchGitPathPalette(query: string): Promise<void> {
    const { pathPalette } = git
    const { projectId } = pathPalette
    const cwd = projectId && (pathPalette.cwd ?? captureScope(projectId)?.path)
    if (!cwd) return
    const search = ++searches
    pathPalette.loading = true
    const paths = await listGitTrackedFiles(cwd, query)
    // If a newer search has begun, its result is shown, not this one.
    if (search !== searches) return
    if (pathPalette.open && pathPalette.projectId === projectId) pathPalette.paths = paths
    pathPalette.loading = false
  }

  return {
    getGitFileHistory: (...file) => git.fileHistories[gitFileHistoryKey(...file)] ?? null,
    isGitFileHistoryLoading: (...file) => git.loadingFileHistoryKeys.has(gitFileHistoryKey(...file)),
    async refreshGitFileHistory(projectId, cwd, path, { more = false } = {}) {
      if (!cwd || !path) return null
      const key = gitFileHistoryKey(projectId, cwd, path)
      const known = git.fileHistories[key]
      const cursor = more ? (known?.nextCursor ?? null) : null
      // Without a cursor, there is no next page, or no first page has been loaded yet. What is
      // known is returned without asking the backend.
      if (more && !cursor) return known ?? null
      const isCurrent = await readLatest('history', key, [projectId, cwd], [path, cursor], {
        read: () => invokeBackend('get_git_file_history', { cwd, path, cursor }),
        publish: page => {
          // The earlier entries are read at publishing time. With 50 known entries and a page of
          // 20, the new object holds 70, and its `nextCursor` comes from the new page. A refresh
          // without `more` starts again from the first page alone.
          const before = more ? (git.fileHistories[key]?.entries ?? []) : []
          putLookedAt(git.fileHistories, key, markRaw({ ...page, entries: [...before, ...page.entries] }))
        },
      })
      return isCurrent ? (git.fileHistories[key] ?? null) : null
    },
    getGitBlame: (...file) => git.blames[gitBlameKey(...file)] ?? null,
    isGitBlameLoading: (...file) => git.loadingBlameKeys.has(gitBlameKey(...file)),
    async refreshGitBlame(projectId, cwd, path, rev = null, ignoreWhitespace = false) {
      if (!cwd || !path) return null
      const key = gitBlameKey(projectId, cwd, path, rev)
      const id = JSON.stringify([captureScope(projectId)?.placeKey, ignoreWhitespace])
      // If the commit is given by its hash, the result never changes, and needn't be loaded again.
      const isFixed = rev !== null && /^[0-9a-f]{40,64}$/i.test(rev)
      // Only a full hash counts as fixed: `HEAD` or a hash shortened to 7 characters is read again
      // each time. The stored blame must also match the wanted place and whitespace setting.
      if (isFixed && git.blames[key] && publishedBlames.get(key) === id) return git.blames[key]
      const isCurrent = await readLatest('blame', key, [projectId, cwd], [path, rev, ignoreWhitespace], {
        read: () => invokeBackend('get_git_blame', { cwd, path, rev, ignoreWhitespace }),
        publish: blame => {
          putLookedAt(git.blames, key, markRaw(blame))
          publishedBlames.set(key, id)
        },
      })
      return isCurrent ? (git.blames[key] ?? null) : null
    },
    listGitTrackedFiles,
    openGitPathPalette(projectId, mode, { cwd = null, query = '' } = {}) {
      Object.assign(git.pathPalette, { open: true, projectId, mode, cwd, query, paths: [] })
      void searchGitPathPalette(query)
    },
    closeGitPathPalette() {
      // The outdated search returns before it touches `loading`, so that flag is reset here.
      searches++
      Object.assign(git.pathPalette, { open: false, projectId: null, paths: [], loading: false })
    },
    searchGitPathPalette,
  }
}
