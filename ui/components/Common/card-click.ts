/** Selector for elements inside a clickable card that handle clicks themselves. */
export const interactiveElementSelector = [
  'button',
  'a',
  'input',
  'select',
  'textarea',
  'summary',
  'label',
  ...[
    'button',
    'link',
    'tab',
    'menuitem',
    'menuitemcheckbox',
    'menuitemradio',
    'option',
    'checkbox',
    'switch',
    'textbox',
  ].map(role => `[role="${role}"]`),
  '[contenteditable="true"]',
  '[data-no-activate]',
].join(', ')

/** Whether a click should open the card. It shouldn't after selecting text, or if the click was on a button inside the card. */
export function isPlainCardClick(
  event: MouseEvent,
  { selection, card }: { selection: Selection | null; card: Element },
): boolean {
  if (event.button !== 0 || event.detail > 1 || event.defaultPrevented) return false
  if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return false
  if (event.target instanceof Element && event.target.closest(interactiveElementSelector)) return false
  const selectsText =
    selection !== null &&
    !selection.isCollapsed &&
    selection.rangeCount > 0 &&
    selection.toString().trim() !== '' &&
    selection.anchorNode !== null &&
    card.contains(selection.anchorNode)
  return !selectsText
}
