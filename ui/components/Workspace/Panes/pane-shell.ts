import { inject, type InjectionKey, provide } from 'vue'

export interface PaneShellHandle {
  readonly paneElement: HTMLElement | null
  /** Whether the pane is in use and shows its buttons. Data that only they need can be loaded then. */
  readonly showToolbar: boolean
  /** Whether the pane was painted for the first time. Its buttons are rendered only afterwards. */
  readonly isPainted: boolean
  readonly hasDrop: boolean
  focusPaneElement: () => boolean
  /** Call this after a press on an empty part of the pane. The focus moves to the pane's content, such as its editor. */
  leadToContent: () => void
  /** Keeps the toolbar visible while a menu is open. */
  setToolbarDropdownOpen: (key: string, open: boolean) => void
  /** Activates the pane when a frame inside `element` gets the focus. Returns a function that stops this. */
  bindGuestSurface: (element: HTMLElement) => () => void
}
const KEY: InjectionKey<PaneShellHandle> = Symbol('pane-shell')

export function providePaneShell(handle: PaneShellHandle): void {
  provide(KEY, handle)
}
export function usePaneShell(): PaneShellHandle | null {
  return inject(KEY, null)
}
