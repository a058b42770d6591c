/*
 * Lets the blocks be viewed while a full-screen program has taken over the terminal, and shares
 * that state by pane id. `useBlockPeek` owns the flag and registers a handle in a module-wide map,
 * and `usePaneBlockPeek` looks the handle up there, falling back to null or false when the pane
 * has none. The end of a takeover also ends the peek.
 */
import {
  computed,
  type ComputedRef,
  nextTick,
  onScopeDispose,
  type Ref,
  ref,
  shallowReactive,
  watch,
} from 'vue'

export interface PaneBlockPeek {
  readonly command: string | null
  readonly peeking: boolean
  togglePeek: () => boolean
}
const peeks = shallowReactive(new Map<string, PaneBlockPeek>())

export function usePaneBlockPeek(paneId: () => string): {
  command: ComputedRef<string | null>
  peeking: ComputedRef<boolean>
  togglePeek: () => boolean
} {
  const handle = () => peeks.get(paneId())
  return {
    command: computed(() => handle()?.command ?? null),
    peeking: computed(() => handle()?.peeking ?? false),
    togglePeek: () => handle()?.togglePeek() ?? false,
  }
}

interface PeekOptions {
  paneId: string
  isTakeover: () => boolean
  command: () => string
  body: Readonly<Ref<HTMLElement | null>>
  list: Readonly<Ref<HTMLElement | null>>
  focusTerminal: () => void
  followOutput: () => void
}
export interface BlockPeek {
  isPeeking: Ref<boolean>
  toggle: () => boolean
  /** Closes the view of the blocks when Escape is pressed. */
  handleKey: (event: KeyboardEvent) => void
}

export function useBlockPeek(options: PeekOptions): BlockPeek {
  const isPeeking = ref(false)
  function toggle(): boolean {
    if (!options.isTakeover()) return false
    isPeeking.value = !isPeeking.value
    void nextTick(() => {
      // The flag is read after the update instead of being captured, so two quick toggles both act
      // on the final state.
      if (!isPeeking.value) return options.focusTerminal()
      options.followOutput()
      options.list.value?.focus()
    })
    return true
  }
  // For a full-screen program, the terminal's element moves to another place in the page and loses the focus.
  watch(options.isTakeover, async isOn => {
    // This has to be read before the await, while the element is still in its old place and has
    // the focus.
    const hadFocus = options.body.value?.contains(document.activeElement)
    if (!isOn) isPeeking.value = false
    await nextTick()
    if (hadFocus) options.focusTerminal()
    if (!isOn) options.followOutput()
  })
  const own: PaneBlockPeek = {
    get command() {
      return options.isTakeover() ? options.command() : null
    },
    get peeking() {
      return isPeeking.value
    },
    togglePeek: toggle,
  }
  peeks.set(options.paneId, own)
  // Another owner may have registered under the same pane id by now. The identity check keeps its
  // handle from being deleted.
  onScopeDispose(() => peeks.get(options.paneId) === own && peeks.delete(options.paneId))
  return {
    isPeeking,
    toggle,
    handleKey(event) {
      if (event.key !== 'Escape' || !isPeeking.value) return
      event.preventDefault()
      event.stopPropagation()
      toggle()
    },
  }
}
