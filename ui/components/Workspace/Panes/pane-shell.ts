import { inject, type InjectionKey, provide } from 'vue'

export interface PaneShellHandle {
  readonly paneElement: HTMLElement | null
  /** The pane is in use. Data that only the toolbar shows needn't be loaded before. */
  readonly showToolbar: boolean
  /** The pane was painted once. Its buttons are rendered afterwards. */
  readonly isPainted: boolean
  readonly hasDrop: boolean
  focusPaneElement: () => boolean
  /** Call after a press on an empty part: moves the focus from the frame to the pane's content. */
  leadToContent: () => void
  /** Keeps the toolbar visible while a menu is open. */
  setToolbarDropdownOpen: (key: string, open: boolean) => void
  /** Focuses the pane when a frame inside `element` gets the focus. Returns a function that ends this. */
  bindGuestSurface: (element: HTMLElement) => () => void
}
const KEY: InjectionKey<PaneShellHandle> = Symbol('pane-shell')

export function providePaneShell(handle: PaneShellHandle): void {
  provide(KEY, handle)
}
export function usePaneShell(): PaneShellHandle | null {
  return inject(KEY, null)
}
