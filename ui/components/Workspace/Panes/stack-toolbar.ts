import { shallowRef } from 'vue'

/** Id of the element next to a stack's tabs that contains the buttons of the active pane. */
export function stackToolbarId(stack: { id: string }): string {
  return `stack-toolbar-${stack.id}`
}
/** Id of the stack whose tabs have the pointer or focus, so that its active pane shows its buttons. */
export const stackInUse = shallowRef<string | null>(null)
