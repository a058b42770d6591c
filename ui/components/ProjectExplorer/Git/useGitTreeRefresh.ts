import type { Project } from '@shared/contract/workspace.ts'
import { onScopeDispose, watch } from 'vue'
import type { GitExplorerProject } from '@/model/explorer/git-tree.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { registerActiveGitResource } from '@/store/git/active-resources.ts'
import { type GitWorktreeChangedNotice, subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Only this number of repositories is read at the same time, because each read starts several processes. */
const READS_AT_ONCE = 4

type Read = () => Promise<unknown>

/** Keeps the visible repositories up to date, and their worktrees if these are expanded. */
export function useGitTreeRefresh(options: {
  projects: () => readonly GitExplorerProject[]
  /**
   * Projects without a repository, as far as is known. Read first, as their rows would push others down, and again when they get one,
   * for example by `git init` in a terminal.
   */
  withoutRepository: () => readonly Project[]
  isLive: () => boolean
  isExpanded: (rowId: string) => boolean
}): { refresh: () => void } {
  const store = useVelmora()

  /** Queued reads by key, so that repeated requests are read once. */
  const waiting = new Map<string, Read>()
  let running = 0
  function startNext(): void {
    for (const [key, read] of waiting) {
      if (running >= READS_AT_ONCE) return
      waiting.delete(key)
      running++
      void read().finally(() => {
        running--
        startNext()
      })
    }
  }
  function enqueue(key: string, read: Read): void {
    waiting.set(key, read)
    startNext()
  }

  /** Calls `begin` for each new place in the list. When the place is removed, calls the function that `begin` has returned. */
  function follow<Place extends readonly unknown[]>(
    places: () => readonly Place[],
    begin: (...place: Place) => () => void,
  ): void {
    const ends = new Map<string, () => void>()
    const endAll = () => ends.forEach(end => end())
    watch(
      () => (options.isLive() ? places().map(place => JSON.stringify(place)) : []).join('\n'),
      text => {
        const keys = new Set(text.split('\n').filter(Boolean))
        for (const [key, end] of ends)
          if (!keys.has(key)) {
            end()
            ends.delete(key)
          }
        for (const key of keys) if (!ends.has(key)) ends.set(key, begin(...(JSON.parse(key) as Place)))
      },
      { immediate: true },
    )
    onScopeDispose(endAll)
  }

  const refreshes = new Set<() => void>()
  const refreshAll = () => refreshes.forEach(refresh => refresh())
  const isListed = (projectId: string, group: string) => options.isExpanded(`${projectId}:${group}`)

  follow(
    () => options.withoutRepository().map(({ id, path }) => [id, path] satisfies [string, string]),
    (projectId, path) => {
      const read = () =>
        enqueue(`${projectId}:summary`, () => store.refreshGitProjectSummary(projectId, { silent: true }))
      read()
      return subscribeGitWorktreeChanges(path, read)
    },
  )
  follow(
    () =>
      options
        .projects()
        .map(
          ({ project: { id, path } }) =>
            [
              id,
              path,
              isListed(id, 'commits'),
              isListed(id, 'branches'),
              isListed(id, 'worktrees'),
            ] satisfies [string, string, boolean, boolean, boolean],
        ),
    (projectId, path, includeCommits, includeBranches, includeWorktrees) => {
      const parts = { includeCommits, includeBranches, includeWorktrees }
      const refresh = () =>
        enqueue(projectId, () => store.refreshGitProject(projectId, { silent: true, ...parts }))
      const handleChange = ({ refsChanged }: GitWorktreeChangedNotice) =>
        refsChanged === false
          ? enqueue(`${projectId}:summary`, () => store.refreshGitProjectSummary(projectId, { silent: true }))
          : refresh()
      const ends = [
        registerActiveGitResource(refresh),
        subscribeGitWorktreeChanges(path, handleChange),
        () => refreshes.delete(refresh),
      ]
      refreshes.add(refresh)
      refresh()
      return () => ends.forEach(end => end())
    },
  )
  follow(
    () =>
      options
        .projects()
        .filter(({ project }) => isListed(project.id, 'worktrees'))
        .flatMap(({ project, worktrees }) =>
          (worktrees ?? [])
            .filter(({ prunable }) => !prunable)
            .map(({ path }) => [project.id, path] satisfies [string, string]),
        ),
    (projectId, path) =>
      subscribeGitWorktreeChanges(path, ({ refsChanged }) =>
        refsChanged === false
          ? enqueue(path, () => store.refreshGitLinkedWorktreeSummary(projectId, path))
          : enqueue(`${projectId}:worktrees`, () => store.refreshGitLinkedWorktrees(projectId)),
      ),
  )
  onScopeDispose(getActivePlatformAdapter().window.onFocusChanged(focused => focused && refreshAll()))
  return { refresh: refreshAll }
}
