const SPREAD_MS = 360
/**
 * If more words arrive at once, they appear without animation. A small pane would be empty for a moment, and each word costs an
 * animation.
 */
const MAX_WORDS = 12
const SKIPPED = 'code, pre, script, style'

function delay(element: HTMLElement, ms: number): void {
  element.classList.add('ai-stream-word')
  element.style.setProperty('--stream-word-delay', `${ms}ms`)
}

export interface StreamWordAnimator {
  /** Animates the words that were added since the last call. */
  apply: (root: Element, text: string, active: boolean) => void
}

export function createStreamWordAnimator(): StreamWordAnimator {
  let before = { text: '', count: 0 }
  return {
    apply(root, text, active) {
      if (!active) {
        before = { text: '', count: 0 }
        return
      }
      const skip = text.startsWith(before.text) ? before.count : 0
      const { ownerDocument: document } = root
      const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
      const nodes: { node: Text; words: RegExpExecArray[] }[] = []
      /**
       * Code elements with the number of words before them. Code isn't animated itself, but must not appear before these words.
       */
      const code = new Map<HTMLElement, number>()
      let total = 0
      while (walker.nextNode()) {
        const node = walker.currentNode as Text
        const around = node.parentElement?.closest(SKIPPED)
        if (around && root.contains(around)) {
          const whole = around.closest<HTMLElement>('pre') ?? (around as HTMLElement)
          if (!code.has(whole)) code.set(whole, total)
          continue
        }
        const words = [...node.data.matchAll(/\S+/g)]
        total += words.length
        nodes.push({ node, words })
      }
      const added = Math.max(0, total - skip)
      before = { text, count: total }
      if (added > MAX_WORDS) return
      const delayOf = (place: number) => (added > 1 ? Math.round((place / (added - 1)) * SPREAD_MS) : 0)
      for (const [element, wordsBefore] of code)
        if (wordsBefore > skip) delay(element, delayOf(wordsBefore - 1 - skip))
      let number = 0
      for (const { node, words } of nodes) {
        const first = number
        number += words.length
        if (number <= skip) continue
        const pieces: (string | Element)[] = []
        let done = 0
        for (const [i, word] of words.entries()) {
          const place = first + i - skip
          if (place < 0) continue
          const span = document.createElement('span')
          span.setAttribute('data-stream-word', '')
          delay(span, delayOf(place))
          span.textContent = word[0]
          pieces.push(node.data.slice(done, word.index), span)
          done = word.index + word[0].length
        }
        node.replaceWith(...pieces, node.data.slice(done))
      }
    },
  }
}
