/**
 * Handler for the input row at the end of a list: takes the input when the focus leaves the row, but not when the person switches
 * to another window.
 */
export const whenLeft =
  (take: () => unknown) =>
  ({ currentTarget, relatedTarget }: FocusEvent): void => {
    if (document.hasFocus() && !(currentTarget as Element).contains(relatedTarget as Node | null)) take()
  }
