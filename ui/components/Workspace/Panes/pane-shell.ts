import { inject, type InjectionKey, provide } from 'vue'

/** What the frame of a pane does for everything that lies in it. */
export interface PaneShellHandle {
  readonly paneElement: HTMLElement | null
  /** The person is at the pane. What only its toolbar says needs no work before. */
  readonly showToolbar: boolean
  /** What the pane shows was drawn. Its buttons come after that, not before. */
  readonly isPainted: boolean
  /** Something is dragged over the pane that it would take. */
  readonly hasDrop: boolean
  focusPaneElement: () => boolean
  /** After a press beside what takes the keyboard: the browser gives it to the frame, but it is meant for what the pane holds. */
  leadToContent: () => void
  /** Keeps the toolbar while a menu is open that doesn't hang on one of its buttons. */
  setToolbarDropdownOpen: (key: string, open: boolean) => void
  /** Lets a press into a frame or another page focus the pane; gives back what ends it. */
  bindGuestSurface: (element: HTMLElement) => () => void
}
const KEY: InjectionKey<PaneShellHandle> = Symbol('pane-shell')

export function providePaneShell(handle: PaneShellHandle): void {
  provide(KEY, handle)
}
/** Null outside of a pane's frame. */
export function usePaneShell(): PaneShellHandle | null {
  return inject(KEY, null)
}
