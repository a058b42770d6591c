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

/** Null until somebody asks again: the answer has the page laid out, which would hold up each piece of an answer. */
let isAnySelected: boolean | null = null
document.addEventListener('selectionchange', () => (isAnySelected = null))

/** What is to be drawn once the text isn't pressed any more; null while it isn't. */
let held: Set<() => void> | null = null
function release(): void {
  // A click that has begun on a link ends on it.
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
/** Nothing can be selected from a place that is drawn anew under the press. False where nobody presses. */
export function drawAfterPress(draw: () => void): boolean {
  held?.add(draw)
  return held !== null
}

/** Remembers what of an element's text is selected; the answer selects it again where it was drawn anew since. */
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
