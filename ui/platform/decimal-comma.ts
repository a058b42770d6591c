/**
 * Writes a point for a typed comma, by which most languages and their number pads begin decimals. Number fields read English, and
 * would leave the comma out: 2,50 would become 250. This is only for fields with decimals, as others may be given 1,500.
 */
export function takeDecimalComma(event: InputEvent): void {
  const { data, inputType, target } = event
  if (!data?.includes(',')) return
  event.preventDefault()
  event.stopPropagation()
  const text = data.replace(',', '.')
  const init = { data: text, inputType, bubbles: true, cancelable: true }
  // `execCommand` doesn't ask the field whether it takes the text.
  if (target!.dispatchEvent(new InputEvent('beforeinput', init)))
    document.execCommand('insertText', false, text)
}
