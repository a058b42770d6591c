/** An id that is unique within what it is used in: a prefix and eight random letters or digits. */
export function createLayoutNodeId(prefix: string): string {
  return `${prefix}-${Math.random().toString(36).slice(2, 10)}`
}
