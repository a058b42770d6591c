import { takeKeys, watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { yieldToInput } from '@/platform/drawing-turns.ts'

/**
 * The Enter that settles a conversion, as in Japanese or Chinese, belongs to the words. Fields of one line would take it for
 * their end; editors of several lines know it themselves.
 */
function isForConversion({ isComposing, key, keyCode, target }: KeyboardEvent): boolean {
  // Safari and older input methods only tell by the number.
  const isConverting = isComposing || keyCode === 229
  return isConverting && /^(?:Enter|Escape|Tab)$/.test(key) && target instanceof HTMLInputElement
}

/** What lies below the commands can't listen to the window's keys itself. */
export function installWindowKeys(): void {
  takeKeys(isForConversion)
  watchKeys(yieldToInput)
}
