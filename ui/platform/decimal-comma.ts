/** Whether the system's language begins decimals with a comma. In English, 1,500 is a whole number. */
const isDecimalComma = (): boolean => (0.5).toLocaleString().includes(',')

/** Writes `data` into the field in place of what the event would write. */
function writeInstead(event: Event, data: string, inputType = 'insertText'): void {
  event.preventDefault()
  event.stopPropagation()
  const init = { data, inputType, bubbles: true, cancelable: true }
  // `execCommand` doesn't ask the field whether it takes the text.
  if (event.target!.dispatchEvent(new InputEvent('beforeinput', init)))
    document.execCommand('insertText', false, data)
}

/**
 * Event handlers for number fields with decimals. These fields read English, and would leave a decimal comma out: 2,50 would
 * become 250.
 */
export const decimalComma = {
  onBeforeinputCapture(event: InputEvent): void {
    if (event.data?.includes(',') && isDecimalComma())
      writeInstead(event, event.data.replace(',', '.'), event.inputType)
  },
  // This key is for decimals, whatever the system's language. It types a comma on many keyboards, and without Num Lock it deletes.
  onKeydownCapture(event: KeyboardEvent): void {
    if (event.code === 'NumpadDecimal' && event.key.length === 1) writeInstead(event, '.')
  },
}
