import { effectScope } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { state } from './app/state.ts'
import type { StoreArea } from './app/store-area.ts'
import { wireBackendEvents } from './app/backend-events.ts'
import type { Velmora } from './store-slices.ts'
import { useVelmora } from './useVelmora.ts'

/**
 * Defines an area of the store that is loaded with the first pane or dialog that needs it, to keep the first window fast.
 * Example, in `ui/store/reviews/reviews-area.ts`:
 *
 *     export const useReviews = lateArea(createReviewsArea)
 *
 * - Panes, dialogs and settings pages of the feature are loaded late, too. They import `useReviews` as usual and call
 *   `useReviews().openReview()`. The operations aren't part of `useVelmora()`.
 * - Code of the first window (rail, palette, explorer, other areas) must import it dynamically:
 *   `const { useReviews } = await import('@/store/reviews/reviews-area.ts')`.
 * - Events, loads, `followProject` and `markLiveWorkLost` work as in other areas, but only once the area is loaded. Events
 *   needed earlier, such as for the count on a badge, belong in a small area of `store-slices.ts`.
 * - The state of the area belongs in `AppState`, so that the first window can read it.
 */
export function lateArea<Operations extends object>(
  create: (state: AppState, store: Velmora) => StoreArea<Operations>,
): () => Operations {
  let operations: Operations | undefined
  return () => {
    if (operations) return operations
    const store = useVelmora()
    // A detached scope, so that the area outlives the component that first used it.
    const area = effectScope(true).run(() => create(state, store))!
    operations = area.operations
    wireBackendEvents([area])
    void store.addLateArea(area)
    return operations
  }
}
