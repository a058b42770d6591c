import { reactive, readonly, watch } from 'vue'
import { projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { isMacPlatform, parseShortcutBinding } from '@/settings/shortcuts/binding-text.ts'
import { useVelmora, type Velmora } from '@/store/useVelmora.ts'
import { useShortcutBindings } from './shortcut-labels.ts'

/** A quick press switches without showing the list. */
const SHOW_AFTER_MS = 150

export interface RecentSpacesCycler {
  readonly state: {
    readonly open: boolean
    readonly cycling: boolean
    /** Keys of the spaces, the active one first. */
    readonly order: readonly string[]
    readonly index: number
  }
  /** Selects the next or previous space; false if there is only one. */
  cycle: (direction: 1 | -1) => boolean
  commit: (key?: string) => void
  cancel: () => void
}

/** The modifier whose release opens the selected space; null if the shortcut has none. */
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
    // Takes the focus from embedded web pages, which would receive the key's release.
    page = takeKeyboardFromPage()

    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    window.addEventListener('keyup', ({ key }) => key === held && commit(), options)
    // Blur events of elements inside the page are ignored, such as after a click on a space.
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
/** Switches between recent spaces while a modifier is held, like a window switcher. */
export function useRecentSpacesCycler(): RecentSpacesCycler {
  return (cycler ??= createRecentSpacesCycler(useVelmora()))
}
