import type { ContextLocator, PaneContext } from '@shared/ai/prompt-records.ts'
import { type Ref, shallowReactive } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

export interface PaneSelection {
  text: string
  locator: ContextLocator
  label: string
  capturedAtMs: number
}
/** What is selected in a pane, for whoever may want to send it on. */
export interface SelectionSource extends PaneAddress {
  kind: ContextLocator['kind']
  selection: Readonly<Ref<PaneSelection | null>>
  /** True while a pointer draws the selection. */
  isPointerSelecting: Readonly<Ref<boolean>>
  /** Where a toolbar may stand. */
  measureAnchorRect: () => DOMRect | null
  capture: () => PaneContext | null
  reveal?: () => void
  /** The window over the panes in which it stands: who sends something from there goes on where that went. */
  readonly dialog?: { element: HTMLElement; close: () => void } | null
  clear: () => void
  /** Gives the keyboard back to what is selected in. */
  refocus: () => void
}

export interface ContextProviders {
  /** A pane may have several sources. */
  register: (paneId: string, source: SelectionSource) => () => void
  /** The source of the pane that has a selection, or else the last one. */
  get: (paneId: string) => SelectionSource | null
  /** A source with a selection: of the pane or beside the workspace, or else the only one that there is. */
  getActive: (paneId: string) => SelectionSource | null
}

export function createContextProviders(): ContextProviders {
  const registered = shallowReactive<{ paneId: string; source: SelectionSource }[]>([])
  const selectedIn = ({ selection }: SelectionSource) => selection.value !== null

  function get(paneId: string): SelectionSource | null {
    const own = registered.filter(entry => paneId && entry.paneId === paneId).map(({ source }) => source)
    return own.findLast(selectedIn) ?? own.at(-1) ?? null
  }
  return {
    get,
    register(paneId, source) {
      const entry = { paneId, source }
      registered.push(entry)
      return () => {
        const index = registered.indexOf(entry)
        if (index >= 0) registered.splice(index, 1)
      }
    },
    getActive(paneId) {
      const selected = registered.map(({ source }) => source).filter(selectedIn)
      const own = get(paneId)
      const near = selected.filter(source => source === own || !source.tabId)
      const [latest] = near.toSorted(
        (a, b) => b.selection.value!.capturedAtMs - a.selection.value!.capturedAtMs,
      )
      return latest ?? (selected.length === 1 ? selected[0]! : null)
    },
  }
}

let providers: ContextProviders | undefined
/** The page's one list of selections. */
export function useContextProviders(): ContextProviders {
  return (providers ??= createContextProviders())
}
