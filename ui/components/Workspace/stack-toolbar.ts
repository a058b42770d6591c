/** The place beside the tabs of a stack in which the shown pane puts its buttons. */
export function stackToolbarId(stack: { id: string }): string {
  return `stack-toolbar-${stack.id}`
}
