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
  /** Position of the selection, for a toolbar beside it. */
  measureAnchorRect: () => DOMRect | null
  capture: () => PaneContext | null
  reveal?: () => void
  /** The dialog that contains the selection. It is closed when the selection is sent, as it would cover the thread. */
  readonly dialog?: { element: HTMLElement; close: () => void } | null
  clear: () => void
  refocus: () => void
}

export interface ContextProviders {
  /** A pane may have several sources. */
  register: (paneId: string, source: SelectionSource) => () => void
  /** The pane's source with a selection, or else the one registered last. */
  get: (paneId: string) => SelectionSource | null
  /** The latest selection in this pane or outside of the workspace, or else the only one on the page. */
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
export function useContextProviders(): ContextProviders {
  return (providers ??= createContextProviders())
}
