/*
 * Computes the styles that fade and scale the map's viewport and tiles, and moves the workspace
 * shell in step with them. Opening starts with the tile enlarged to the panel's place and lets it
 * shrink to its own; closing runs the same path backwards. Both place things first, force a layout
 * and then switch transitions on, because a browser animates from the last position it has
 * computed. The armed flag is shared: it is set by enter, and without it leave closes without
 * animating.
 */
import { computed, type ComputedRef, type CSSProperties, nextTick, onScopeDispose, type Ref, ref } from 'vue'
import { mappingTransform, type Rectangle } from '@/model/workspace/tabs/overview-map.ts'
import { moveShell } from '@/store/workspace/tabs/overview-map.ts'

const EASE = 'cubic-bezier(0.33, 1, 0.68, 1)'

export interface OverviewMapTransition {
  revealed: Readonly<Ref<boolean>>
  viewportStyle: ComputedRef<CSSProperties>
  tilesStyle: ComputedRef<CSSProperties>
  /**
   * Resolves once the animation has been started, not when it is over.
   */
  enter: (tile: Rectangle | null, panel: Rectangle | null, duration: number) => Promise<void>
  /**
   * Resolves when the fade has ended, or at once if there is nothing to animate.
   */
  leave: (tile: Rectangle | null, panel: Rectangle | null, duration: number) => Promise<void>
}

/** Animates the workspace into its tile when the map opens, and out of a tile when it closes. */
export function useOverviewMapTransition(
  viewport: Readonly<Ref<HTMLElement | null>>,
  isReduced: () => boolean,
): OverviewMapTransition {
  const revealed = ref(false)
  const armed = ref(false)
  const zoom = ref<string | null>(null)
  const duration = ref(0)
  let settle: (() => void) | null = null

  const shell = () => document.querySelector<HTMLElement>('.velmora-shell')
  /** Transform that moves one rectangle onto another. Page and map both fill the window, so the offset is 0. */
  const map = (from: Rectangle | null, onto: Rectangle | null) =>
    isReduced() ? null : mappingTransform(from, onto, { left: 0, top: 0 })
  /** Forces a layout, so that the next change is animated from the current position. */
  async function commit(element: Element | null): Promise<void> {
    // Vue writes changed styles in the next tick, so measuring earlier would commit the old ones.
    await nextTick()
    element?.getBoundingClientRect()
  }
  const still = () => moveShell({})
  onScopeDispose(() => {
    settle?.()
    still()
  })

  return {
    revealed,
    viewportStyle: computed(() => ({
      opacity: revealed.value ? 1 : 0,
      pointerEvents: revealed.value ? undefined : 'none',
      transition: armed.value && !isReduced() ? `opacity ${duration.value}ms` : undefined,
    })),
    tilesStyle: computed(() => ({
      transformOrigin: '0 0',
      transform: revealed.value ? 'none' : (zoom.value ?? 'none'),
      transition: armed.value && !isReduced() ? `transform ${duration.value}ms ${EASE}` : undefined,
    })),
    async enter(tile, panel, ms) {
      duration.value = ms
      // The tiles are still unrevealed here, so this transform applies to them right away and
      // becomes the starting position.
      zoom.value = map(tile, panel)
      await commit(viewport.value)
      moveShell({ transform: map(panel, tile), armed: true, faded: true, duration: ms })
      armed.value = true
      revealed.value = true
    },
    async leave(tile, panel, ms) {
      // Releases a caller still waiting for an earlier leave, whose settle function would be
      // replaced below.
      settle?.()
      duration.value = ms
      const transform = map(panel, tile)
      zoom.value = map(tile, panel)
      revealed.value = false
      if (transform && armed.value) {
        // Puts the shell onto the tile without a transition. After the commit, the call without a
        // transform lets it glide back to its normal place.
        moveShell({ transform, faded: true, duration: ms })
        await commit(shell())
        moveShell({ armed: true, duration: ms })
      } else still()
      if (!viewport.value || !armed.value || isReduced()) return
      await new Promise<void>(resolve => {
        // A transition that is cancelled or never starts fires no transitionend, so the timer
        // makes sure that the promise resolves.
        const timer = setTimeout(() => settle?.(), ms + 100)
        const end = ({ propertyName, target }: TransitionEvent) => {
          // transitionend bubbles, so the ends of transitions inside the viewport arrive here as
          // well and must not count.
          if (propertyName === 'opacity' && target === viewport.value) settle?.()
        }
        const element = viewport.value!
        element.addEventListener('transitionend', end)
        settle = () => {
          settle = null
          clearTimeout(timer)
          element.removeEventListener('transitionend', end)
          resolve()
        }
      })
    },
  }
}
