import { onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { markdownParser } from '@/model/app/safe-markdown.ts'
import { createStreamWordAnimator, type StreamWordAnimator } from './stream-word-animator.ts'
import { type MarkdownSource, renderStreamedMarkdown } from './transcript-markdown.ts'

/** People read no faster, and a long answer comes in thousands of pieces. */
const RENDER_MS = 100
/** Whole sentences at once are no longer read while they come; drawing them seldom leaves the page free. */
const FAST_CHARACTERS = 300
const FAST_RENDER_MS = 300
/** What comes next can still change what these blocks are. */
const OPEN_BLOCKS = 2

export interface StreamedBlock {
  /** Its place in the text. */
  start: number
  raw: string
  html: string
  animator: StreamWordAnimator
}

/**
 * The blocks of a text that is being written. Finished ones stay as they are: only the last ones are parsed and drawn
 * anew, at most ten times a second.
 */
export function useStreamedBlocks(
  source: () => MarkdownSource | null,
  animates: () => boolean,
): Readonly<Ref<readonly StreamedBlock[]>> {
  const blocks = shallowRef<readonly StreamedBlock[]>([])
  let [text, renderedAt, pauseMs] = ['', -Infinity, RENDER_MS]
  let timer: ReturnType<typeof setTimeout> | undefined

  function render(): void {
    timer = undefined
    const now = source()
    if (!now) return
    renderedAt = performance.now()
    const kept = now.text.startsWith(text) ? blocks.value.slice(0, -OPEN_BLOCKS) : []
    const open = now.text.startsWith(text) ? blocks.value.slice(-OPEN_BLOCKS) : []
    pauseMs = now.text.length - text.length > FAST_CHARACTERS ? FAST_RENDER_MS : RENDER_MS
    text = now.text
    const last = kept.at(-1)
    let start = last ? last.start + last.raw.length : 0
    const next = [...kept]
    for (const { raw, type } of markdownParser('escape').lexer(text.slice(start))) {
      const known = open.find(block => block.start === start)
      if (type !== 'space') {
        if (known?.raw === raw) next.push(known)
        else {
          const animator = known?.animator ?? createStreamWordAnimator()
          const animate = (root: Element) => animator.apply(root, raw, animates())
          const { html } = renderStreamedMarkdown({ ...now, text: raw }, animate)
          next.push({ start, raw, html, animator })
        }
      }
      start += raw.length
    }
    blocks.value = next
  }
  watch(
    () => source()?.text,
    now => {
      if (now === undefined) {
        clearTimeout(timer)
        timer = undefined
        text = ''
        blocks.value = []
        return
      }
      const wait = renderedAt + pauseMs - performance.now()
      if (wait <= 0) render()
      else timer ??= setTimeout(render, wait)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))
  return blocks
}
