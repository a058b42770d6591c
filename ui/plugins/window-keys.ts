import { takeKeys, watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { yieldToInput } from '@/platform/drawing-turns.ts'

/**
 * The Enter, Escape or Tab that ends an input method's conversion, as in Japanese or Chinese, belongs to the text. Single-line
 * fields would submit or close; multi-line editors handle it themselves.
 */
function isForConversion({ isComposing, key, keyCode, target }: KeyboardEvent): boolean {
  // Safari and older input methods only set the key code.
  const isConverting = isComposing || keyCode === 229
  return isConverting && /^(?:Enter|Escape|Tab)$/.test(key) && target instanceof HTMLInputElement
}

/** Registers key listeners for modules that can't import the shortcuts. */
export function installWindowKeys(): void {
  takeKeys(isForConversion)
  watchKeys(yieldToInput)
}
