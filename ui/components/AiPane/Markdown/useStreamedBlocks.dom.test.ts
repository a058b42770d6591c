/*
 * Follows how `useStreamedBlocks` turns a growing text into rendered blocks. Each test writes text
 * through `follow` and then polls the blocks, as earlier parts of a long text may be filled in
 * later. The tests expect the end of such a text first, the rest up to its start afterwards, and
 * animation just for words that are new to the reader.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { useStreamedBlocks } from './useStreamedBlocks.ts'

/**
 * Runs the composable outside a component. The effect scope takes the component's place, so a test
 * has to call `stop` to end its effects.
 */
function follow(text: string) {
  const source = shallowRef({ text, roots: [], taskRefs: null, isComplete: false })
  const scope = effectScope()
  const streamed = scope.run(() =>
    useStreamedBlocks(
      () => source.value,
      () => true,
    ),
  )!
  return {
    stop: () => scope.stop(),
    blocks: streamed.blocks,
    html: () => streamed.blocks.value.map(({ rendered }) => rendered.html).join(''),
    write(text: string, isComplete = false) {
      // The ref is shallow, so the whole object is replaced; changing `text` in place would
      // trigger nothing. The returned promise lets callers wait until watchers have run.
      source.value = { ...source.value, text, isComplete }
      return nextTick()
    },
  }
}
const section = (n: number) =>
  `## Part ${n}\n\nSentence ${n} tells something. ${'More. '.repeat(60)}\n\n- point\n\n`
const long = Array.from({ length: 30 }, (_, n) => section(n)).join('')
/**
 * A single paragraph of 15,000 characters, so showing just its end requires cutting within a
 * block.
 */
const endless = 'Sentence with **words**. '.repeat(600)

// The second case stops after a bare `-`, so the text that follows completes an entry that has
// already begun.
test.each([
  ['sections', long, 'And on.'],
  ['a list that goes on', `${'- a point of the list\n'.repeat(600)}-`, ' the next'],
  ['one paragraph', endless, 'And on.'],
])('of %s streamed before mounting, the end is shown first', async (_, text, next) => {
  const late = follow(text)
  const first = late.blocks.value.at(-1)!
  // The last block must reach the end of the text, apart from trailing whitespace.
  expect(first.start + first.raw.length).toBeGreaterThan(text.trimEnd().length - 1)
  // A start above 0 shows that the beginning is still left out.
  expect(late.blocks.value[0]!.start).toBeGreaterThan(0)
  // Text that was there before mounting isn't animated; the words written below are.
  expect(late.html()).not.toContain('ai-stream-word')

  await late.write(text + next)
  await expect.poll(() => late.html()).toContain('ai-stream-word')
  await late.write(text + next, true)
  await expect.poll(() => late.blocks.value[0]!.start).toBe(0)
  // Whitespace is ignored here, so the check is that no other character is lost or doubled once
  // the blocks reach back to the start.
  expect(
    late.blocks.value
      .map(({ raw }) => raw)
      .join('')
      .replace(/\s+/g, ''),
  ).toBe((text + next).replace(/\s+/g, ''))
  late.stop()
})

test('when much text arrives at once, its end is shown first, and known blocks stay', async () => {
  const away = follow(section(0))
  const read = away.blocks.value[0]
  // `long` begins with the section that is already shown, so the new text continues the old one
  // and its first block stays valid.
  const text = long + endless
  await away.write(text, true)
  const shown = away.blocks.value
  // Compares identity, not content: the block that was being read must be the same object.
  expect(shown[0]).toBe(read)
  expect(shown.at(-1)!.start + shown.at(-1)!.raw.length).toBe(text.length)
  // The 30 sections alone hold 90 headings, paragraphs and lists, so this limit expects a part
  // between the known blocks and the end to wait.
  expect(shown.length).toBeLessThan(60)
  const whole = follow(text)
  const htmls = (of: typeof whole) => of.blocks.value.map(({ start, rendered }) => [start, rendered.html])
  await expect.poll(() => whole.blocks.value[0]!.start).toBe(0)
  await expect.poll(() => away.blocks.value).toHaveLength(whole.blocks.value.length)
  // Both ways of receiving the text must end with the same blocks, at the same positions and with
  // the same HTML.
  expect(htmls(away)).toEqual(htmls(whole))
  away.stop()
  whole.stop()
})

// Unlike the long texts above, a short one that is present from the start is animated.
test('the first words of an answer appear one after the other', async () => {
  const answer = follow('Hello there')
  await expect.poll(() => answer.html()).toContain('ai-stream-word')
  answer.stop()
})
