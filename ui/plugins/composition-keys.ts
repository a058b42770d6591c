/**
 * The Enter that settles a conversion, as in Japanese or Chinese, belongs to the words. Fields of one line would take it for
 * their end; editors of several lines know it themselves.
 */
export function keepCompositionKeys(): void {
  addEventListener(
    'keydown',
    event => {
      // Safari and older input methods only tell by the number.
      const isComposing = event.isComposing || event.keyCode === 229
      if (isComposing && /^(?:Enter|Escape|Tab)$/.test(event.key) && event.target instanceof HTMLInputElement)
        event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
