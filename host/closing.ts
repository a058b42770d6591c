import type { Answer } from './request-handlers.ts'
import type { AppWindow } from './runtime/index.ts'

/** If the page doesn't answer in this time, it can't ask the person either, and Orvo quits. */
const SILENT_MS = 5000

/**
 * Returns the function that handles a request to close Orvo. The page is notified first, and asks the person if running programs
 * would be ended.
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
