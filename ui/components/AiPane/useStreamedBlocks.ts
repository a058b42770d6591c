import type { Tokens } from 'marked'
import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { drawInTurn } from '@/platform/drawing-turns.ts'
import { markdownParser } from '@/model/app/safe-markdown.ts'
import { cutBlock } from './block-pieces.ts'
import { createStreamWordAnimator, type StreamWordAnimator } from './stream-word-animator.ts'
import {
  isStillValid,
  type MarkdownSource,
  type RenderedMarkdown,
  renderStreamedMarkdown,
} from './transcript-markdown.ts'

/** More at once is drawn in steps, shorter ones on a slow machine, between which the page answers. */
const STEP_CHARACTERS = 2500
const STEP_MS = 14
/** What comes next can still change what these blocks are. */
const OPEN_BLOCKS = 2

export interface StreamedBlock {
  /** Its place in the text. */
  start: number
  raw: string
  /**
   * A part of a long paragraph, whose html has no paragraph around it: its first or a later one. Or entries with which a
   * long list goes on.
   */
  piece?: 'first' | 'later' | 'entries'
  /** Of the first of these entries. */
  number?: number
  rendered: RenderedMarkdown
  animator: StreamWordAnimator
}

/**
 * The blocks of a text that is being written. Finished ones stay as they are: only the last ones are parsed and drawn
 * anew, at most ten times a second. They stay when the text is complete, as drawing a long one anew is felt.
 */
export function useStreamedBlocks(
  source: () => (MarkdownSource & { isComplete: boolean }) | null,
  animates: () => boolean,
): { blocks: Readonly<Ref<readonly StreamedBlock[]>>; refreshLinks: () => void } {
  const blocks = shallowRef<readonly StreamedBlock[]>([])
  let text = ''
  /** Its turn is still to come. */
  let isDue = false
  let cuts = true

  function draw(
    now: MarkdownSource,
    { animator, number, piece, raw, start }: Omit<StreamedBlock, 'rendered'>,
  ): StreamedBlock {
    const animate = (root: Element) => animator.apply(root, raw, animates())
    const rendered = renderStreamedMarkdown({ ...now, text: raw }, animate)
    if (piece === 'entries')
      rendered.html = rendered.html.replace(/^<ol(?: start="\d+")?>/, `<ol start="${number}">`)
    else if (piece)
      rendered.html = rendered.html.replace(/^<p>|\s*<\/p>\s*$/g, '') + (raw.endsWith(' ') ? ' ' : '')
    return { start, raw, piece, number, rendered, animator }
  }
  function renderInTurn(): void {
    isDue = true
    void drawInTurn(renderIfDue)
  }
  const renderIfDue = () => isDue && render()
  function render(): void {
    isDue = false
    const now = source()
    if (!now) return
    const started = performance.now()
    const reached = now.text.startsWith(text) ? text.length : 0
    const kept = reached ? blocks.value.slice(0, -OPEN_BLOCKS) : []
    const open = reached ? blocks.value.slice(-OPEN_BLOCKS) : []
    text = now.text.slice(0, reached + STEP_CHARACTERS)
    const last = kept.at(-1)
    let start = last ? last.start + last.raw.length : 0
    const next = [...kept]
    // What is open may begin in the middle of a long paragraph or list.
    let goesOn = open[0]?.piece === 'first' ? undefined : open[0]?.piece
    const tokens = markdownParser('escape').lexer(text.slice(start))
    const isSettled = tokens.length > 1 || (now.isComplete && text === now.text)
    if (goesOn === 'later' && isSettled && tokens[0]!.type !== 'paragraph') {
      // A line under it made a heading of the whole paragraph.
      ;[text, cuts] = ['', false]
      return render()
    }
    for (const token of tokens) {
      if (start > reached && performance.now() - started > STEP_MS) {
        text = text.slice(0, start)
        break
      }
      const pieces = cuts ? cutBlock(token) : [{ raw: token.raw, entriesBefore: 0 }]
      const kind = goesOn ?? (token.type === 'list' ? 'entries' : 'later')
      const firstNumber = goesOn ? open[0]!.number : Number((token as Tokens.List).start)
      for (const [index, { entriesBefore, raw }] of pieces.entries()) {
        const known = open.find(block => block.start === start)
        const isWhole = pieces.length === 1 || kind === 'entries'
        const piece = goesOn || index ? kind : isWhole ? undefined : 'first'
        if (token.type !== 'space') {
          const animator = known?.animator ?? createStreamWordAnimator()
          const number = piece === 'entries' ? firstNumber! + entriesBefore : undefined
          const isKnown = known?.raw === raw && known.piece === piece
          next.push(isKnown ? known : draw(now, { start, raw, piece, number, animator }))
        }
        start += raw.length
      }
      goesOn = undefined
    }
    blocks.value = next
    if (text !== now.text) renderInTurn()
  }
  /** Draws those anew whose links would be others by now. */
  function refreshLinks(): void {
    const now = source()
    if (!now || blocks.value.every(({ rendered }) => isStillValid(rendered, now))) return
    blocks.value = blocks.value.map(block => (isStillValid(block.rendered, now) ? block : draw(now, block)))
  }
  watch(
    source,
    now => {
      if (now && now.text === text) return refreshLinks()
      if (!now || now.isComplete) isDue = false
      if (!now) {
        text = ''
        blocks.value = []
        return
      }
      if (now.isComplete) return render()
      if (!isDue) renderInTurn()
    },
    { immediate: true },
  )
  onScopeDispose(() => (isDue = false))
  return { blocks, refreshLinks }
}
