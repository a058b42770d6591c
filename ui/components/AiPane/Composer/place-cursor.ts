import type { NodeViewProps } from '@tiptap/vue-3'

/**
 * Puts the cursor before or behind a mention or pill that was pressed, as between letters. The browser can't put it there: the
 * editor would get the focus, but what is typed would be lost.
 */
export function placeCursorBeside(
  { editor, getPos, node }: Pick<NodeViewProps, 'editor' | 'getPos' | 'node'>,
  { clientX, currentTarget }: MouseEvent,
): void {
  const at = getPos()
  if (at === undefined) return
  const { left, width } = (currentTarget as Element).getBoundingClientRect()
  const cursor = clientX < left + width / 2 ? at : at + node.nodeSize
  editor.chain().setTextSelection(cursor).focus(null, { scrollIntoView: false }).run()
}
