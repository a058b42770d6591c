/*
 * Defines the library's part of the store, which is created on the first call of `useLibrary`.
 * Operations that change app data hand the backend's pending reply to `changeAppData` and then
 * pick their own result from it. A change of an artifact marks its open pages as outdated,
 * invalidates the loaded resources and then reaches the listeners. The resources are also
 * invalidated when the set of project ids changes, but not when projects are merely reordered, as
 * the ids are sorted before comparing.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { LibraryChange, LibraryItemOrigin, ScreenshotDraft } from '@shared/contract/library.ts'
import type { LibraryItem } from '@shared/contract/workspace.ts'
import { getCurrentScope, onScopeDispose, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import { changeAppData } from '../workspace/base/app-data.ts'
import { noteArtifactChange } from './artifact-pages.ts'
import {
  emptyLibraryResources,
  invalidateLibraryResources,
  resetLibraryResources,
} from './library-resources.ts'

type Listener = (change: LibraryChange) => void

export interface LibraryOperations {
  /** Saves a screenshot in the library. On failure, shows the error and resolves with null. */
  saveLibraryScreenshot: (
    draft: ScreenshotDraft,
    place: { projectId: string | null; origin: LibraryItemOrigin },
  ) => Promise<LibraryItem | null>
  countOrphanLibraryItems: () => Promise<number>
  exportLibraryItemFile: (itemId: string, destinationPath: string) => Promise<void>
  cleanupOrphanLibraryItems: (options?: { rethrow?: boolean }) => Promise<number>
  /** Calls the listener whenever an artifact changes, until the surrounding component is unmounted. */
  onLibraryArtifactsChanged: (listener: Listener) => void
}

function createLibraryArea(state: AppState): StoreArea<LibraryOperations> {
  const listeners = new Set<Listener>()
  // Without a backend, resolves to the neutral value and doesn't run the work. A failure gives the
  // same value and is shown through `state.error`, unless `rethrow` is set: then the caller gets
  // the error and nothing is shown here.
  async function ask<T>(neutral: T, work: () => Promise<T>, rethrow = false): Promise<T> {
    if (!hasBackend()) return neutral
    try {
      // The `await` is needed: a promise returned directly would reject outside this `try`.
      return await work()
    } catch (error) {
      if (rethrow) throw error
      state.error = toErrorMessage(error)
      return neutral
    }
  }

  onAppStateReset(state, emptyLibraryResources, { detached: true })
  // The items of a removed project belong to no project any more, so the lists are loaded again.
  watch(
    () =>
      state.data.projects
        .map(({ id }) => id)
        .toSorted()
        .join(),
    () => invalidateLibraryResources(undefined, state.ready),
  )

  return {
    operations: {
      saveLibraryScreenshot: (draft, place) =>
        ask<LibraryItem | null>(null, async () => {
          const saving = invokeBackend('save_library_screenshot', { draft, ...place })
          const { libraryItems } = await changeAppData(state, saving)
          // The reply holds the library's items, not just the new one, so the screenshot is
          // searched for by path and project. If the same path is listed twice, the later entry
          // wins.
          return (
            libraryItems.findLast(
              ({ path, projectId, type }) =>
                type === 'screenshot' && path === draft.path && (projectId ?? null) === place.projectId,
            ) ?? null
          )
        }),
      countOrphanLibraryItems: () => ask(0, () => invokeBackend('count_orphan_library_items')),
      // Doesn't use `ask`, because a failure is both shown and thrown here, so the caller can't
      // mistake it for a finished export.
      async exportLibraryItemFile(itemId, destinationPath) {
        try {
          await invokeBackend('export_library_item_file', { itemId, destinationPath })
        } catch (error) {
          state.error = toErrorMessage(error)
          throw error
        }
      },
      cleanupOrphanLibraryItems: ({ rethrow = false } = {}) =>
        ask(
          0,
          async () => {
            // One request serves both uses of this promise: its data goes to `changeAppData`, and
            // awaiting it again below only reads the count.
            const cleaning = invokeBackend('cleanup_orphan_library_items')
            await changeAppData(
              state,
              cleaning.then(({ data }) => data),
            )
            return (await cleaning).removedCount
          },
          rethrow,
        ),
      onLibraryArtifactsChanged(listener) {
        listeners.add(listener)
        // `onScopeDispose` needs an active scope. Outside of one, the listener stays registered.
        if (getCurrentScope()) onScopeDispose(() => listeners.delete(listener))
      },
    },
    events: {
      'library:artifacts-changed'(change) {
        // Marks the pages before the listeners run, so that a listener that calls
        // `isArtifactPageOld` already gets the new answer.
        noteArtifactChange(change)
        invalidateLibraryResources(change)
        for (const listener of listeners) listener(change)
      },
    },
    loads: { refresh: [({ reason }) => reason !== 'start' && resetLibraryResources()] },
  }
}

export const useLibrary = lateArea(createLibraryArea)
