import type { Token, Tokens } from 'marked'
import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { drawInTurn } from '@/platform/drawing-turns.ts'
import { markdownParser } from '@/model/app/texts/safe-markdown.ts'
import { cutBlock } from './block-pieces.ts'
import { drawAfterPress } from './keep-selection.ts'
import { createStreamWordAnimator, type StreamWordAnimator } from './stream-word-animator.ts'
import {
  isStillValid,
  type MarkdownSource,
  type RenderedMarkdown,
  renderStreamedMarkdown,
} from './transcript-markdown.ts'

/** Longer texts are rendered in steps, limited by length and time, so that the page stays responsive. */
const STEP_CHARACTERS = 2500
const STEP_MS = 14
/** Number of blocks at the end that can still change when more words arrive. */
const OPEN_BLOCKS = 2

interface PlannedBlock {
  start: number
  /** Position of the whole paragraph, if this block is a piece of one. Otherwise the same as `start`. */
  blockStart: number
  raw: string
  /**
   * Set for a piece of a long block. 'first' and 'later' are pieces of a paragraph, whose HTML has no <p>. 'entries' continue a
   * list.
   */
  piece?: 'first' | 'later' | 'entries'
  /** For 'entries': the number of the first entry in a numbered list. */
  number?: number
}
export interface StreamedBlock extends PlannedBlock {
  rendered: RenderedMarkdown
  animator: StreamWordAnimator
}

/**
 * Renders a text in blocks while it is being streamed. Only the last blocks are parsed and rendered again, at most ten times a
 * second. The blocks are kept when the text is complete, as rendering a long text again would be noticeable. If the text is
 * already long at the beginning, its end is rendered first, and the rest is added above in steps.
 */
export function useStreamedBlocks(
  source: () => (MarkdownSource & { isComplete: boolean }) | null,
  animates: () => boolean,
): { blocks: Readonly<Ref<readonly StreamedBlock[]>>; refreshLinks: () => void } {
  const blocks = shallowRef<readonly StreamedBlock[]>([])
  /** Blocks that still have to be rendered, and the index in `blocks` at which they are inserted. */
  let above: PlannedBlock[] = []
  let aboveAt = 0
  let [text, startedAt] = ['', 0]
  /** Whether the next render is scheduled. */
  let isDue = false
  let cuts = true

  function draw(
    now: MarkdownSource,
    block: PlannedBlock,
    animator: StreamWordAnimator,
    isNew = true,
  ): StreamedBlock {
    const { number, piece, raw } = block
    // Words of a text that was known before aren't animated. Count them in a copy, so that the animation begins with the next
    // words.
    const animate = (root: Element) =>
      animator.apply(isNew ? root : (root.cloneNode(true) as Element), raw, animates())
    const rendered = renderStreamedMarkdown({ ...now, text: raw }, animate)
    if (piece === 'entries')
      rendered.html = rendered.html.replace(/^<ol(?: start="\d+")?/, `<ol start="${number}"`)
    else if (piece)
      rendered.html = rendered.html.replace(/^<p>|\s*<\/p>\s*$/g, '') + (raw.endsWith(' ') ? ' ' : '')
    return { ...block, rendered, animator }
  }
  function piecesOf(token: Token, tokenStart: number, goesOn?: PlannedBlock): PlannedBlock[] {
    if (token.type === 'space') return []
    const pieces = cuts ? cutBlock(token) : [{ raw: token.raw, entriesBefore: 0 }]
    const kind = goesOn?.piece ?? (token.type === 'list' ? 'entries' : 'later')
    const firstNumber = goesOn ? goesOn.number : Number((token as Tokens.List).start)
    const isWhole = pieces.length === 1 || kind === 'entries'
    let start = tokenStart
    return pieces.map(({ entriesBefore, raw }, index) => {
      const piece = goesOn || index ? kind : isWhole ? undefined : 'first'
      const blockStart = piece === 'later' ? (goesOn?.blockStart ?? tokenStart) : start
      const number = piece === 'entries' ? firstNumber! + entriesBefore : undefined
      start += raw.length
      return { start: start - raw.length, blockStart, raw, piece, number }
    })
  }
  function renderInTurn(): void {
    isDue = true
    void drawInTurn(renderIfDue)
  }
  const renderIfDue = () => isDue && render()
  function render(): void {
    isDue = drawAfterPress(renderIfDue)
    const now = source()
    if (!now || isDue) return
    startedAt = performance.now()
    if (text && now.text.startsWith(text)) drawNew(now)
    else begin(now)
    drawAbove(now)
    if (text !== now.text || above.length) renderInTurn()
  }
  function begin(now: MarkdownSource): void {
    text = now.text
    let start = 0
    aboveAt = 0
    above = markdownParser('escape')
      .lexer(text)
      .flatMap(token => {
        start += token.raw.length
        return piecesOf(token, start - token.raw.length)
      })
    blocks.value = []
  }
  function drawAbove(now: MarkdownSource): void {
    const isFirst = blocks.value.length === aboveAt
    // If there is only one block, an answer has just begun, and its first words are animated as well.
    const isNew = isFirst && above.length === 1
    const drawn: StreamedBlock[] = []
    let left = STEP_CHARACTERS
    // The first step renders enough to fill the view, however long that takes.
    const hasTime = () => left > 0 && (isFirst || performance.now() - startedAt < STEP_MS)
    while (above.length && (drawn.length < OPEN_BLOCKS || hasTime())) {
      const block = above.pop()!
      left -= block.raw.length
      drawn.unshift(draw(now, block, createStreamWordAnimator(), isNew))
    }
    if (drawn.length) blocks.value = blocks.value.toSpliced(aboveAt, 0, ...drawn)
  }
  function drawNew(now: MarkdownSource & { isComplete: boolean }): void {
    const reached = text.length
    const kept = blocks.value.slice(0, -OPEN_BLOCKS)
    const open = blocks.value.slice(-OPEN_BLOCKS)
    const isBehind = !above.length && now.text.length > reached + STEP_CHARACTERS
    text = isBehind ? now.text : now.text.slice(0, reached + STEP_CHARACTERS)
    const last = above.length && kept.length === aboveAt ? undefined : kept.at(-1)
    let start = last ? last.start + last.raw.length : (open[0]?.start ?? 0)
    const next = [...kept]
    // `text.slice(start)` may begin in the middle of a long paragraph or list. Its first block then continues that one.
    let goesOn = open[0]?.piece === 'first' ? undefined : open[0]?.piece && open[0]
    const tokens = markdownParser('escape').lexer(text.slice(start))
    const isSettled = tokens.length > 1 || (now.isComplete && text === now.text)
    if (goesOn?.piece === 'later' && isSettled && tokens[0]!.type !== 'paragraph') {
      // A line of "===" or "---" has turned the whole paragraph into a heading, so it can't be cut. Render the text again without
      // cutting.
      cuts = false
      return begin(now)
    }
    for (const token of tokens) {
      if (!isBehind && start > reached && performance.now() - startedAt > STEP_MS) {
        text = text.slice(0, start)
        break
      }
      for (const block of piecesOf(token, start, goesOn)) {
        if (isBehind && block.start >= reached) {
          if (!above.length) aboveAt = next.length
          above.push(block)
          continue
        }
        const known = open.find(({ start }) => start === block.start)
        const isKnown = known?.raw === block.raw && known.piece === block.piece
        next.push(isKnown ? known : draw(now, block, known?.animator ?? createStreamWordAnimator()))
      }
      start += token.raw.length
      goesOn = undefined
    }
    blocks.value = next
  }
  function refreshLinks(): void {
    const now = source()
    if (!now || blocks.value.every(({ rendered }) => isStillValid(rendered, now))) return
    blocks.value = blocks.value.map(block =>
      isStillValid(block.rendered, now) ? block : draw(now, block, block.animator),
    )
  }
  watch(
    source,
    now => {
      if (now && now.text === text) return refreshLinks()
      if (!now || now.isComplete) isDue = false
      if (!now) {
        text = ''
        blocks.value = above = []
        return
      }
      if (now.isComplete || !blocks.value.length) return render()
      if (!isDue) renderInTurn()
    },
    { immediate: true },
  )
  onScopeDispose(() => (isDue = false))
  return { blocks, refreshLinks }
}
