/*
 * Mounts rendered Markdown with the `vColorCode` directive and follows which code blocks get
 * highlighted while the text is streamed and after it has ended. Highlighting is asynchronous, so
 * the expectations are polled.
 */
import { expect, test } from 'vitest'
import { createApp, h, ref, withDirectives } from 'vue'
import { renderSafeMarkdown } from '@/model/app/texts/safe-markdown.ts'
import { vColorCode } from './color-code.ts'

const block = (language: string, code: string) => `\`\`\`${language}\n${code}\n\`\`\`\n\n`

test('a code block is highlighted once it is complete, and keeps its text', async () => {
  const isGrowing = ref(true)
  // The first block contains markup, which must survive as text. The second has no language and
  // stays plain throughout; the third is the last one, which has to wait for the end of the
  // stream.
  const text = `Look:\n\n${block('typescript', "const a = '<b>'")}${block('', 'const b')}${block('js', 'const c')}`
  const html = renderSafeMarkdown(text, 'escape')
  const root = document.createElement('div')
  // The HTML string stays the same between renderings, so a change of `isGrowing` runs the
  // directive again without replacing the blocks that are already coloured.
  createApp(() => withDirectives(h('div', { innerHTML: html }), [[vColorCode, isGrowing.value]])).mount(root)
  // Read right after mounting, before the asynchronous highlighting can replace any content.
  const before = root.textContent
  // Gives one value for each block: its first keyword, or undefined while it is plain.
  const keywords = () =>
    [...root.querySelectorAll('code')].map(code => code.querySelector('.code-keyword')?.textContent)
  await expect.poll(keywords).toEqual(['const', undefined, undefined])
  // The skipped last block still has its `type` attribute, by which the directive finds it in this
  // second run.
  isGrowing.value = false
  await expect.poll(keywords).toEqual(['const', undefined, 'const'])
  expect(root.textContent).toBe(before)
  expect(before).toContain("const a = '<b>'")
})
