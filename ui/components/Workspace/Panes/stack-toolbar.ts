import { shallowRef } from 'vue'

/**
 * Panes in the same place form a stack with tabs. This is the id of the element beside the tabs, which gets the buttons of the
 * visible pane.
 */
export function stackToolbarId(stack: { id: string }): string {
  return `stack-toolbar-${stack.id}`
}
/** Id of the stack whose tabs have the pointer or the focus. Its visible pane shows its buttons then. */
export const stackInUse = shallowRef<string | null>(null)
