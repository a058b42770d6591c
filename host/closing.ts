import type { Answer } from './request-handlers.ts'
import type { AppWindow } from './runtime/index.ts'

/** A page that doesn't react for so long can't ask anybody anything. */
const SILENT_MS = 5000

/**
 * Answers what to call when somebody wants to close Orvo: the page is told first, and asks the person while something runs
 * that would end with it.
 */
export function askBeforeClosing(answer: Answer, window: AppWindow, quit: () => void): () => void {
  let isAsked = false
  let silence: NodeJS.Timeout | undefined
  function settle(): void {
    clearTimeout(silence)
    isAsked = false
  }
  answer('window:answerClose', async (_, said) => {
    clearTimeout(silence)
    if (said === 'asks') return window.focus()
    settle()
    if (said === 'closes') quit()
  })
  window.on('navigated', settle)
  return () => {
    if (isAsked) return
    isAsked = window.send('window:closeRequested')
    if (isAsked) silence = setTimeout(quit, SILENT_MS)
    else quit()
  }
}
