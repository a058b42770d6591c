/** Returns a handler that adds a typed list item when the focus leaves its row, but not when the person switches windows. */
export const whenLeft =
  (take: () => unknown) =>
  ({ currentTarget, relatedTarget }: FocusEvent): void => {
    if (document.hasFocus() && !(currentTarget as Element).contains(relatedTarget as Node | null)) take()
  }
