function offsetOf(root: Node, node: Node, offset: number): number {
  const before = document.createRange()
  before.setStart(root, 0)
  before.setEnd(node, offset)
  return before.toString().length
}
function placeAt(root: Node, offset: number): [Node, number] {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  let left = offset
  while (texts.nextNode()) {
    const { data } = texts.currentNode as Text
    if (left <= data.length) return [texts.currentNode, left]
    left -= data.length
  }
  return [root, root.childNodes.length]
}

/**
 * Whether any text is selected; null if unknown since the last change. Reading the selection causes a layout, which is too slow
 * for each streamed word.
 */
let isAnySelected: boolean | null = null
document.addEventListener('selectionchange', () => (isAnySelected = null))

/** Updates of texts that wait until the mouse button is released; null while no text is pressed. */
let held: Set<() => void> | null = null
function release(): void {
  // Wait for the click event. It needs the pressed link, which an update would replace.
  setTimeout(() => {
    const waiting = held
    held = null
    waiting?.forEach(draw => draw())
  })
}
document.addEventListener(
  'pointerdown',
  ({ target }) => {
    if (target instanceof Element && target.closest('.ai-markdown')) held ??= new Set()
  },
  { capture: true },
)
for (const type of ['pointerup', 'pointercancel'])
  document.addEventListener(type, release, { capture: true, passive: true })
/**
 * While the mouse button is pressed on a text, postpones an update, as replacing the text would end the selection. Otherwise
 * returns false.
 */
export function drawAfterPress(draw: () => void): boolean {
  held?.add(draw)
  return held !== null
}

/** Remembers the selection inside an element. Call the returned function to restore it after the text was replaced. */
export function keepSelection(root: Node): () => void {
  const selection = getSelection()
  isAnySelected ??= !!selection && !selection.isCollapsed
  if (!selection || !isAnySelected) return () => {}
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  const ends = [
    { node: anchorNode!, offset: anchorOffset },
    { node: focusNode!, offset: focusOffset },
  ].map(({ node, offset }) => ({ node, offset, inText: root.contains(node) && offsetOf(root, node, offset) }))
  if (ends.every(({ inText }) => inText === false)) return () => {}
  return () => {
    if (selection.anchorNode === anchorNode && selection.focusNode === focusNode) return
    const [anchor, focus] = ends.map(({ inText, node, offset }): [Node, number] =>
      inText === false ? [node, offset] : placeAt(root, inText),
    )
    selection.setBaseAndExtent(...anchor!, ...focus!)
  }
}
