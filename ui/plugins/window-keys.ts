import { takeKeys, watchKeys } from '@/commands/shortcuts/window-keys.ts'
import { yieldToInput } from '@/platform/drawing-turns.ts'

/**
 * People who write Japanese or Chinese, for example, type letters that are then converted. Enter, Escape or Tab ends the
 * conversion, and belongs to the text. In a single-line field, such a key must not submit or close anything. Editors with several
 * lines handle it themselves.
 */
function isForConversion({ isComposing, key, keyCode, target }: KeyboardEvent): boolean {
  // Safari and older systems only report this by the key code.
  const isConverting = isComposing || keyCode === 229
  return isConverting && /^(?:Enter|Escape|Tab)$/.test(key) && target instanceof HTMLInputElement
}

/** Registers key listeners for modules that can't do so themselves, because they must not import the shortcuts. */
export function installWindowKeys(): void {
  takeKeys(isForConversion)
  watchKeys(yieldToInput)
}
