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
 * Gives the code blocks of rendered Markdown their colours. Its value tells that the text is still being written: its last
 * block then stays plain, as it would be highlighted anew with every word.
 */
export const vColorCode: Directive<HTMLElement, boolean | undefined> = (root, { value: isGrowing }) => {
  for (const code of root.querySelectorAll('pre > code[type]')) {
    if (isGrowing && root.lastElementChild?.contains(code)) continue
    const language = languageForName(code.getAttribute('type')!)
    // Each block is asked for once. One whose lines are links to files keeps these.
    code.removeAttribute('type')
    if (language && !code.childElementCount) colorBlock(code, language).catch(() => {})
  }
}
