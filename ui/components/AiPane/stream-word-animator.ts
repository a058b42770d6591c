/**
 * Wraps the newly arrived words of a streamed text in spans with rising delays. Each call of
 * `apply` compares the text with that of the previous call to learn how many words at the front to
 * leave alone, and an inactive call forgets that state.
 */
const SPREAD_MS = 360
/** More at once are no longer seen coming one by one, and each costs an animation of its own. */
const MAX_WORDS = 40
const SKIPPED = 'code, pre, script, style'

export interface StreamWordAnimator {
  /** Marks the words that are new since the last time, so that they appear one after the other. */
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
      // Only a text that continues the previous one keeps its old words. If the beginning has
      // changed, all words count as new.
      const skip = text.startsWith(before.text) ? before.count : 0
      const { ownerDocument: document } = root
      const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
      // Nodes are collected first, because replacing them during the walk would disturb the
      // walker.
      const nodes: { node: Text; words: RegExpExecArray[] }[] = []
      let total = 0
      while (walker.nextNode()) {
        const node = walker.currentNode as Text
        const around = node.parentElement?.closest(SKIPPED)
        if (around && root.contains(around)) continue
        const words = [...node.data.matchAll(/\S+/g)]
        total += words.length
        nodes.push({ node, words })
      }
      const added = Math.max(0, total - skip)
      // Stored before the limit is checked, so that a batch too large to animate counts as seen
      // next time.
      before = { text, count: total }
      if (added > MAX_WORDS) return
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
          span.className = 'ai-stream-word'
          span.setAttribute('data-stream-word', '')
          // Four new words get 0, 120, 240 and 360 ms. A single one gets 0, which also avoids a
          // division by zero.
          const delay = added > 1 ? Math.round((place / (added - 1)) * SPREAD_MS) : 0
          span.style.setProperty('--stream-word-delay', `${delay}ms`)
          span.textContent = word[0]
          pieces.push(node.data.slice(done, word.index), span)
          done = word.index + word[0].length
        }
        node.replaceWith(...pieces, node.data.slice(done))
      }
    },
  }
}
