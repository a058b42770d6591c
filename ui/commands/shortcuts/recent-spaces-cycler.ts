import { reactive, readonly, watch } from 'vue'
import { projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { isMacPlatform, parseShortcutBinding } from '@/settings/shortcuts/binding-text.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** The list of projects appears after this time, in milliseconds. A quick press of the shortcut switches without showing it. */
const SHOW_AFTER_MS = 150

export interface RecentSpacesCycler {
  readonly state: {
    readonly open: boolean
    readonly cycling: boolean
    /** Ids of the projects in the list. The active one comes first. */
    readonly order: readonly string[]
    readonly index: number
  }
  /** Selects the next or previous project in the list. Returns false if there is only one. */
  cycle: (direction: 1 | -1) => boolean
  commit: (key?: string) => void
  cancel: () => void
}

/**
 * Returns the key that must be held while the list is open. Releasing it opens the selected project. Null if the shortcut has no
 * such key.
 */
function heldKey(binding: string | null | undefined): string | null {
  const modifiers = parseShortcutBinding(binding ?? '')?.modifiers
  if (modifiers?.has('Mod')) return isMacPlatform() ? 'Meta' : 'Control'
  if (modifiers?.has('Meta')) return 'Meta'
  if (modifiers?.has('Ctrl')) return 'Control'
  return (['Alt', 'Shift'] as const).find(name => modifiers?.has(name)) ?? null
}

function createRecentSpacesCycler(store: Velmora): RecentSpacesCycler {
  const state = reactive({ open: false, cycling: false, order: [] as string[], index: 0 })
  const bindings = useShortcutBindings()
  const projectIdOf = new Map<string, string | null>()
  let held: string | null = null
  let stop = () => {}
  let page: HTMLElement | null = null

  function end(): void {
    stop()
    stop = () => {}
    Object.assign(state, { open: false, cycling: false })
  }
  function cancel(): void {
    const wasCycling = state.cycling
    end()
    if (wasCycling) page?.focus()
  }
  function commit(key = state.order[state.index]): void {
    end()
    const projectId = projectIdOf.get(key ?? '')
    if (projectId === undefined) return
    const before = store.activePaneId.value
    store.dismissAllGlances()
    store.openSpace(projectId)
    const paneId = store.activePaneId.value
    if (paneId === before) page?.focus()
    else if (paneId) store.requestPaneFocus(paneId)
  }
  function start(command: string): boolean {
    const { pendingProjects, projectSpaces } = store.state
    const projects = store.spaceProjects.value.map(({ id }) => id)
    projectIdOf.clear()
    for (const id of [null, ...projects, ...pendingProjects.map(({ key }) => key)])
      projectIdOf.set(projectSpaceKey(id), id)
    const current = projectSpaceKey(projectSpaces.active)
    const wanted = [current, ...projectSpaces.recent, ...projectIdOf.keys()]
    const order = [...new Set(wanted)].filter(key => key === current || projectIdOf.has(key))
    if (order.length < 2) return false
    Object.assign(state, { order, index: 0, cycling: true })
    held = heldKey(bindings.value[command])
    // If an embedded web page has the focus, it is removed. Otherwise, only that page would notice that the key is released.
    page = takeKeyboardFromPage()

    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    // With sticky keys, the modifier is released before the other key, and only the state of the next event tells that it has
    // ended.
    window.addEventListener(
      'keyup',
      event => (event.key === held || !event.getModifierState(held!)) && commit(),
      options,
    )
    // The window has lost the focus. The same event from an element inside the page is ignored, for example after a click on the
    // list.
    window.addEventListener('blur', ({ target }) => target instanceof Node || cancel(), options)
    const unwatch = watch(() => store.state.projectSpaces.active, end, { flush: 'sync' })
    const timer = setTimeout(() => (state.open = true), SHOW_AFTER_MS)
    stop = () => {
      listening.abort()
      unwatch()
      clearTimeout(timer)
    }
    return true
  }

  return {
    state: readonly(state),
    cancel,
    commit,
    cycle(direction) {
      const command = direction > 0 ? 'cycleRecentSpacesForward' : 'cycleRecentSpacesBackward'
      if (!state.cycling && !start(command)) return false
      const { length } = state.order
      state.index = (state.index + direction + length) % length
      if (!held) commit()
      return true
    },
  }
}

let cycler: RecentSpacesCycler | undefined
/** Switches between recently used projects while a key is held, as a desktop does between windows. */
export function useRecentSpacesCycler(): RecentSpacesCycler {
  return (cycler ??= createRecentSpacesCycler(useVelmora()))
}
