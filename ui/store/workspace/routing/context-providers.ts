import type { ContextLocator, PaneContext } from '@shared/ai/prompt-records.ts'
import { type Ref, shallowReactive } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

export interface PaneSelection {
  text: string
  locator: ContextLocator
  label: string
  capturedAtMs: number
}
export interface SelectionSource extends PaneAddress {
  kind: ContextLocator['kind']
  selection: Readonly<Ref<PaneSelection | null>>
  isPointerSelecting: Readonly<Ref<boolean>>
  /** Returns where the selected text is on the page, so that a toolbar can be shown beside it. */
  measureAnchorRect: () => DOMRect | null
  capture: () => PaneContext | null
  reveal?: () => void
  /**
   * The dialog that contains the selected text. It is closed when the text is sent to a thread, because it would cover the
   * thread.
   */
  readonly dialog?: { element: HTMLElement; close: () => void } | null
  clear: () => void
  refocus: () => void
}

export interface ContextProviders {
  /** Registers a part of a pane in which text can be selected. A pane may have several. */
  register: (paneId: string, source: SelectionSource) => () => void
  /** Returns the part of the pane in which text is selected. If there is none, returns the one that was registered last. */
  get: (paneId: string) => SelectionSource | null
  /**
   * Returns the latest selection in this pane or outside of the workspace. If there is none, but only one on the whole page,
   * returns that one.
   */
  getActive: (paneId: string) => SelectionSource | null
}

function createContextProviders(): ContextProviders {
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
export function useContextProviders(): ContextProviders {
  return (providers ??= createContextProviders())
}
