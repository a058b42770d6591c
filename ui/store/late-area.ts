import { effectScope } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { state } from './app/state.ts'
import type { StoreArea } from './app/store-area.ts'
import { wireBackendEvents } from './app/backend-events.ts'
import type { Velmora } from './store-slices.ts'
import { useVelmora } from './useVelmora.ts'

/**
 * An area of the store whose code comes with the first pane or dialog that needs it, so that it costs the first window
 * nothing. In `ui/store/reviews/reviews-area.ts`:
 *
 *     export const useReviews = lateArea(createReviewsArea)
 *
 * - Its panes, dialogs and settings pages are loaded late themselves. They import `useReviews` as usual and call
 *   `useReviews().openReview()`; its operations are not in `useVelmora()`.
 * - What the first window holds (rail, palette, explorer, another area) must not import it but ask for it:
 *   `const { useReviews } = await import('@/store/reviews/reviews-area.ts')`.
 * - Events, loads, `followProject` and `markLiveWorkLost` work as in every other area, from then on. What must be heard
 *   before that, such as the count on a badge, belongs in a small area of `store-slices.ts`.
 * - Its part of the state stays in `AppState`, so that the first window can read it.
 */
export function lateArea<Operations extends object>(
  create: (state: AppState, store: Velmora) => StoreArea<Operations>,
): () => Operations {
  let operations: Operations | undefined
  return () => {
    if (operations) return operations
    const store = useVelmora()
    // It outlives the component that asked first.
    const area = effectScope(true).run(() => create(state, store))!
    operations = area.operations
    wireBackendEvents([area])
    void store.addLateArea(area)
    return operations
  }
}
