import type { Directive } from 'vue'
import { highlightCodeCached } from '@/model/app/code/code-highlighter.ts'
import { languageForName } from '@/model/app/code/code-languages.ts'
import { drawAfterPress, keepSelection } from './keep-selection.ts'

async function colorBlock(code: Element, language: string): Promise<void> {
  const text = code.textContent
  const lines = await highlightCodeCached(text, language)
  if (!lines) return
  const draw = (): void => {
    if (drawAfterPress(draw)) return
    const selectAgain = keepSelection(code)
    code.innerHTML = lines.join('\n')
    selectAgain()
  }
  draw()
}

/**
 * Highlights the code blocks of rendered Markdown. The directive's value says whether the text is still being streamed. The last
 * block stays plain then, as each word would highlight it again.
 */
export const vColorCode: Directive<HTMLElement, boolean | undefined> = (root, { value: isGrowing }) => {
  for (const code of root.querySelectorAll('pre > code[type]')) {
    if (isGrowing && root.lastElementChild?.contains(code)) continue
    const language = languageForName(code.getAttribute('type')!)
    // Remove the attribute, so that the block isn't highlighted again. Code that contains links to files stays plain.
    code.removeAttribute('type')
    if (language && !code.childElementCount) colorBlock(code, language).catch(() => {})
  }
}
