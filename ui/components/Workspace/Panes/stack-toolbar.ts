import { shallowRef } from 'vue'

/** The place beside the tabs of a stack in which the shown pane puts its buttons. */
export function stackToolbarId(stack: { id: string }): string {
  return `stack-toolbar-${stack.id}`
}
/** The stack at whose tabs the person is: the shown pane has its buttons there. */
export const stackInUse = shallowRef<string | null>(null)
